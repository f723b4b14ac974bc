import { useEffect, useState } from 'react'
import { sentenceOf } from '../../../lib/sentence-of.ts'

/** The QR code for an authenticator app, black on white in every theme. If it can't be drawn, it says why. */
export function SetupQrCode({ uri }: { uri: string }) {
  const [picture, setPicture] = useState<string | null>(null)
  const [problem, setProblem] = useState('')

  useEffect(() => {
    let isOvertaken = false
    drawQrCode(uri).then(
      (drawn) => !isOvertaken && setPicture(drawn),
      (error) => !isOvertaken && setProblem(sentenceOf(error)),
    )
    return () => {
      isOvertaken = true
    }
  }, [uri])

  if (problem) {
    return (
      <p className="error" role="alert">
        {problem}
      </p>
    )
  }
  return (
    picture && (
      <img
        src={picture}
        alt="Authenticator setup QR code"
        width={220}
        height={220}
        // The picture pushes the field for the code down, so the whole card is scrolled into view.
        onLoad={({ currentTarget }) => currentTarget.parentElement!.scrollIntoView({ block: 'nearest' })}
      />
    )
  )
}

/** A picture as a `data:` address. The encoder is fetched when it is first needed. */
async function drawQrCode(text: string): Promise<string> {
  const { encodeQR } = await import('qr')
  // Scanners need a margin of four modules where the page around it is dark.
  return encodeQR(text, 'data-url', { border: 4, scale: 8 })
}

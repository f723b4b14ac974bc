import { useEffect, useState } from 'react'

/** The QR code for an authenticator app, black on white in every theme. If it can't be drawn, the setup key remains. */
export function SetupQrCode({ uri }: { uri: string }) {
  const [picture, setPicture] = useState<string | null>(null)

  useEffect(() => {
    let isOvertaken = false
    drawQrCode(uri).then(
      (drawn) => !isOvertaken && setPicture(drawn),
      () => {},
    )
    return () => {
      isOvertaken = true
    }
  }, [uri])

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

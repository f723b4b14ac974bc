import { useEffect, useState } from 'react'

/** What an authenticator app scans, black on white in every theme. Without it, the setup key still does. */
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
        // The field for the code stands below it, and would be out of sight.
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

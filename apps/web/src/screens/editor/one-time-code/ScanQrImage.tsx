import { useRef, useState } from 'react'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import { scanQrImage } from './scan-qr-image.ts'

interface ScanQrImageProps {
  onEnd: (result: { text: string } | { error: string }) => void
}

/** Takes a QR code from an image file or from a screenshot on the clipboard. */
export function ScanQrImage({ onEnd }: ScanQrImageProps) {
  const picker = useRef<HTMLInputElement>(null)
  const [isScanning, setScanning] = useState(false)

  async function scan(file: File | null | undefined) {
    if (!file || isScanning) return
    setScanning(true)
    try {
      onEnd({ text: await scanQrImage(file) })
    } catch (error) {
      onEnd({ error: sentenceOf(error, 'Could not read this QR image.') })
    }
    setScanning(false)
  }

  return (
    <>
      <input
        ref={picker}
        type="file"
        accept="image/*"
        hidden
        onChange={({ target }) => {
          void scan(target.files?.[0])
          // So that the same file can be chosen again.
          target.value = ''
        }}
      />
      <div className="actions">
        <button type="button" className="button" aria-busy={isScanning} onClick={() => picker.current?.click()}>
          {isScanning && <i className="spinner" />}
          Choose QR image
        </button>
      </div>
      <fieldset
        className="well"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what is pasted goes where the focus is
        tabIndex={0}
        // Firefox pastes where the selection is, even if something else has the focus.
        onFocus={({ currentTarget }) => getSelection()?.collapse(currentTarget)}
        onPaste={(event) => {
          const pasted = [...event.clipboardData.items].find(({ kind }) => kind === 'file')
          if (!pasted) return onEnd({ error: 'There is no picture in what you pasted.' })
          event.preventDefault()
          void scan(pasted.getAsFile())
        }}
      >
        Or focus here and paste a screenshot
      </fieldset>
    </>
  )
}

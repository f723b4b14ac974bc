import { type SyntheticEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { TextBox, TextInput, type TextInputProps } from '../../../ui/TextInput.tsx'

interface LinesInputProps extends Omit<TextInputProps, `on${string}` | 'ref' | 'type' | 'value'> {
  value: string
  isMasked?: boolean
  onType: (text: string) => void
}

const hasLines = (text: string) => /[\r\n]/.test(text)

/**
 * An input that becomes a box as soon as its text has several lines, such as a private key. Browsers would put blanks in
 * place of the line breaks that get into an input.
 */
export function LinesInput({ isMasked = false, ...field }: LinesInputProps) {
  const { value, onType } = field
  const box = useRef<HTMLTextAreaElement>(null)
  const [isInBox, setInBox] = useState(false)

  function takeLines(event: SyntheticEvent<HTMLInputElement>, data: DataTransfer) {
    const text = data.getData('text/plain').replace(/\r\n?/g, '\n')
    // Whoever copies a single line often copies its end as well. The browser leaves that out.
    if (!hasLines(text.trim())) return
    event.preventDefault()
    const { selectionStart, selectionEnd } = event.currentTarget
    const before = value.slice(0, selectionStart ?? undefined) + text
    flushSync(() => onType(before + value.slice(selectionEnd ?? value.length)))
    box.current?.focus()
    box.current?.setSelectionRange(before.length, before.length)
  }

  // The box stays as long as somebody types in it: in an input, Enter would send the form.
  if (isInBox || hasLines(value)) {
    return (
      <TextBox
        {...field}
        ref={box}
        rows={5}
        data-masked={isMasked || undefined}
        onFocus={() => setInBox(true)}
        onBlur={() => setInBox(false)}
      />
    )
  }
  return (
    <TextInput
      {...field}
      type={isMasked ? 'password' : 'text'}
      onPaste={(event) => takeLines(event, event.clipboardData)}
      onDrop={(event) => takeLines(event, event.dataTransfer)}
    />
  )
}

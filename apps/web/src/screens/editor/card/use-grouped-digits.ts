/**
 * A card's number stands in groups until somebody works on it. Then its digits stand alone, with the selection around
 * the same ones, so that nobody has to edit around the blanks.
 *
 * The browser places the caret while the mouse button goes down; the text may only change once it is up again. Taps
 * arrive as the same two events. Whatever happens before that, a key or a pasted text, ends the groups as well.
 */
import { type ChangeEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { groupCardDigits, plainPosition, withoutBlanks } from './card-digits.ts'

export function useGroupedDigits(value: string, isGrouped: boolean, onChange: (value: string) => void) {
  const input = useRef<HTMLInputElement>(null)
  const isPressed = useRef(false)
  const [isEdited, setEdited] = useState(false)
  const shown = isGrouped && !isEdited ? groupCardDigits(value) : value

  /** Runs the change that ends the groups, and selects the same digits as before. */
  function endGroups(change: () => void) {
    if (!input.current) return
    const { value: text, selectionStart, selectionEnd, selectionDirection } = input.current
    flushSync(change)
    if (input.current.value === text) return
    const [start, end] = [selectionStart, selectionEnd].map((position) => plainPosition(text, position ?? text.length))
    input.current.setSelectionRange(start!, end!, selectionDirection ?? undefined)
  }

  function startEditing() {
    if (isGrouped && !isEdited) endGroups(() => setEdited(true))
  }

  return {
    ref: input,
    value: shown,

    onMouseDown() {
      isPressed.current = true
      const press = new AbortController()
      function endPress() {
        press.abort()
        if (isPressed.current) startEditing()
        isPressed.current = false
      }
      for (const end of ['mouseup', 'pointercancel']) window.addEventListener(end, endPress, { signal: press.signal })
    },
    onFocus() {
      if (!isPressed.current) startEditing()
    },
    onKeyDown: startEditing,
    onBlur() {
      isPressed.current = false
      setEdited(false)
    },

    onChange({ target }: ChangeEvent<HTMLInputElement>) {
      const text = target.value
      if (shown === value) return onChange(text)
      endGroups(() => {
        setEdited(true)
        onChange(withoutBlanks(text))
      })
    },
  }
}

/**
 * A card's number is shown in groups until the person edits it. Then the blanks between the groups go, so that nobody
 * has to edit around them, and the same digits stay selected.
 *
 * The browser places the caret when the mouse button goes down, so the text changes only after the button is released.
 * A tap causes the same two events. A key press or a pasted text before the release also removes the blanks.
 */
import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { groupCardDigits, plainPosition, withoutBlanks } from './card-digits.ts'

export function useGroupedDigits(value: string, isGrouped: boolean, onChange: (value: string) => void) {
  const input = useRef<HTMLInputElement>(null)
  const isPressed = useRef(false)
  const [isEdited, setEdited] = useState(false)
  const shown = isGrouped && !isEdited ? groupCardDigits(value) : value

  /** Runs the change that removes the blanks, and selects the same digits as before. */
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

    onType(text: string) {
      if (shown === value) return onChange(text)
      endGroups(() => {
        setEdited(true)
        onChange(withoutBlanks(text))
      })
    },
  }
}

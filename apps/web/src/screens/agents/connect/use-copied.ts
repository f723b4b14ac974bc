import { useEffect, useRef, useState } from 'react'
import { copyToKeep } from '../../../lib/copy-with-auto-clear.ts'

const SHOWN_MS = 1800

/** Copies a text, and says for a moment that it was copied. */
export function useCopied() {
  const [isCopied, setIsCopied] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  /** Only the newest copy may say how it ended. */
  const newest = useRef(0)

  function reset() {
    newest.current++
    clearTimeout(timer.current)
    setIsCopied(false)
  }
  useEffect(() => () => clearTimeout(timer.current), [])

  async function copy(text: string) {
    const own = ++newest.current
    const wasCopied = await copyToKeep(text).then(
      () => true,
      () => false,
    )
    if (own !== newest.current) return
    clearTimeout(timer.current)
    setIsCopied(wasCopied)
    if (wasCopied) timer.current = setTimeout(() => setIsCopied(false), SHOWN_MS)
  }

  return { isCopied, copy, reset }
}

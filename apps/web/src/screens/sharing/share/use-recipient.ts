import { useState } from 'react'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import type { FoundRecipient } from '../../../lib/sharing-views.ts'

/** The text of the field, and everything that depends on it. When the text changes, all of it starts afresh. */
interface Entry {
  text: string
  isLookingUp: boolean
  recipient: FoundRecipient | null
  problem: string
  isConfirmed: boolean
  /** The person has promised to check a key that has changed. */
  isAcknowledged: boolean
}

const entryOf = (text: string): Entry => ({
  text,
  isLookingUp: false,
  recipient: null,
  problem: '',
  isConfirmed: false,
  isAcknowledged: false,
})

export function useRecipient(onLookUp: (text: string) => Promise<FoundRecipient>) {
  const [entry, setEntry] = useState(() => entryOf(''))
  const { text } = entry

  async function lookUp() {
    const started = { ...entryOf(text), isLookingUp: true }
    setEntry(started)
    const found = await onLookUp(text).then(
      (recipient) => ({ ...entryOf(text), recipient }),
      (error) => ({ ...entryOf(text), problem: sentenceOf(error) }),
    )
    setEntry((current) => (current === started ? found : current))
  }

  return {
    ...entry,
    lookUp,
    write: (next: string) => setEntry(entryOf(next)),
    confirm: (isConfirmed: boolean) => setEntry((current) => ({ ...current, isConfirmed })),
    acknowledge: () => setEntry((current) => ({ ...current, isAcknowledged: true, isConfirmed: false })),
    /** Empties the field, unless it names somebody else by now. */
    forget: (recipient: FoundRecipient) =>
      setEntry((current) => (current.recipient === recipient ? entryOf('') : current)),
  }
}

const MARKER = '[redacted]'

/** Returns the key as it is and as it stands in an address, in base64, in hexadecimal and in a JSON text, longest first. */
export function keyForms(saved: string): string[] {
  // The provider gets it without the blanks that were pasted with it.
  const key = saved.trim() || saved
  const bytes = Buffer.from(key)
  const inJson = JSON.stringify(key).slice(1, -1)
  const forms = new Set([key, encodeURIComponent(key), bytes.toString('base64'), bytes.toString('hex'), inJson])
  return [...forms].sort((one, other) => other.length - one.length)
}

/**
 * Takes every form of a key out of an answer while it streams through, however it is cut into chunks.
 *
 * Of each chunk only an end is kept back that may begin a form of the key, so that whatever the provider sends arrives at
 * once. Where a short form begins a longer one, the longer one is waited for.
 */
export function createSecretRedactor(key: string) {
  const forms = keyForms(key)
  const anyForm = new RegExp(forms.map((form) => form.replace(/\W/g, '\\$&')).join('|'), 'g')
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true })
  let pending = ''

  /** Returns where the end of `text` begins that may be the beginning of a form. */
  function openEnd(text: string, from: number): number {
    const isOpen = (at: number) => forms.some((form) => form[0] === text[at] && form.startsWith(text.slice(at)))
    let at = Math.max(from, text.length - forms[0]!.length + 1)
    while (at < text.length && !isOpen(at)) at++
    return at
  }

  function redact(text: string, isLast: boolean): string {
    let redacted = ''
    let from = 0
    for (;;) {
      const end = isLast ? text.length : openEnd(text, from)
      anyForm.lastIndex = from
      const found = anyForm.exec(text)
      if (!found || found.index >= end) {
        pending = text.slice(end)
        return redacted + text.slice(from, end)
      }
      redacted += text.slice(from, found.index) + MARKER
      from = anyForm.lastIndex
    }
  }

  return {
    /** Returns the text that can be passed on now. */
    push: (chunk: Uint8Array) => redact(pending + decoder.decode(chunk, { stream: true }), false),
    /** Returns what is left when the answer has ended. */
    end: () => redact(pending + decoder.decode(), true),
  }
}

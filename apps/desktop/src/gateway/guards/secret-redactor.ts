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

/** More than any form of a provider's key has, so that not even the length of the key shows. */
const LEAST_WIDTH = 2048

/**
 * Takes every form of a key out of an answer while it streams through, however it is cut into chunks.
 *
 * An answer may repeat what the app has sent, and with it beginnings of the key that the app only guesses. So where an answer
 * is cut on its way mustn't depend on the key. Whole lines go on at once, since no form of a key has a line feed. Of the rest,
 * as many characters are kept back as a form can have, whatever they are.
 */
export function createSecretRedactor(key: string) {
  const forms = keyForms(key).map((form) => form.replace(/\W/g, '\\$&'))
  const anyForm = new RegExp(forms.join('|'), 'g')
  // In an address, one character takes up to nine: "€" is "%E2%82%AC".
  const width = Math.max(LEAST_WIDTH, 9 * key.length)
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true })
  let pending = ''

  /** Returns `text` up to `end` without the forms that begin there, and keeps back what follows. */
  function redact(text: string, end: number): string {
    let redacted = ''
    let from = 0
    for (const { index, 0: form } of text.matchAll(anyForm)) {
      if (index >= end) break
      redacted += text.slice(from, index) + MARKER
      from = index + form.length
    }
    const to = Math.max(from, end)
    pending = text.slice(to)
    return redacted + text.slice(from, to)
  }

  return {
    /** Returns the text that can be passed on now. */
    push(chunk: Uint8Array): string {
      const text = pending + decoder.decode(chunk, { stream: true })
      // A form that begins before this place also ends within the text.
      const end = Math.max(text.lastIndexOf('\n'), text.length - width) + 1
      // Each part is written by itself, which would spoil a character that is cut in half.
      const isInCharacter = /[\uDC00-\uDFFF]/.test(text.charAt(end))
      return redact(text, isInCharacter ? end + 1 : end)
    },
    /** Returns what is left when the answer has ended. */
    end(): string {
      const text = pending + decoder.decode()
      return redact(text, text.length)
    },
  }
}

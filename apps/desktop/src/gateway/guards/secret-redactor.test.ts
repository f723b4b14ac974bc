import { expect, it } from 'vitest'
import { createSecretRedactor, keyForms } from './secret-redactor.ts'

it('knows a key in an address, in base64, in hexadecimal and in a JSON text', () => {
  expect(keyForms('sk-"é/')).toEqual(['sk-%22%C3%A9%2F', '736b2d22c3a92f', 'c2stIsOpLw==', 'sk-\\"é/', 'sk-"é/'])
  expect(keyForms('sk-key')).toEqual(['736b2d6b6579', 'c2sta2V5', 'sk-key'])
  // It was pasted like this. No header has the blanks.
  expect(keyForms(' sk-key\t')).toEqual(keyForms('sk-key'))
})

it('keeps back only what may begin a form of the key', () => {
  const redactor = createSecretRedactor('sk-secret')
  const passedOn = (text: string) => redactor.push(Buffer.from(text))
  expect(passedOn('\ufeffdata: {"text":"it asks"}\n\n')).toBe('\ufeffdata: {"text":"it asks"}\n\n')
  expect(passedOn('data: it asks')).toBe('data: it ask')
  expect(passedOn('k-s')).toBe('')
  expect(passedOn('k-secre')).toBe('sk-')
  expect(passedOn('t and sk-')).toBe('[redacted] and ')
  expect(redactor.end()).toBe('sk-')
})

/** Goes through a whole text place by place. Whatever is streamed has to come out like this. */
function redactSlowly(text: string, forms: string[]): string {
  let redacted = ''
  for (let at = 0; at < text.length; ) {
    const form = forms.find((known) => text.startsWith(known, at))
    redacted += form ? '[redacted]' : text[at]
    at += form?.length ?? 1
  }
  return redacted
}

/** Returns numbers that look random and are the same in each run. */
function numbers(seed: number) {
  let last = seed
  return (below: number) => {
    last = (last * 48_271) % 2_147_483_647
    return last % below
  }
}

it.each([
  ['whose forms begin one another', '33333333'],
  ['that begins as it ends', 'abcabcab'],
  ['with characters that are written differently in each form', 'a"/+é$^a"'],
])('takes out a key %s, however the answer is cut', (_what, key) => {
  const forms = keyForms(key)
  const next = numbers(7)
  const piece = () => {
    const form = forms[next(forms.length)]!
    return [form, form.slice(next(form.length)), form.slice(0, next(form.length)), key[0], '😀', '\n'][next(6)]
  }

  for (let round = 0; round < 2000; round++) {
    const bytes = Buffer.from(Array.from({ length: next(12) }, piece).join(''))
    // Bytes that are no UTF-8 any more.
    if (next(4) === 0) bytes.fill(0xe2, next(bytes.length + 1)).fill(0x33, next(bytes.length + 1))
    const redactor = createSecretRedactor(key)
    const passedOn: string[] = []
    for (let from = 0; from < bytes.length; ) {
      const to = from + 1 + next(20)
      passedOn.push(redactor.push(bytes.subarray(from, to)))
      from = to
    }
    passedOn.push(redactor.end())

    expect(passedOn.join('')).toBe(redactSlowly(bytes.toString(), forms))
    // Each part is written by itself, which would spoil a character that was cut in half.
    expect(passedOn.every((text) => text.isWellFormed())).toBe(true)
  }
})

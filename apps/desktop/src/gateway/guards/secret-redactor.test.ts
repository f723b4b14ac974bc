/*
 * Checks that no written form of a key gets through a streamed answer, however the bytes are cut.
 * Fixed cases pin down the forms and how much is kept back. Random answers, the same in each run,
 * are then compared with a slow search of the whole text, and the outputs for two different keys
 * with each other.
 */
import { expect, it } from 'vitest'
import { createSecretRedactor, keyForms } from './secret-redactor.ts'

it('knows a key in an address, in base64, in hexadecimal and in a JSON text', () => {
  // The forms run from the longest to the shortest, and equal ones appear once: `sk-key` is the
  // same in an address and in JSON, so three are left.
  expect(keyForms('sk-"é/')).toEqual(['sk-%22%C3%A9%2F', '736b2d22c3a92f', 'c2stIsOpLw==', 'sk-\\"é/', 'sk-"é/'])
  expect(keyForms('sk-key')).toEqual(['736b2d6b6579', 'c2sta2V5', 'sk-key'])
  // It was pasted like this. No header has the blanks.
  expect(keyForms(' sk-key\t')).toEqual(keyForms('sk-key'))
})

it('passes whole lines on at once, and keeps back the last characters of a longer one, whatever they are', () => {
  const redactor = createSecretRedactor('sk-secret')
  const passedOn = (text: string) => redactor.push(Buffer.from(text))
  expect(passedOn('\ufeffdata: {"text":"it asks"}\n\ndata: sk-')).toBe('\ufeffdata: {"text":"it asks"}\n\n')
  expect(passedOn('secret\n')).toBe('data: [redacted]\n')
  // The first 4 characters are kept. With 10_000 more there are 10_004, of which all but 2047 go
  // out. From then on, as many leave as come in.
  const lengths = ['sk-s', '-'.repeat(10_000), 'sk-s', '----'].map((text) => passedOn(text).length)
  expect(lengths).toEqual([0, 10_004 - 2047, 4, 4])
  expect(redactor.end()).toHaveLength(2047)
})

it('takes out a key that is longer than any, also when it comes byte by byte', () => {
  // 2000 characters, and 7 bytes for each four of them: 7000 digits in hexadecimal, far more than
  // the 2047 kept back. Single bytes also cut `é` and `€` apart.
  const key = '"é~€'.repeat(500)
  for (const form of keyForms(key)) {
    const redactor = createSecretRedactor(key)
    const passedOn = Array.from(Buffer.from(`${form}.`), (byte) => redactor.push(Uint8Array.of(byte)))
    expect(passedOn.join('') + redactor.end()).toBe('[redacted].')
  }
})

/** Goes through a whole text place by place. Whatever is streamed has to come out like this. */
function redactSlowly(text: string, forms: string[]): string {
  let redacted = ''
  for (let at = 0; at < text.length; ) {
    // The first form that fits wins, so the longest does. For `33333333` the hexadecimal form is
    // sixteen times 3, and the shorter key must not take only half of it.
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
    // The product stays below 2 ** 53, so it is exact. A seed of 0 would give nothing but 0.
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
    const start = form.slice(0, next(form.length))
    // Up to 1499 emoji are 2998 UTF-16 units, enough to push text out without a line break and to
    // put a cut between the halves of one.
    return [form, form.slice(next(form.length)), start, key[0], '\n', '😀', '😀'.repeat(next(1500))][next(7)]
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

    // Decoding all bytes at once sets the standard, also for the replacement characters of broken
    // ones.
    expect(passedOn.join('')).toBe(redactSlowly(bytes.toString(), forms))
    // Each part is written by itself, which would spoil a character that was cut in half.
    expect(passedOn.every((text) => text.isWellFormed())).toBe(true)
  }
})

it.each([
  ['of the same length', 'sk-lantern', 'sk-"/é%+$^'],
  ['of two providers', `sk-${'lantern'.repeat(20)}!`, 'sk-or-v1-0123456789'],
  ['that are longer than any', `sk-${'"é/'.repeat(200)}!`, `sk-${'tidal-'.repeat(100)}!`],
])('cuts an answer full of guesses in the same places for two keys %s', (_which, ...keys) => {
  const forms = keys.flatMap(keyForms)
  const next = numbers(11)
  const piece = () => {
    const form = forms[next(forms.length)]!
    // A guess always lacks at least the last character of its form. If the cuts depended on the
    // key, the sizes of the parts would tell how close a guess came.
    return [form.slice(0, next(form.length)), '\n', '😀'.repeat(next(1500))][next(3)]
  }

  for (let round = 0; round < 500; round++) {
    const bytes = Buffer.from(Array.from({ length: next(12) }, piece).join(''))
    const redactors = keys.map(createSecretRedactor)
    for (let from = 0; from < bytes.length; ) {
      // Half of the parts have up to 20 bytes, the others up to 3000, which can exceed what is
      // kept back.
      const to = from + 1 + next(next(2) === 0 ? 20 : 3000)
      const [one, other] = redactors.map((redactor) => redactor.push(bytes.subarray(from, to)))
      expect(one).toBe(other)
      from = to
    }
    expect(redactors[0]!.end()).toBe(redactors[1]!.end())
  }
})

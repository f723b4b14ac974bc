/*
 * Checks that a redactor replaces remembered passwords by "[hidden]" in single texts, in cut texts
 * and in whole answers. Nearly all tests build a fresh redactor through one helper, so they share
 * no state but the sample password. The last test bounds the CPU time for a large page.
 */
import { expect, it } from 'vitest'
import { cpuMsOf } from '../../../../../packages/local-agents/test/cpu-time.ts'
import { createDigestRedactor, redactAnswer } from './digest-redactor.ts'

/**
 * It has to pass `isUnguessable`, or `add` would skip it silently and nothing would be hidden. Of
 * its 16 characters only "!r" is dropped, as a syllable, and the 14 left are all different, where
 * 7 are enough.
 */
const PASSWORD = 'vT7#xkQ9!rWm2$Zp'

function aRedactor(...passwords: string[]) {
  const redactor = createDigestRedactor()
  for (const password of passwords) redactor.add(password)
  return redactor
}

it.each([
  ['twice in a row', `say ${PASSWORD}${PASSWORD}!`, 'say [hidden][hidden]!'],
  ['behind its own beginning', `vT7#vT7#x${PASSWORD}`, 'vT7#vT7#x[hidden]'],
  ['as the whole text', PASSWORD, '[hidden]'],
  ['not quite', `${PASSWORD.slice(1)} ${PASSWORD.toLowerCase()}`, `${PASSWORD.slice(1)} ${PASSWORD.toLowerCase()}`],
  ['in a shorter text', 'vT7#', 'vT7#'],
  ['beside other scripts', `пароль ${PASSWORD} 😀`, 'пароль [hidden] 😀'],
])('hides a password %s', (_where, text, redacted) => {
  expect(aRedactor(PASSWORD).redact(text)).toBe(redacted)
})

it('remembers no password that can be guessed, or that is too long to be looked for', () => {
  const redactor = aRedactor('493021', 'Xanthippe-Kowalczyk-1987', `${PASSWORD}${'x'.repeat(500)}`)
  expect(redactor.longest).toBe(0)
  redactor.add(PASSWORD)
  expect(redactor.longest).toBe(PASSWORD.length)
  redactor.clear()
  expect(redactor.redact(PASSWORD)).toBe(PASSWORD)
})

it('hides two passwords of which one begins in the other', () => {
  const next = `Zp${PASSWORD.slice(2)}`
  // The second password starts at 15, inside the first, which ends at 17. So it adds no mark of
  // its own but moves the copied end on to 31, and no rest of it shows.
  expect(aRedactor(PASSWORD, next).redact(`(${PASSWORD}${next.slice(2)}) ${next}`)).toBe('([hidden]) [hidden]')
})

it('cuts a text only once a password at its end is hidden', () => {
  const redactor = aRedactor(PASSWORD)
  const text = `- ${PASSWORD} - ${PASSWORD} 😀`
  const all = '- [hidden] - [hidden] 😀'
  for (let limit = 0; limit <= text.length; limit++) {
    // The limit counts characters of the original text. At 5, the password from 2 to 18 is
    // replaced first and the result then cut to "- [hi".
    const redacted = redactor.redact(text, limit)
    expect([redacted, all.startsWith(redacted)]).toEqual([redacted, true])
    expect(redacted.length).toBeLessThanOrEqual(limit)
  }
  expect(redactor.redact(text)).toBe(all)
})

it('redacts every text of an answer and nothing else', () => {
  const answer = { ok: true, [PASSWORD]: [PASSWORD, { value: PASSWORD, count: 1, none: null }] }
  expect(redactAnswer(aRedactor(PASSWORD), answer)).toEqual({
    ok: true,
    [PASSWORD]: ['[hidden]', { value: '[hidden]', count: 1, none: null }],
  })
})

it('hides two passwords in a full page without holding up the app', async () => {
  // 16 times 32 is 512 characters, just the longest that `add` accepts.
  const long = PASSWORD.repeat(32)
  const redactor = aRedactor(long, PASSWORD)
  const elements = Array.from({ length: 300 }, () => ({ label: 'b'.repeat(120), value: 'c'.repeat(200) }))
  const page = { text: `${'z'.repeat(19_000)} ${PASSWORD}`, elements }
  const redact = () => expect(redactAnswer(redactor, page).text).toMatch(/z \[hidden\]$/)
  // The fastest of three runs counts, so one slow run doesn't fail the test.
  const times = [await cpuMsOf(redact), await cpuMsOf(redact), await cpuMsOf(redact)]
  expect(Math.min(...times)).toBeLessThan(50)
})

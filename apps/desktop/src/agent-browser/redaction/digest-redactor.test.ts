import { expect, it } from 'vitest'
import { cpuMsOf } from '../../../../../packages/local-agents/test/cpu-time.ts'
import { createDigestRedactor, redactAnswer } from './digest-redactor.ts'

function aRedactor(...values: unknown[]) {
  const redactor = createDigestRedactor()
  for (const value of values) redactor.add(value)
  return redactor
}

it.each([
  ['twice in a row', 'say hunter22hunter22!', 'say [hidden][hidden]!'],
  ['at the very end', 'hunterhunter22', 'hunter[hidden]'],
  ['as the whole text', 'hunter22', '[hidden]'],
  ['not quite', 'hunter2 hunter23 Hunter22', 'hunter2 hunter23 Hunter22'],
  ['in a shorter text', 'hunter2', 'hunter2'],
  ['beside other scripts', 'пароль hunter22 😀', 'пароль [hidden] 😀'],
])('hides a typed value %s', (_where, text, redacted) => {
  expect(aRedactor('hunter22').redact(text)).toBe(redacted)
})

it('finds a value among many like it, at every place', () => {
  const value = 'abababab'
  const redactor = aRedactor(value)
  for (let before = 0; before < 40; before++) {
    const text = `${'ba'.repeat(before)}-${value}${'-'.repeat(before % 7)}`
    expect(redactor.redact(text)).toBe(text.replaceAll(value, '[hidden]'))
  }
})

it('remembers only values that can be looked for, each once', () => {
  expect(aRedactor('12345', '123456', '123456', 'x'.repeat(512), 'x'.repeat(513), null).size).toBe(2)
  const redactor = aRedactor('123456')
  redactor.clear()
  expect(redactor.redact('123456')).toBe('123456')
})

it('redacts every text of an answer and nothing else', () => {
  const answer = { ok: true, hunter22: ['hunter22', { value: 'hunter22', count: 1, none: null }] }
  expect(redactAnswer(aRedactor('hunter22'), answer)).toEqual({
    ok: true,
    hunter22: ['[hidden]', { value: '[hidden]', count: 1, none: null }],
  })
})

it('hides three values in a full page without holding up the app', async () => {
  const redactor = aRedactor('a'.repeat(512), 'correct horse battery', '493021')
  const text = 'a'.repeat(20_000)
  const elements = Array.from({ length: 300 }, () => ({ label: 'b'.repeat(120), value: 'c'.repeat(200) }))
  const page = { text: `${'z'.repeat(19_000)} correct horse battery 493021`, elements }
  redactAnswer(redactor, page)
  const redact = () => expect(redactAnswer(redactor, page).text).toMatch(/z \[hidden\] \[hidden\]$/)
  const times = [await cpuMsOf(redact), await cpuMsOf(redact), await cpuMsOf(redact)]
  expect(Math.min(...times)).toBeLessThan(50)
  expect(redactor.redact(text)).toMatch(/^(\[hidden\]){39}a{32}$/)
})

/*
 * Checks both sides of the limit on piled-up marks: real scripts and emoji must come through
 * unchanged, while oversized or invisible input is cut down. A name passes through `drawnName`,
 * which puts it on one line and then leaves the cutting to `drawnText`.
 */
import { expect, it } from 'vitest'
import { drawnName, drawnText } from './drawn-text.ts'

// The decomposed Greek letter has three accents, one above the limit. It survives because its four
// code units compose to a single character.
it.each([
  ['Vietnamese, in one character or several a letter', 'Nguyễn Thị Ánh', 'Nguyễn Thị Ánh'.normalize('NFD')],
  ['Greek with three accents on a letter', 'ᾧδε', 'ᾧδε'.normalize('NFD')],
  ['Hebrew with its points', 'הַשִּׁירִים', 'בְּרֵאשִׁ֖ית'],
  ['Arabic and Persian', 'بِسْمِ ٱللَّهِ', 'می‌خواهم'],
  ['Thai', 'กิ้งก่า', 'น้ำปิ๊ง'],
  ['Indian and Tibetan', 'लक्ष्मी ज़्यादा', 'བསྒྲུབས'],
  ['Burmese with five marks on a letter', 'လျှို့ဝှက်', 'မျှော့'],
  ['emoji of several people, a flag and a key', '👩‍👩‍👧‍👦 👨🏽‍❤️‍💋‍👨🏽', '🏴󠁧󠁢󠁳󠁣󠁴󠁿 1️⃣'],
])('draws names as they are: %s', (_script, ...names) => {
  expect(names.map(drawnName)).toEqual(names)
})

// In the emoji row the cut at 120 falls inside the first fox, so its leftover half is dropped and
// 119 letters remain.
it.each([
  ['thousands of accents on one letter', `Z${'\u0301'.repeat(70_000)}oe`, 'Z\u0301\u0301…'],
  [
    'accents between characters that nobody sees',
    `Z${'\u0301\u200d'.repeat(9)}`,
    'Z\u0301\u200d\u0301\u200d\u200d\u200d',
  ],
  ['colours of skin without a hand', `👋${'🏽'.repeat(500)}`, '👋🏽🏽🏽🏽🏽🏽…'],
  ['a whole book', 'a'.repeat(400_000), `${'a'.repeat(120)}…`],
  ['an emoji that the end would split', `${'a'.repeat(119)}🦊🦊`, `${'a'.repeat(119)}…`],
  ['letters that are turned around', 'pay \u202emoc.live\u202c', 'pay moc.live'],
  ['lines and control characters', `${'\n'.repeat(9000)}Bank\r\n\u0000of\tYork`, 'Bank of York'],
  ['nothing to see', ' \u200b\u3164\u202e '.repeat(5000), ''],
])('draws the harmless beginning of a name: %s', (_what, name, drawn) => {
  expect(drawnName(name)).toBe(drawn)
})

it('leaves the lines and blanks of other texts alone', () => {
  expect(drawnText('One\n\n  two\t')).toBe('One\n\n  two\t')
})

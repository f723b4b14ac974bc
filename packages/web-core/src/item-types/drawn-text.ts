/**
 * Texts as they can be drawn.
 *
 * People and strangers write them: whoever shares an item, and every row of an imported file. Some would keep a browser
 * busy for minutes, reach into the lines above them, or turn the words beside them. What is stored, copied and exported
 * stays as it is.
 */

/** More than any text has by which somebody decides: what an agent wants to write into an item has up to 1000. */
const MAX_LENGTH = 2000
const MAX_NAME_LENGTH = 120

/** They turn the words after them. The letters of every script know their direction without them. */
const TURNS = /[\u202a-\u202e\u2066-\u2069]+/g
/** What piles up on a letter, or would: the last kind are colours of skin. */
const PILE = /.?[\p{M}\p{Cf}\p{EMod}]{3,}/gsu
/** The marks of no script alone. Hebrew or Burmese letters have more marks of their own. */
const ACCENT = /[\u0300-\u036f\u1ab0-\u1aff\u1dc0-\u1dff\u20d0-\u20ff\ufe20-\ufe2f]/
/** The last five count as letters or signs. */
const NOTHING_TO_SEE = /^[\p{Cf}\p{Z}\u115f\u1160\u2800\u3164\uffa0]*…?$/u
const MAX_ACCENTS = 2
const MAX_MARKS = 6

/** Returns the beginning of a text, without what would harm the page or its reader. */
export function drawnText(text: string, maxLength = MAX_LENGTH): string {
  // A cut may leave only the first half of an emoji.
  const beginning = text.length > maxLength ? `${text.slice(0, maxLength).replace(/[\ud800-\udbff]$/, '')}…` : text
  return beginning.replace(TURNS, '').replace(PILE, withFewMarks)
}

/**
 * Returns a name as it stands in rows, cards, questions and sentences: its beginning, on one line. Returns an empty text for
 * a name in which there is nothing to see.
 */
export function drawnName(name: string): string {
  const beginning = name.trimStart().slice(0, MAX_LENGTH)
  const drawn = drawnText(beginning.replace(/[\p{Cc}\s]+/gu, ' '), MAX_NAME_LENGTH).trim()
  return NOTHING_TO_SEE.test(drawn) ? '' : drawn
}

function withFewMarks(pile: string): string {
  // A Greek letter can have three accents. Together they are one character.
  if (pile.length === 4 && pile.normalize('NFC').length === 1) return pile
  const [letter, ...marks] = pile.slice(0, 40)
  let accents = 0
  const few = marks.filter((mark) => !ACCENT.test(mark) || ++accents <= MAX_ACCENTS)
  return [letter, ...few.slice(0, MAX_MARKS)].join('')
}

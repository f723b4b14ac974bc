/** Lists of words in many languages, for labels, headings and addresses alike. */

/** Returns the text as words in small letters and digits, without accents, so that "Rémove" is "remove". */
export function folded(text: string): string {
  const plain = text.normalize('NFKD').replace(/\p{M}+/gu, '')
  return plain
    .toLowerCase()
    .replaceAll('ß', 'ss')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
}

/** These scripts put a blank between words, and no article or ending at them that would matter here. */
const SPACED = String.raw`\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}`
const HAS_SPACED = new RegExp(`[${SPACED}]`, 'u')
/** Another script can stand right beside them, as in "APIキー". */
const [START, END] = [`(?<![${SPACED}\\d])`, `(?![${SPACED}\\d])`]

/**
 * Returns a pattern for folded text that finds any of these words, which commas and lines part. "*" stands for more letters:
 * German, for example, writes words together.
 */
export function anyOf(words: string): RegExp {
  const patterns = words
    .split(/[,\n]/)
    .map((word) => word.trim())
    .filter(Boolean)
    // Where one word begins another, the whole has to be found first.
    .sort((one, other) => other.length - one.length)
    .map((word) => {
      const letters = folded(word)
      if (!HAS_SPACED.test(letters) && /\D/.test(letters)) return letters
      const [start, end] = [word.startsWith('*'), word.endsWith('*')]
      return `${START}${start ? '\\p{L}*' : ''}${letters}${end ? '\\p{L}*' : ''}${HAS_SPACED.test(letters.at(-1)!) || /\d$/.test(letters) ? END : ''}`
    })
  return new RegExp(patterns.join('|'), 'u')
}

/** Returns the pieces of a title or a path, since a shop's name and its slogan say nothing of the page. */
export function piecesOf(text: string): string[] {
  return text
    .split(/\s[-–—]\s|[|/·•:»›]/)
    .map(folded)
    .filter(Boolean)
}

/** Whether the text is made of such words, and of nothing else. */
export function isOnly(foldedText: string, ...lists: RegExp[]): boolean {
  const rest = lists.reduce((text, list) => text.replace(new RegExp(list.source, 'gu'), ' '), foldedText)
  return foldedText !== '' && rest.trim() === ''
}

/**
 * Whether a password is beyond guessing, so that "[hidden]" in its place tells an agent nothing.
 *
 * An agent can have any number of guesses shown to it, and it may know the owner's mail. So names, dates and phone numbers
 * can be guessed, whatever stands between them, and so can words of every language, also backwards or with digits for
 * letters. The vault's strength estimator takes most of these for random. Here only what is left without them counts. That is
 * much of a password that a machine has drawn, and next to nothing of one that a person has made up.
 */
const CONSONANT = '[b-df-hj-np-tv-z57]'
/** Also what stands for one, as in "B3ll4" and "P@ris". */
const VOWEL = '[aeiouAEIOU0134@!]'

const MADE_UP = new RegExp(
  [
    // Every second letter is a capital, or every second character a digit or a sign.
    '(?:[A-Z][a-z]){3,}|(?:[a-z][A-Z]){3,}|(?:\\d[A-Za-z]){3,}|(?:[\\W_][^\\W_]){4,}',
    // Words and syllables.
    `[A-Z]?[a-z]{3,}|[A-Z]{3,}|(?:[A-Z]?${CONSONANT}?${VOWEL}${CONSONANT}?)+`,
    // Numbers and dates.
    '\\d(?:[\\W_]?\\d)+',
    // First letters of names, as in "MB+KS+TW".
    '[^\\W_]{1,3}(?:(?<sign>[\\W_])[^\\W_]{1,3})(?:\\k<sign>[^\\W_]{1,3})+',
  ].join('|'),
  'g',
)

/** Machines draw capitals and small letters, and nothing that some keyboard doesn't have. */
const MIXED = /^(?=.*[a-z])(?=.*[A-Z])[!-~]{12,}$/
const FEWEST_LEFT = 7

export function isUnguessable(password: string): boolean {
  if (!MIXED.test(password)) return false
  const left = withoutWalks(password).replace(MADE_UP, '')
  return new Set(left.toLowerCase()).size >= FEWEST_LEFT
}

/** The rows of a keyboard, and the same with Shift. Other layouts differ in a few keys. */
const KEYS = ['1234567890-=', 'qwertyuiop[]', "asdfghjkl;'", 'zxcvbnm,./']
const WITH_SHIFT = ['!@#$%^&*()_+', 'QWERTYUIOP{}', 'ASDFGHJKL:"', 'ZXCVBNM<>?']

function placeOf(character: string) {
  const row = KEYS.findIndex((keys, at) => keys.includes(character) || WITH_SHIFT[at]!.includes(character))
  return { row, column: Math.max(KEYS[row]?.indexOf(character) ?? -1, WITH_SHIFT[row]?.indexOf(character) ?? -1) }
}

/** Leaves out where a finger has gone from one key to the next, and to the one after that, as in "1q2W3e". */
function withoutWalks(password: string): string {
  const places = [...password].map(placeOf)
  const isStep = (at: number) => {
    const [one, other] = [places[at], places[at + 1]]
    return one && other && Math.abs(one.row - other.row) <= 1 && Math.abs(one.column - other.column) <= 1
  }
  const isWalk = (start: number) => isStep(start) && isStep(start + 1)
  return [...password].filter((_, at) => ![at - 2, at - 1, at].some(isWalk)).join('')
}

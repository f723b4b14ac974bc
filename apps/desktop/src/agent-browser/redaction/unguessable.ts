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
  ].join('|'),
  'g',
)

/** Machines draw capitals and small letters, and nothing that some keyboard doesn't have. */
const MIXED = /^(?=.*[a-z])(?=.*[A-Z])[!-~]{12,}$/
const FEWEST_LEFT = 7

export function isUnguessable(password: string): boolean {
  return MIXED.test(password) && new Set(password.replace(MADE_UP, '').toLowerCase()).size >= FEWEST_LEFT
}

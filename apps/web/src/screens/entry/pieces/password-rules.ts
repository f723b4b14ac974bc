/** The rules for a vault password. The meter shows how many of them are met, as bars and as a word. */
interface PasswordRule {
  label: string
  test: (password: string) => boolean
}

export const isLongEnough = (password: string) => password.length >= 12

export const passwordRules: readonly PasswordRule[] = [
  { label: 'At least 12 characters', test: isLongEnough },
  {
    label: 'Includes uppercase and lowercase letters',
    test: (password) => /[a-z]/.test(password) && /[A-Z]/.test(password),
  },
  { label: 'Includes a number', test: (password) => /[0-9]/.test(password) },
  // Letters outside ASCII count as symbols.
  { label: 'Includes a symbol', test: (password) => /[^a-zA-Z0-9\s]/.test(password) },
]

const WORDS = ['', 'Weak', 'Fair', 'Good', 'Strong']

export function rulesMet(password: string) {
  const score = passwordRules.filter((rule) => rule.test(password)).length
  return { score, word: WORDS[score] }
}

export const meetsAllRules = (password: string) => rulesMet(password).score === passwordRules.length

/** What is wrong with a password that was typed twice, or an empty text. */
export function newPasswordProblem(kind: 'new' | 'backup', password: string, confirmation: string): string {
  if (password.length < 12) return `Use at least 12 characters for the ${kind} password.`
  return password === confirmation ? '' : `The ${kind} passwords don't match.`
}

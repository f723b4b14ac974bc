/** What to tell a person about a failure: the error's own message, which our code writes as a sentence. */
export function sentenceOf(error: unknown, fallback = 'Something went wrong. Try again.'): string {
  return (error instanceof Error && error.message) || fallback
}

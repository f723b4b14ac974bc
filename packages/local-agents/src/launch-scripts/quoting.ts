/** Writes a text as one word for a POSIX shell, whatever it holds. */
export function quoteShell(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`
}

/** Writes a text as one word for a Windows batch file, where "%" would begin a variable. */
export function quoteBatch(text: string): string {
  // No path on Windows holds a quote, and in a batch file nothing could keep one from ending the word.
  if (/["\r\n]/.test(text)) throw new Error('a batch file can hold neither quotes nor line breaks in a word')
  return `"${text.replaceAll('%', '%%')}"`
}

/** A text that is written for so long that many a writer is killed while it does. */
export function longText(n: number): string {
  return `${n} `.padStart(8).repeat(2 ** 17)
}

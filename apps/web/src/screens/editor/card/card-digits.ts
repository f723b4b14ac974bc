/** The number of a card as it stands on the card: in groups of four, on some brands of 4, 6 and 5. */

/** Groups the digits of a card number, even a half-typed one. Any other text is returned as it is. */
export function groupCardDigits(value: string): string {
  if (!/^\d{1,19}$/.test(value)) return value
  const isShort = value.length <= 15 && /^3[47]/.test(value)
  if (isShort) return value.replace(/^(\d{4})(\d{0,6})(\d*)$/, '$1 $2 $3').trimEnd()
  return value.replace(/\d{4}(?=\d)/g, '$& ')
}

export const withoutBlanks = (text: string) => text.replace(/\s/g, '')

/** Returns where a position in the grouped number lies once the blanks are removed. */
export const plainPosition = (grouped: string, position: number) => withoutBlanks(grouped.slice(0, position)).length

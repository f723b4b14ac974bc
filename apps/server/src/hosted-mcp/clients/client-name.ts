/**
 * Control and format characters can make a name look like another one, or turn the text around it. The last five are drawn
 * as nothing, although they count as letters or signs.
 */
const INVISIBLE = /[\p{Cc}\p{Cf}\p{Cs}\p{Zl}\p{Zp}\u115f\u1160\u2800\u3164\uffa0]/gu
const HALF_PAIR_AT_END = /[\uD800-\uDBFF]$/

/** Returns what a client calls itself, as it can be shown, or the empty text. `maxLength` counts UTF-16 units. */
export function shownName(name: unknown, maxLength: number): string {
  if (typeof name !== 'string') return ''
  return name.replaceAll(INVISIBLE, ' ').trim().slice(0, maxLength).replace(HALF_PAIR_AT_END, '')
}

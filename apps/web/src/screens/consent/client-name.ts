import { plainText } from '../../lib/plain-text.ts'

/** Quotation marks stand around a client's name and end it, so the name has none itself. */
const DOUBLE_QUOTES = /["“”„‟«»＂❝❞❠〝〞〟″‶🙶🙷🙸]/gu
const SHORT_LENGTH = 24

/** Returns what a client calls itself, so that it can't pass for words of this page. */
export function shownClientName(name: string): string {
  return plainText(name).replace(DOUBLE_QUOTES, "'") || 'MCP client'
}

/** For the heading and the button, where a long name would fill the screen. */
export function shortClientName(name: string): string {
  const letters = [...name]
  return letters.length > SHORT_LENGTH ? `${letters.slice(0, SHORT_LENGTH).join('').trimEnd()}…` : name
}

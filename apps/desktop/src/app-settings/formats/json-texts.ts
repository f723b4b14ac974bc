/** Reads the JSON of settings that people have written. */
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import { ConfigError } from '../config-error.ts'
import type { Settings } from './merged-settings.ts'

/** A regular expression for a text in JSON, with its quotes. */
export const JSON_TEXT = String.raw`"[^"\\]*(?:\\[^]?[^"\\]*)*(?:"|$)`
const TOKENS = new RegExp(String.raw`${JSON_TEXT}|-?\d[\d.eE+-]*|\s+`, 'g')
const COMMENTS = new RegExp(String.raw`(${JSON_TEXT})|//[^\n\r]*|/\*[^]*?(?:\*/|$)|^\uFEFF`, 'g')
const LAST_COMMAS = new RegExp(String.raw`(${JSON_TEXT})|,(?=\s*[}\]])`, 'g')
const NUMBER = /^(-?)(\d+)\.?(\d*)(?:e(.+))?$/i

/** An empty file holds no settings. The parser's own error would quote the file, which may hold keys. */
export function readSettings(text: string, parse: (text: string) => unknown): Settings {
  if (text.trim() === '') return {}
  let settings: unknown
  try {
    settings = parse(text)
  } catch {
    throw new ConfigError('config_parse_failed')
  }
  if (!isPlainObject(settings)) throw new ConfigError('invalid_config')
  return settings
}

/**
 * Reads JSON that is going to be written anew, and refuses what would not come back: a key that stands twice, digits that
 * are too many for a number, keys that would change places.
 */
export function parseWithoutLoss(json: string): unknown {
  const value: unknown = JSON.parse(json)
  // Files that were written here, or by most other programs. To compare them token by token takes ten times as long.
  if (json.trimEnd() === JSON.stringify(value, null, 2)) return value
  if (json.replace(TOKENS, asWritten) !== JSON.stringify(value)) throw new Error('Some of it would be lost')
  return value
}

/** Returns a token of JSON as `JSON.stringify` writes it, if that means the same. */
function asWritten(token: string): string {
  if (token.startsWith('"')) return token.includes('\\') ? JSON.stringify(JSON.parse(token)) : token
  if (token.trim() === '') return ''
  const written = `${Number(token)}`
  return written === token || digitsOf(written) === digitsOf(token) ? written : token
}

/** The digits of a number from the first to the last that isn't 0, and where they stand. */
function digitsOf(number: string): string {
  const [, sign, whole = '', fraction = '', exponent = '0'] = NUMBER.exec(number) ?? []
  const digits = (whole + fraction).replace(/^0+/, '')
  const counting = digits.replace(/(?<!0)0+$/, '')
  return counting && `${sign}${counting}e${Number(exponent) - fraction.length + digits.length - counting.length}`
}

/** Makes JSON of a text that may begin with a byte order mark and have comments, and commas before a closing bracket. */
export function withoutComments(jsonc: string): string {
  return jsonc.replace(COMMENTS, '$1').replace(LAST_COMMAS, '$1')
}

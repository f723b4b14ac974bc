/**
 * Puts changed settings into the JSON that they were read from. People lay these files out as they like and keep them under
 * version control, so only the lines of what has changed are written anew.
 */
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import { JSON_TEXT } from './json-texts.ts'
import type { Settings } from './merged-settings.ts'

/** Texts, which are names if a colon follows, and what stands between values. */
const TOKENS = new RegExp(String.raw`${JSON_TEXT}(\s*:\s*)?|[{}[\],]`, 'g')

/** Returns the new JSON. `after` has every key that the JSON has, in the same order, and new ones behind them. */
export function withChanges(json: string, before: Settings, after: Settings): string {
  const indent = /\n([ \t]+)/.exec(json)?.[1] ?? '  '
  return changed(json, before, after, '\n')

  /** Returns the new text of a value. `lineStart` begins each line of it, and is empty if all of it stands on one line. */
  function changed(text: string, old: unknown, next: unknown, lineStart: string): string {
    if (next === old) return text
    if (!isPlainObject(old) || !isPlainObject(next) || Object.keys(old).length === 0) return written(next, lineStart)
    const memberStart = /^\s*\{\s*?(\r?\n[ \t]*)"/.exec(text)?.[1] ?? ''
    const places = placesOfValues(text)
    let result = ''
    let copied = 0
    for (const [name, value] of Object.entries(next)) {
      const place = places.get(name)
      if (place) {
        const [from, to] = place
        result += text.slice(copied, from) + changed(text.slice(from, to), old[name], value, memberStart)
        copied = to
      } else {
        result += `,${memberStart || ' '}${JSON.stringify(name)}: ${written(value, memberStart)}`
      }
    }
    return result + text.slice(copied)
  }

  function written(value: unknown, lineStart: string): string {
    return lineStart ? JSON.stringify(value, null, indent).replaceAll('\n', lineStart) : JSON.stringify(value)
  }
}

/** Returns where the value of each member of an object begins and ends. */
function placesOfValues(json: string): Map<string, [from: number, to: number]> {
  const places = new Map<string, [number, number]>()
  let depth = 0
  let name = ''
  let from = 0
  for (const { 0: token, 1: colon, index } of json.matchAll(TOKENS)) {
    if (depth === 1 && colon) {
      name = JSON.parse(token.slice(0, -colon.length))
      from = index + token.length
    } else if (depth === 1 && (token === ',' || token === '}')) {
      places.set(name, [from, from + json.slice(from, index).trimEnd().length])
    }
    if (token === '{' || token === '[') depth++
    if (token === '}' || token === ']') depth--
  }
  return places
}

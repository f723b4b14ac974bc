/** How the parts of a request are compared with what is known. */
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'

export type RequestBody = Record<string, unknown>

/** What can make a call dearer than its listed price, and isn't said in the request. */
export interface OpenTerms {
  /** Left to the account, which may have chosen a dearer one for all its calls. */
  tier: boolean
  region: boolean
  /** Nobody knows yet what one of the settings costs. */
  other: boolean
}

export const NOTHING_OPEN: OpenTerms = Object.freeze({ tier: false, region: false, other: false })

/**
 * Whether a request, or a tool in it, has a list or an object that isn't known. A plain setting may pass, or each update of an
 * app would stop it.
 */
export function hasOtherParts(request: RequestBody, known: ReadonlySet<string>): boolean {
  for (const name in request) {
    const value = request[name]
    if (typeof value === 'object' && value !== null && !known.has(name)) return true
  }
  return false
}

/** Whether a request has a setting that is in none of the tables. */
export function hasNewSetting(request: RequestBody, ...known: readonly ReadonlySet<string>[]): boolean {
  for (const name in request) if (request[name] != null && !known.some((names) => names.has(name))) return true
  return false
}

export function isListOf(value: unknown, isRight: (element: RequestBody) => boolean): boolean {
  return Array.isArray(value) && value.every((element) => isPlainObject(element) && isRight(element))
}

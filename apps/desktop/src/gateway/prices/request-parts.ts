/** How the parts of a request are compared with what is known. */
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'

export type RequestBody = Record<string, unknown>

/**
 * Whether a request, or a tool in it, has a list or an object that isn't known. A plain setting may pass, or each update of an
 * app would stop it: what one of them costs is counted with the first answer.
 */
export function hasOtherParts(request: RequestBody, known: ReadonlySet<string>): boolean {
  for (const name in request) {
    const value = request[name]
    if (typeof value === 'object' && value !== null && !known.has(name)) return true
  }
  return false
}

export function isListOf(value: unknown, isRight: (element: RequestBody) => boolean): boolean {
  return Array.isArray(value) && value.every((element) => isPlainObject(element) && isRight(element))
}

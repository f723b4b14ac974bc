import type { RouteContext } from '../http/context.ts'
import { jsonInTurns } from '../http/in-turns.ts'
import { ValidationError } from '../validate/checks.ts'

/** Answers every change of the account after the cursor. Devices read from the start each time. */
export function readChanges({ query, principal, store }: RouteContext) {
  const after = Number(query.get('after') ?? 0)
  if (!Number.isSafeInteger(after) || after < 0) throw new ValidationError('invalid sync cursor')
  return jsonInTurns(store.syncText(principal.userId, after))
}

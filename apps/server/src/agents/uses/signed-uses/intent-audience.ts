import { isExactOrigin } from '../../../lib/environment.ts'
import { isPlainObject } from '../../../validate/checks.ts'

/** Whether agents may sign what they use. */
export interface SignedUses {
  enabled: boolean
  /** The public origin of this server, which every signed intent must name. Null while signed uses are off. */
  audience: string | null
}

export const MAX_AUDIENCE_LENGTH = 512

/** Checks what a host supplies: without a usable origin, no intent would ever be accepted. */
export function assertSignedUses(value: unknown): asserts value is SignedUses {
  const { enabled, audience } = isPlainObject(value) ? value : {}
  if (typeof enabled !== 'boolean' || (enabled && !isAudience(audience))) {
    throw new TypeError('useIntentV2 must be { enabled, audience }')
  }
}

/** Intents name the audience letter by letter, so it has only one spelling. */
export function isAudience(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > MAX_AUDIENCE_LENGTH) return false
  return isExactOrigin(value) && /^https?:/.test(value)
}

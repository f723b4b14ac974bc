import type { SignedUses } from '../agents/uses/signed-uses/intent-audience.ts'
import { type Environment, isExactHttpsOrigin } from '../lib/environment.ts'

/** Agents name the server's public origin in what they sign, so signed uses need it. */
export function useIntentV2FromEnv(env: Environment = process.env): SignedUses {
  if (!useIntentV2Enabled(env)) return { enabled: false, audience: null }
  const { PUBLIC_ORIGIN: audience } = env
  if (!isExactHttpsOrigin(audience)) {
    throw new Error('ORVANE_TAVRA_USE_INTENT_V2=1 needs PUBLIC_ORIGIN, the exact HTTPS origin')
  }
  return { enabled: true, audience }
}

/** Unlike the other switches, this one can't be written as "0". */
export function useIntentV2Enabled({ ORVANE_TAVRA_USE_INTENT_V2: value }: Environment = process.env): boolean {
  if (value !== undefined && value !== '1') throw new Error('ORVANE_TAVRA_USE_INTENT_V2 must be unset or "1"')
  return value === '1'
}

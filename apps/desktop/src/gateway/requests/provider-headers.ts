import type { ApiSecret } from '../../lending/lending-vault.ts'
import type { ProviderTarget } from '../apps-and-providers.ts'
import { refuse } from '../gateway-error.ts'
import { isForProvider } from './flow-check.ts'

type Target = Pick<ProviderTarget, 'provider' | 'url'>

/** Returns all headers that the provider gets with a call. None of the app's own is among them. */
export function providerHeaders(
  key: ApiSecret,
  { target, wantsStream }: { target: Target; wantsStream: boolean },
): Record<string, string> {
  return {
    'content-type': 'application/json',
    accept: wantsStream ? 'text/event-stream' : 'application/json',
    // The key couldn't be found in a compressed answer.
    'accept-encoding': 'identity',
    ...keyHeaders(key, target),
  }
}

/** Returns the headers that hold the key, unless it was saved for somewhere else. */
export function keyHeaders(key: ApiSecret, target: Target): Record<string, string> {
  assertFits(key, target)
  // Blanks may have been pasted with it. One before the key would stay behind "Bearer".
  const secret = key.secret.trim()
  if (target.provider !== 'anthropic') return { authorization: `Bearer ${secret}` }
  return { 'x-api-key': secret, 'anthropic-version': '2023-06-01' }
}

/** What a header can hold. A key that was copied from a page may have an invisible character in it. */
const SENDABLE = /^[\t\x20-\x7e\x80-\xff]+$/

function assertFits(key: ApiSecret, target: Target) {
  const isEncrypted = URL.parse(key.endpoint)?.protocol === 'https:'
  const isKey = /^[^\r\n]{8,8192}$/.test(key.secret) && SENDABLE.test(key.secret.trim())
  if (!isEncrypted || !isKey || !isForProvider(key, target)) refuse(403, 'item_destination_mismatch')
}

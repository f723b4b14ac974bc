import type { ApiSecret } from '../../vault/session/lent-secrets.ts'
import { fail } from '../gateway-error.ts'
import type { CheckedCall } from './check-call.ts'
import { isForProvider } from './flow-check.ts'

/** Returns all headers that the provider gets. None of the app's own is among them. */
export function providerHeaders(key: ApiSecret, { target, wantsStream }: CheckedCall): Record<string, string> {
  assertFits(key, target)
  const headers: Record<string, string> = {
    'content-type': 'application/json',
    accept: wantsStream ? 'text/event-stream' : 'application/json',
    // The key couldn't be found in a compressed answer.
    'accept-encoding': 'identity',
  }
  // Blanks may have been pasted with it. One before the key would stay behind "Bearer".
  const secret = key.secret.trim()
  if (target.provider !== 'anthropic') return { ...headers, authorization: `Bearer ${secret}` }
  return { ...headers, 'x-api-key': secret, 'anthropic-version': '2023-06-01' }
}

function assertFits(key: ApiSecret, target: CheckedCall['target']) {
  const isEncrypted = URL.parse(key.endpoint)?.protocol === 'https:'
  const isKey = /^[^\r\n]{8,8192}$/.test(key.secret)
  if (!isEncrypted || !isKey || !isForProvider(key, target)) throw fail(403, 'item_destination_mismatch')
}

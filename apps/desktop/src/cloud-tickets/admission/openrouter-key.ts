/**
 * What OpenRouter says of a key.
 *
 * Nobody can tell beforehand what a call to OpenRouter costs to the last cent. So a ticket takes only a key that has a limit of
 * its own there, no higher than the ticket's total, which never refills and also counts what is paid with other keys.
 */
import { readAnswer } from '@orvane-tavra/web-core/api'
import { KEY_PROVIDERS } from '../../gateway/apps-and-providers.ts'
import { refuse } from '../../gateway/gateway-error.ts'
import type { ProviderFetch } from '../../gateway/requests/provider-fetch.ts'
import { keyHeaders } from '../../gateway/requests/provider-headers.ts'
import type { ApiSecret } from '../../lending/lending-vault.ts'

interface KeyCheck {
  lifetimeCents: number
  upstream: ProviderFetch
  signal: AbortSignal
}

const KEY_INFO = { provider: 'openrouter', url: new URL('key', KEY_PROVIDERS.openrouter).href } as const

/** Returns what has been charged for a key in its life, in US dollars. Refuses one that may spend more than its ticket. */
export async function checkOpenRouterKey(
  key: ApiSecret,
  { lifetimeCents, upstream, signal }: KeyCheck,
): Promise<number> {
  const headers = { accept: 'application/json', 'accept-encoding': 'identity', ...keyHeaders(key, KEY_INFO) }
  const info = await readKeyInfo(() => upstream(KEY_INFO.url, { method: 'GET', headers, redirect: 'manual', signal }))
  return judgeKeyInfo(info, lifetimeCents)
}

async function readKeyInfo(ask: () => Promise<Response>): Promise<unknown> {
  try {
    const answer = await ask()
    if (answer.status === 200) return await readAnswer(answer)
    await answer.body?.cancel()
  } catch {
    // Refused below, like an answer that says nothing of the key.
  }
  refuse(502, 'openrouter_key_unreadable')
}

/** Returns the `usage` of a key that a ticket with such a total limit may use. */
export function judgeKeyInfo(info: unknown, lifetimeCents: number): number {
  const data = fieldsOf(fieldsOf(info)?.data)
  if (!data) refuse(403, 'openrouter_key_unreadable')
  const { limit, usage, limit_reset: reset, include_byok_in_limit: countsOtherKeys } = data
  if (!isAmount(limit) || limit <= 0) refuse(403, 'openrouter_key_limit_missing')
  const cents = limit * 100
  // The product of a whole number of cents may lie a little beside it.
  if (Math.round(cents) > lifetimeCents || cents > lifetimeCents + 1e-6) refuse(403, 'openrouter_key_limit_too_high')
  if (!isAmount(usage) || usage < 0) refuse(403, 'openrouter_key_unreadable')
  if (reset !== null) refuse(403, 'openrouter_key_resets')
  if (countsOtherKeys !== true) refuse(403, 'openrouter_key_byok_unlimited')
  return usage
}

const isAmount = (value: unknown): value is number => Number.isFinite(value)

function fieldsOf(value: unknown): Record<string, unknown> | null {
  const isObject = typeof value === 'object' && value !== null && !Array.isArray(value)
  return isObject ? (value as Record<string, unknown>) : null
}

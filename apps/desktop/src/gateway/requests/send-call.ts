/**
 * How a call gets its key and goes to its provider, whoever makes it.
 *
 * Until it is sent it costs nothing, whatever ends it, and the provider has no part in its failure. From then on nobody knows
 * what the provider will charge.
 */
import { type ApiSecret, ItemUnavailableError, type KeyUse } from '../../lending/lending-vault.ts'
import type { ProviderTarget } from '../apps-and-providers.ts'
import { gatewayErrors, refusal } from '../gateway-error.ts'
import type { CallParts } from './gateway-parts.ts'
import { NothingSentError, type ProviderRequest } from './provider-fetch.ts'

export interface CallToSend {
  target: ProviderTarget
  body: Buffer<ArrayBuffer>
  /** Whether the provider may have got any of it. */
  isSent: boolean
}

/** Lends the key for one call. What fails here, and isn't the provider's fault, becomes a refusal of the gateway's own. */
export async function withKeyFor<Answer>(
  call: CallToSend,
  use: KeyUse & { signal: AbortSignal },
  { vault }: Pick<CallParts, 'vault'>,
  callback: (key: ApiSecret) => Promise<Answer>,
): Promise<Answer> {
  try {
    return await vault.withApiSecret(use, callback)
  } catch (error) {
    if (gatewayErrors.has(error as object)) throw error
    // The owner has ended the call.
    if (gatewayErrors.has(use.signal.reason)) throw use.signal.reason
    throw call.isSent ? error : unsentRefusal(error)
  }
}

function unsentRefusal(error: unknown) {
  if (error instanceof NothingSentError) return refusal(503, 'provider_unavailable')
  if (error instanceof ItemUnavailableError) return refusal(410, 'key_unavailable')
  return refusal(503, 'vault_unavailable')
}

export async function sendCall(
  call: CallToSend,
  { headers, signal }: Pick<ProviderRequest, 'headers' | 'signal'>,
  { upstream }: Pick<CallParts, 'upstream'>,
): Promise<Response> {
  const { target, body } = call
  call.isSent = true
  try {
    return await upstream(target.url, { method: 'POST', headers, body, redirect: 'manual', signal })
  } catch (error) {
    call.isSent = !(error instanceof NothingSentError)
    throw error
  }
}

import { Agent } from 'undici'

/** Sends one call to a provider. A redirect is an answer like any other. */
export type ProviderFetch = (url: string, request: ProviderRequest) => Promise<Response>

export interface ProviderRequest {
  method: 'GET' | 'POST'
  headers: Record<string, string>
  body?: Uint8Array<ArrayBuffer>
  redirect: 'manual'
  signal: AbortSignal
}

/** A model may think for minutes before it says the first word. How long a call may take is for the gateway to say. */
const patient = new Agent({ headersTimeout: 0, bodyTimeout: 0 })

export const fetchFromProvider: ProviderFetch = (url, request) =>
  fetch(url, { ...request, dispatcher: patient } as RequestInit)

/**
 * Whether a call has failed before any of it was sent, since this computer is offline for example. After any other failure
 * nobody knows what the provider will charge.
 */
export function wasNeverSent(failure: unknown): boolean {
  const { cause } = Object(failure)
  // One for each address that was tried.
  const attempts: unknown[] = cause?.errors?.length > 0 ? cause.errors : [cause]
  return attempts.every((attempt) => {
    const { syscall, code } = Object(attempt)
    return syscall === 'getaddrinfo' || syscall === 'connect' || code === 'UND_ERR_CONNECT_TIMEOUT'
  })
}

/** Where the browser may bring the answer to a client. */
import { isLoopbackName } from '@orvane-tavra/agent-broker'

/**
 * Returns an address as a URL, or null unless it is written just as a URL parser would write it, without a user. Addresses
 * are compared as text, so no other form is taken.
 */
export function exactUrl(address: unknown): URL | null {
  const url = typeof address === 'string' ? URL.parse(address) : null
  return url && url.href === address && !url.username && !url.password ? url : null
}

/** Whether the address is that of a program on the person's own device. */
export function isLoopback({ protocol, hostname }: URL): boolean {
  return protocol === 'http:' && isLoopbackName(hostname)
}

/** Whether a client with these registered addresses may be answered at `asked`. */
export function isRegistered(asked: string, registered: readonly string[]): boolean {
  return registered.some((own) => own === asked || isSameProgram(own, asked))
}

/** A program on the person's device listens on any free port (RFC 8252, section 7.3). Nothing else may differ. */
function isSameProgram(registered: string, asked: string): boolean {
  const [own, other] = [new URL(registered), URL.parse(asked)]
  if (!other || !isLoopback(own)) return false
  own.port = other.port
  return own.href === other.href
}

/** Returns the address with the answer in its query. It replaces parameters of the same names that were there. */
export function withAnswer(redirectUri: string, answer: Record<string, string>): string {
  const address = new URL(redirectUri)
  for (const [name, value] of Object.entries(answer)) address.searchParams.set(name, value)
  return address.href
}

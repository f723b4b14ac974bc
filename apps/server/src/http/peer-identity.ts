/** Who the other end of a mutual-TLS connection is: what its certificate says, and nothing that it sends. */
import type { IncomingMessage } from 'node:http'
import type { TLSSocket } from 'node:tls'

/** The callers of a row for other servers, which show a client certificate. */
export const PEER = 'peer'

/** Whether this is a name as Node reads it from a certificate, such as "DNS:backend.example". */
export function isSanEntry(value: unknown): value is string {
  return typeof value === 'string' && /^(DNS|URI):\S+$/.test(value)
}

/** The entries "DNS:…" and "URI:…" of the peer's certificate; none when no certificate was accepted. */
export function peerSans(request: IncomingMessage): string[] {
  return allSans(request).filter((entry) => /^(DNS|URI):./.test(entry))
}

/** Every name in the certificate, of whatever kind. */
export function allSans({ socket }: IncomingMessage): string[] {
  const peer = socket as TLSSocket
  if (!peer.authorized) return []
  // Node escapes the commas inside a name, so one name can't pass for several.
  return peer.getPeerCertificate().subjectaltname?.split(', ') ?? []
}

/** The common name in the peer's certificate; null unless there is exactly one. */
export function peerIdentity({ socket }: IncomingMessage): string | null {
  const peer = socket as TLSSocket
  const name: unknown = peer.authorized ? peer.getPeerCertificate().subject?.CN : null
  // A certificate may carry several common names. `CN` is an array then, and none of them counts.
  return typeof name === 'string' && name !== '' ? name : null
}

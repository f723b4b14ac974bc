/** Rules for what agents send. Whoever reads an agent's arguments applies the same ones. */

import { isOpaqueId } from '@orvane-tavra/agent-broker'
import { OrvaneTavraMcpError } from './errors.ts'

export const PURPOSE = /^[ -~]{1,200}$/

export function assertOpaqueId(value: unknown, field: string): asserts value is string {
  if (!isOpaqueId(value)) throw new OrvaneTavraMcpError('INVALID_INPUT', `${field} must be an opaque Orvane Tavra id`)
}

/** Accepts why an agent asks for access. The owner reads it, so it can't be blank. */
export function assertPurpose(value: unknown): asserts value is string {
  if (typeof value !== 'string' || !PURPOSE.test(value) || value.trim() === '') {
    throw new OrvaneTavraMcpError('INVALID_INPUT', 'purpose must be 1 to 200 printable characters')
  }
}

/** Returns the origin that an agent beside the vault asks access to. On "localhost" it may name a page of it. */
export function requestedOrigin(site: unknown): string {
  const url = typeof site === 'string' ? URL.parse(site) : null
  const isLocal = url?.hostname === 'localhost'
  const isWeb = url?.protocol === 'https:' || (url?.protocol === 'http:' && isLocal)
  if (!url || !isWeb || url.username || url.password) {
    throw new OrvaneTavraMcpError('INVALID_INPUT', 'site must be an HTTPS origin or localhost URL')
  }
  if (!isLocal && (url.pathname !== '/' || url.search || url.hash)) {
    throw new OrvaneTavraMcpError('INVALID_INPUT', 'HTTPS sites must be origins without a path, query, or fragment')
  }
  return url.origin
}

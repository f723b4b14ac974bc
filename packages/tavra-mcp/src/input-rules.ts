/**
 * What the schemas can't say about the tools' input, and the words in which an agent reads that something doesn't fit.
 * Whoever reads an agent's arguments uses the same ones.
 */

import { isOpaqueId } from '@orvane-tavra/agent-broker'
import type { z } from 'zod'
import { OrvaneTavraMcpError } from './errors.ts'
import { RecentActivityInput, RequestAccessInput } from './tools/tool-inputs.ts'

/** Returns what fits the schema. Anything else is refused in these words. */
export function parseInput<Schema extends z.ZodType>(schema: Schema, given: unknown, refusal: string) {
  const { success, data } = schema.safeParse(given)
  if (!success) throw invalidInput(refusal)
  return data
}

export function assertOpaqueId(value: unknown, field: string): asserts value is string {
  if (!isOpaqueId(value)) throw invalidInput(`${field} must be an opaque Orvane Tavra id`)
}

/** Accepts why an agent asks for access. The owner reads it, so it can't be blank. */
export function assertPurpose(value: unknown): asserts value is string {
  const refusal = 'purpose must be 1 to 200 printable characters'
  if (parseInput(RequestAccessInput.shape.purpose, value, refusal).trim() === '') throw invalidInput(refusal)
}

export function assertUse(operation: unknown): asserts operation is 'use' {
  parseInput(RequestAccessInput.shape.operation, operation, 'operation must be "use"')
}

/** Returns the origin that an agent beside the vault asks access to. On "localhost" it may name a page of it. */
export function requestedOrigin(site: unknown): string {
  const url = typeof site === 'string' ? URL.parse(site) : null
  const isLocal = url?.hostname === 'localhost'
  const isWeb = url?.protocol === 'https:' || (url?.protocol === 'http:' && isLocal)
  if (!url || !isWeb || url.username || url.password) {
    throw invalidInput('site must be an HTTPS origin or localhost URL')
  }
  if (!isLocal && (url.pathname !== '/' || url.search || url.hash)) {
    throw invalidInput('HTTPS sites must be origins without a path, query, or fragment')
  }
  return url.origin
}

/** Returns how many entries of the recent activity an agent wants, or nothing if it doesn't say. */
export function requestedLimit(given: unknown) {
  return parseInput(RecentActivityInput.shape.limit, given ?? undefined, 'limit must be an integer from 1 to 100')
}

export function invalidInput(message: string): OrvaneTavraMcpError {
  return new OrvaneTavraMcpError('INVALID_INPUT', message)
}

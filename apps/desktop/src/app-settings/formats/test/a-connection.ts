import { expect } from 'vitest'
import type { GatewayConnection } from '../connection.ts'

export const TOKEN = 'A'.repeat(43)
export const NEXT_TOKEN = 'B_-'.padEnd(43, '7')

/** The connection that an app gets, unless the test says otherwise. */
export function aConnection<T extends Partial<GatewayConnection>>(changes: T) {
  return { providers: ['openai'] as const, token: TOKEN, baseUrl: 'http://127.0.0.1:4711', ...changes }
}

/** The one after it: the gateway listens elsewhere, and the old token is void. */
export function theNextConnection<T extends Partial<GatewayConnection>>(changes: T) {
  return aConnection({ token: NEXT_TOKEN, baseUrl: 'http://127.0.0.1:50123', ...changes })
}

export const refusal = (code: string) => expect.objectContaining({ name: 'ConfigError', code, message: code })

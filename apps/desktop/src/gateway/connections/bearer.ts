/** What an AI app or an agent elsewhere proves itself with: 32 random bytes. Only their digest is kept here. */
import { hash, randomBytes } from 'node:crypto'
import type { IncomingMessage } from 'node:http'

const BEARER = /^Bearer ([\w-]{43})$/

export function newBearer(): string {
  return randomBytes(32).toString('base64url')
}

export function digestOf(bearer: string): string {
  return hash('sha256', bearer)
}

/** Returns what a request proves itself with, or an empty text. */
export function bearerOf({ headers }: IncomingMessage): string {
  const [, bearer = ''] = BEARER.exec(headers.authorization ?? '') ?? []
  return bearer
}

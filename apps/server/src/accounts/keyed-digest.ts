import { createHmac } from 'node:crypto'

/** `what` names the kind of the values, so that values of different kinds never have the same digest. */
export type KeyedDigest = (what: string, ...values: string[]) => string

/** Digests that only this server can compute, so that a copy of the database doesn't tell what they stand for. */
export function createKeyedDigest(secret: string): KeyedDigest {
  return (...parts) => createHmac('sha256', secret).update(parts.join('\0')).digest('hex')
}

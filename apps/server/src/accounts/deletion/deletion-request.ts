/*
 * Guards the requests that delete accounts: one check looks at where a request comes from, the
 * other at the shape of its body. Each throws on refusal, so a caller that gets past both holds a
 * plain object without unexpected fields.
 */
import type { IncomingMessage } from 'node:http'
import { AuthError } from '../../http/auth-error.ts'
import { isPlainObject, type PlainObject, ValidationError } from '../../validate/checks.ts'

/** Refuses a request that another site's page makes. Programs that are no browser send neither header. */
export function assertAccountDeletionOrigin({ headers }: IncomingMessage, webOrigin: string) {
  const isForeign = headers.origin !== undefined && headers.origin !== webOrigin
  if (isForeign || headers['sec-fetch-site'] === 'cross-site') {
    throw new AuthError('request origin is not allowed', 403, 'forbidden')
  }
}

/**
 * Only surplus fields are refused. A missing one passes, as do values of the wrong type.
 */
export function readAccountDeletionBody(body: unknown, allowed: readonly string[]): PlainObject {
  if (!isPlainObject(body)) throw new ValidationError('invalid request body')
  if (Object.keys(body).some((name) => !allowed.includes(name))) {
    throw new ValidationError('account deletion request contains an unsupported field')
  }
  return body
}

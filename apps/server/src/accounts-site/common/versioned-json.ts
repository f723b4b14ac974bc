import type { IncomingMessage } from 'node:http'
import { readJson } from '../../http/bodies.ts'
import { isPlainObject, type PlainObject, ValidationError } from '../../validate/checks.ts'

export const MAX_BODY_BYTES = 16_384

/** Returns the body of a request, a JSON object of version 1. The route has to check its other members. */
export async function readVersionedJson(request: IncomingMessage): Promise<PlainObject> {
  const body = await readJson(request, MAX_BODY_BYTES)
  if (!isPlainObject(body) || body.version !== 1) throw new ValidationError('a JSON object of version 1 is needed')
  return body
}

/*
 * Answers a registration request with 201 and the client as it was stored, defaults included. The
 * request passes the rate limit, the content type, the size limit, the JSON parser and the
 * metadata rules in that order, and only then does a transaction open to store the client. Input
 * that is refused on the way therefore adds no client.
 */
import { immediate } from '../../database/transaction.ts'
import type { Answer } from '../../http/answers.ts'
import { isJsonRequest } from '../../http/bodies.ts'
import { isPlainObject, type PlainObject } from '../../validate/checks.ts'
import { siteJson } from '../common/site-answers.ts'
import type { OAuthRequest } from '../openid-and-resources/oauth-context.ts'
import { invalidMetadata, readClientMetadata } from './client-metadata.ts'
import { readLimitedText } from './limited-bodies.ts'
import type { ResourceContext } from './resource-context.ts'

const MAX_REGISTRATION_BYTES = 8192

/** Lets a client register itself (RFC 7591). It gets no secret, and can't change its registration later. */
export function createRegistration({ accounts, clients, hitFromNetwork, limits, resources, sweep }: ResourceContext) {
  return async function register(asked: OAuthRequest): Promise<Answer> {
    const { request } = asked
    // Comes before any check of the body, so malformed requests use up the allowance of an address
    // too.
    hitFromNetwork('oauth-register', asked, limits.registerPerIp)
    if (!isJsonRequest(request)) throw invalidMetadata('the body must be application/json')
    const body = parseObject(await readLimitedText(request, MAX_REGISTRATION_BYTES))
    const metadata = readClientMetadata(body, resources.scopes)
    // The body has been awaited before this point, as the callback runs synchronously. Sweeping
    // first lets expired clients make room for the new one.
    const id = immediate(accounts.db, () => {
      sweep()
      return clients.add(metadata)
    })

    const { redirectUris, scopes, grantTypes, name } = metadata
    const registered = {
      client_id: id,
      client_id_issued_at: Math.floor(accounts.now() / 1000),
      redirect_uris: redirectUris,
      token_endpoint_auth_method: 'none',
      grant_types: grantTypes,
      response_types: ['code'],
      scope: scopes.join(' '),
      ...(name !== null && { client_name: name }),
    }
    return siteJson(201, registered)
  }
}

function parseObject(text: string): PlainObject {
  let body: unknown
  try {
    body = JSON.parse(text)
  } catch {
    throw invalidMetadata('the body is not valid JSON')
  }
  // JSON.parse also accepts null, numbers and arrays, which have no fields to read.
  if (!isPlainObject(body)) throw invalidMetadata('the body must be a JSON object')
  return body
}

/** An owner's routes for the credentials of their agents, and the one by which an agent gives its own back. */
import { json } from '../../../http/answers.ts'
import { type ApiRoute, type CallerRequest, sessionOf } from '../../../http/api-request.ts'
import { readJson } from '../../../http/bodies.ts'
import { AGENT_ONLY, USER_ONLY, wrongCaller } from '../../../http/callers.ts'
import { recordsInPieces } from '../../../http/json-in-pieces.ts'
import { route } from '../../../http/routes.ts'
import { NotFoundError } from '../../../lib/refusals.ts'
import { isPlainObject, ValidationError } from '../../../validate/checks.ts'
import type { AgentCredentials } from './agent-credentials.ts'

interface CredentialServices {
  agentCredentials: AgentCredentials
}

type CredentialRequest = CallerRequest & CredentialServices

// biome-ignore format: a table reads by its columns
export const credentialRoutes: readonly ApiRoute<CredentialServices>[] = [
  route('GET',  '/api/agent/v1/credentials',                           USER_ONLY,   listCredentials),
  route('POST', '/api/agent/v1/credentials',                           USER_ONLY,   issueCredential),
  route('POST', '/api/agent/v1/credentials/:id([a-z2-7]{26})/revoke',  USER_ONLY,   revokeCredential),
  route('POST', '/api/agent/v1/self-revoke',                           AGENT_ONLY,  revokeOwnCredential),
]

/**
 * The records come from a lazy iterator, so the rows are read one by one as the answer is written.
 * A session that isn't fresh is enough here.
 */
function listCredentials({ agentCredentials, principal }: CredentialRequest) {
  return recordsInPieces({ version: 1 }, agentCredentials.records({ accountId: principal.userId }))
}

async function issueCredential(asked: CredentialRequest) {
  const body = await readJson(asked.request)
  const session = sessionOf(asked)
  // `isPlainObject` has to come first: reading `version` of a null body would throw a TypeError
  // instead of a refusal. `issue` checks the freshness later, so a wrong version is reported
  // first.
  if (!isPlainObject(body) || body.version !== 1) throw new ValidationError('version must be 1')
  return json(201, { version: 1, ...asked.agentCredentials.issue(session, body) })
}

/**
 * The route's pattern is looser than `isCredentialId`: 26 characters hold 130 bits, an id has 128,
 * and the last character may only be one of eight. An id that ends in "b" gets here and is then
 * refused as malformed.
 */
function revokeCredential(asked: CredentialRequest, credentialId: string) {
  const record = asked.agentCredentials.revoke(sessionOf(asked), credentialId)
  if (!record) throw new NotFoundError()
  return json(200, { version: 1, record })
}

function revokeOwnCredential({ agentCredentials, principal }: CredentialRequest) {
  // Narrows the principal to an agent, whose `credentialId` `revokeSelf` needs. The id comes from
  // the proven credential and not from the request, so an agent can't name another one.
  if (principal.kind !== 'agent') throw wrongCaller()
  agentCredentials.revokeSelf(principal)
  return json(200, { version: 1, revoked: true })
}

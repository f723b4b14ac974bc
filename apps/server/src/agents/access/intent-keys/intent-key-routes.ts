/** The routes of the keys with which agents sign, and of the switch for accepting only signed uses. */
import { json } from '../../../http/answers.ts'
import { type ApiRoute, type CallerRequest, readCallerJson, sessionOf } from '../../../http/api-request.ts'
import { readJson } from '../../../http/bodies.ts'
import { AGENT_ONLY, USER_ONLY, wrongCaller } from '../../../http/callers.ts'
import { failure } from '../../../http/failures.ts'
import { recordsInPieces } from '../../../http/json-in-pieces.ts'
import { route } from '../../../http/routes.ts'
import { type AgentIntentKeys, IntentKeyError } from './agent-intent-keys.ts'

interface IntentKeyServices {
  intentKeys: AgentIntentKeys
}

type IntentKeyRequest = CallerRequest & IntentKeyServices

// biome-ignore format: a table reads by its columns
export const intentKeyRoutes: readonly ApiRoute<IntentKeyServices>[] = [
  route('POST', '/api/agent/v2/keys',                          AGENT_ONLY,  registerKey),
  route('GET',  '/api/agent/v2/keys',                          USER_ONLY,   listKeys),
  route('PUT',  '/api/agent/v2/keys/:kid([A-Za-z0-9_-]{43})',  USER_ONLY,   decideKey),
  route('GET',  '/api/agent/v2/signed-only',                   USER_ONLY,   readSignedOnly),
  route('PUT',  '/api/agent/v2/signed-only',                   USER_ONLY,   changeSignedOnly),
]

/**
 * Turns the errors of AgentIntentKeys into answers with their own status: a key registered before
 * gives 409 and `key_reused`. Refused bodies throw ValidationError, which isn't handled here.
 */
export const intentKeyFailures = [
  failure(IntentKeyError, ({ status, code }) => json(status, { version: 2, error: code })),
]

async function registerKey(asked: IntentKeyRequest) {
  const { principal, intentKeys } = asked
  const body = await readCallerJson(asked)
  // The route admits agents only. This check also narrows the type, as `register` takes an
  // AgentPrincipal.
  if (principal.kind !== 'agent') throw wrongCaller()
  return json(201, intentKeys.register(principal, body))
}

/**
 * Passes on the generator instead of the finished list, so that the rows needn't all be fetched
 * before the answer begins.
 */
function listKeys({ principal, intentKeys }: IntentKeyRequest) {
  return recordsInPieces({ version: 2 }, intentKeys.records(principal.userId))
}

/**
 * The pattern of the route has already held `kid` to 43 base64url characters, the length of a
 * SHA-256 digest. The session goes along because approving depends on whether it is fresh.
 */
async function decideKey(asked: IntentKeyRequest, kid: string) {
  const body = await readJson(asked.request)
  return json(200, asked.intentKeys.decide(sessionOf(asked), kid, body))
}

function readSignedOnly({ principal, intentKeys }: IntentKeyRequest) {
  return json(200, { version: 2, signedOnly: intentKeys.signedOnly(principal.userId) })
}

/**
 * The whole session is passed on, not just the account, since allowing unsigned uses again needs a
 * fresh one.
 */
async function changeSignedOnly(asked: IntentKeyRequest) {
  const body = await readJson(asked.request)
  return json(200, asked.intentKeys.setSignedOnly(sessionOf(asked), body))
}

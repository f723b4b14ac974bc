/** The vault server's own routes for deletion across applications. They exist only where a host has switched it on. */
import type { IncomingMessage } from 'node:http'
import type { AccountService } from '../../accounts/account-service.ts'
import { assertAccountDeletionOrigin } from '../../accounts/deletion/deletion-request.ts'
import { DELETION_TARGETS } from '../../accounts/deletion/deletion-targets.ts'
import { json } from '../../http/answers.ts'
import { type ApiRequest, type ApiRoute, sessionOf } from '../../http/api-request.ts'
import { AuthError } from '../../http/auth-error.ts'
import { bearerOf } from '../../http/bearer.ts'
import { readJson } from '../../http/bodies.ts'
import type { AccountSession } from '../../http/callers.ts'
import { failure } from '../../http/failures.ts'
import { ANYBODY, type Handler, route } from '../../http/routes.ts'
import { sha256Hex } from '../../lib/tokens.ts'
import { AuthorityError, refusalAnswer } from '../common/authority-error.ts'
import type { DeletionConfig } from './assemble-deletion.ts'
import type { Committer } from './commits.ts'

interface DeletionServices {
  accounts: AccountService
  deletion: DeletionConfig
  webOrigin: string
}

type DeletionRequest = ApiRequest & DeletionServices

/** What the start and the finish of a proof get. */
interface Proof {
  session: AccountSession
  body: unknown
}

const STATUS_TOKEN_SCHEME = 'DeletionStatus '
/** Far longer than any token. */
const MAX_AUTHORIZATION_LENGTH = 200

/** Each handler checks the caller itself, since a session that has just ended may still repeat its commit. */
// biome-ignore format: a table reads by its columns
export const deletionRoutes: readonly ApiRoute<DeletionServices>[] = [
  route('POST', '/api/auth/deletion-intents/start',   ANYBODY, proving(({ accounts, address }, { session, body }) => accounts.deletionIntentStart(session, body, DELETION_TARGETS, address))),
  route('POST', '/api/auth/deletion-intents/finish',  ANYBODY, proving(({ accounts, deletion }, { session, body }) => accounts.deletionIntentFinish(session, body, deletion.sign))),
  route('POST', '/api/auth/deletions',                ANYBODY, commitDeletion),
  route('GET',  '/api/auth/deletions/:uuid',          ANYBODY, readDeletion),
]

/** A refusal of a deletion. Pages of the web vault may read it. */
export const deletionFailure = failure(AuthorityError, (error) => ({ ...refusalAnswer(error), cors: true }))

async function commitDeletion(asked: DeletionRequest) {
  const { request, webOrigin, deletion } = asked
  assertAccountDeletionOrigin(request, webOrigin)
  const body = await readJson(request)
  return json(202, deletion.coordinator.commit(committerOf(asked), body))
}

function readDeletion(asked: DeletionRequest, operationId = '') {
  const statusToken = statusTokenOf(asked.request)
  const reader = statusToken === undefined ? { accountId: sessionOf(asked).accountId } : { statusToken }
  return json(200, asked.deletion.coordinator.status(operationId, reader))
}

/** Returns the token that lets its holder read one deletion's status without a session. */
export function statusTokenOf({ headers }: IncomingMessage): string | undefined {
  const { authorization = '' } = headers
  return authorization.startsWith(STATUS_TOKEN_SCHEME) ? authorization.slice(STATUS_TOKEN_SCHEME.length) : undefined
}

function proving(operation: (asked: DeletionRequest, proof: Proof) => object): Handler<DeletionRequest> {
  return async (asked) => {
    const { request, webOrigin } = asked
    assertAccountDeletionOrigin(request, webOrigin)
    sessionOf(asked)
    const body = await readJson(request)
    // A body can take minutes to arrive, and the session may have ended meanwhile.
    return json(200, operation(asked, { session: sessionOf(asked), body }))
  }
}

/** A commit may end its own session. If the answer got lost, the client repeats the commit with the ended session. */
function committerOf(asked: ApiRequest): Committer {
  try {
    const { accountId, tokenHash } = sessionOf(asked)
    return { accountId, sessionTokenHash: tokenHash }
  } catch (error) {
    const { authorization = '' } = asked.request.headers
    const isToken = authorization.startsWith('Bearer ') && authorization.length <= MAX_AUTHORIZATION_LENGTH
    if (!(error instanceof AuthError) || !isToken) throw error
    return { accountId: null, sessionTokenHash: sha256Hex(bearerOf(asked.request)) }
  }
}

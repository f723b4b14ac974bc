/** Deletion across applications, on the vault server's own routes. They are there only where a host has assembled it. */
import type { IncomingMessage } from 'node:http'
import type { AccountService } from '../../accounts/account-service.ts'
import { assertAccountDeletionOrigin } from '../../accounts/deletion/deletion-request.ts'
import { AuthError } from '../../accounts/errors.ts'
import type { AccountSession } from '../../accounts/sessions/sessions.ts'
import { json } from '../../http/answers.ts'
import { authenticate, bearerOf } from '../../http/authenticate.ts'
import { readJson } from '../../http/bodies.ts'
import { wrongCaller } from '../../http/callers.ts'
import type { Handler, RequestContext } from '../../http/context.ts'
import { clientIp } from '../../http/proxy.ts'
import { sha256Hex } from '../../lib/tokens.ts'
import type { AuthConfig } from '../../settings/auth.ts'
import { NotFoundError } from '../../store/errors.ts'
import type { DeletionConfig } from './assemble-deletion.ts'
import type { Committer } from './commits.ts'
import { DELETION_TARGETS } from './targets.ts'

/**
 * What proofRoute gathers for one request before it calls an operation. The body is still unknown
 * here, since it has only been parsed as JSON, so the account service gets it unchecked.
 */
interface ProofRequest {
  accounts: AccountService
  deletion: DeletionConfig
  session: AccountSession
  body: unknown
  /** By which attempts are counted. */
  address: string
}

/**
 * The trailing space belongs to the prefix, so cutting off its length leaves the bare token:
 * 'DeletionStatus abc' gives 'abc'.
 */
const CAPABILITY_SCHEME = 'DeletionStatus '
/** Far longer than any token. */
const MAX_AUTHORIZATION_LENGTH = 200

/**
 * Tests the same condition as servicesOf, but answers with a plain boolean instead of throwing,
 * and doesn't hand the configuration out.
 */
export const hasDeletion = (auth: AuthConfig) => auth.mode === 'accounts' && Boolean(auth.deletion)

export const startDeletionProof = proofRoute(({ accounts, session, body, address }) =>
  accounts.deletionIntentStart(session, body, DELETION_TARGETS, address),
)
export const finishDeletionProof = proofRoute(({ accounts, deletion, session, body }) =>
  accounts.deletionIntentFinish(session, body, deletion.sign),
)

/**
 * The origin is checked before the body is read, and the committer is worked out only after it, so
 * that a session which ends while the body arrives is seen as ended.
 */
export const commitDeletion: Handler<RequestContext> = async (context) => {
  const { request, webOrigin } = context
  assertAccountDeletionOrigin(request, webOrigin)
  const body = await readJson(request)
  // servicesOf runs before committerOf here, so without deletion configured the answer is
  // NotFoundError, whatever the caller's session is like.
  return json(202, servicesOf(context).deletion.coordinator.commit(committerOf(context), body))
}

export const readDeletion: Handler<RequestContext> = (context, operationId = '') => {
  const statusToken = capabilityOf(context.request)
  // A status token takes precedence: when the header carries one, no session is looked up, so the
  // status can still be read once the sessions are gone.
  const reader = statusToken === undefined ? { accountId: sessionOf(context).accountId } : { statusToken }
  return json(200, servicesOf(context).deletion.coordinator.status(operationId, reader))
}

/** What reads one deletion's status without a session. */
export function capabilityOf({ headers }: IncomingMessage): string | undefined {
  const { authorization = '' } = headers
  return authorization.startsWith(CAPABILITY_SCHEME) ? authorization.slice(CAPABILITY_SCHEME.length) : undefined
}

function proofRoute(operation: (proof: ProofRequest) => object): Handler<RequestContext> {
  return async (context) => {
    const { request, auth, webOrigin } = context
    assertAccountDeletionOrigin(request, webOrigin)
    // The result is dropped on purpose. This call turns away a caller without a session before the
    // server spends anything on reading the body.
    sessionOf(context)
    const body = await readJson(request)
    // A body can take minutes to arrive. What counts is the session as it is after that.
    const session = sessionOf(context)
    return json(200, operation({ ...servicesOf(context), session, body, address: clientIp(request, auth) }))
  }
}

/**
 * Narrows the configuration for the handlers: after the check, the account service and the
 * deletion settings are both known to exist.
 */
function servicesOf({ auth }: RequestContext) {
  if (auth.mode !== 'accounts' || !auth.deletion) throw new NotFoundError()
  return { accounts: auth.accounts, deletion: auth.deletion }
}

function sessionOf({ request, auth }: RequestContext): AccountSession {
  const principal = authenticate(request, auth)
  // Authentication can succeed for a principal that has no session. Such a caller is refused,
  // because the handlers need an account session.
  if (!principal.session) throw wrongCaller()
  return principal.session
}

/** A commit may have ended the very session that made it, and is repeated when its answer has got lost. */
function committerOf(context: RequestContext): Committer {
  try {
    const { accountId, tokenHash } = sessionOf(context)
    return { accountId, sessionTokenHash: tokenHash }
  } catch (error) {
    const { authorization = '' } = context.request.headers
    // The length is checked before anything is hashed. The limit covers the whole header, so
    // 'Bearer ' takes 7 of the 200 characters and leaves 193 for the token.
    const isToken = authorization.startsWith('Bearer ') && authorization.length <= MAX_AUTHORIZATION_LENGTH
    // Only a failed authentication with a plausible bearer token goes on. Other errors are passed
    // on as they are.
    if (!(error instanceof AuthError) || !isToken) throw error
    // The null account says that no live session vouches for the caller. The coordinator then has
    // only the token's digest to go by.
    return { accountId: null, sessionTokenHash: sha256Hex(bearerOf(context.request)) }
  }
}

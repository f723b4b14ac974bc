/**
 * The proof that begins a deletion across applications.
 *
 * The person proves the password once more, and the second step where there is one. The proof works once, only for the
 * session that started it, and only for what was named at its start. Its finish returns a signed intent that is valid
 * for a minute.
 */

import { randomUUID } from 'node:crypto'
import { AuthError } from '../../http/auth-error.ts'
import { isExactObject } from '../../http/bodies.ts'
import type { AccountSession } from '../../http/callers.ts'
import type { AppId } from '../../memberships/app-memberships.ts'
import type { CiphertextStore } from '../../store/ciphertext-store.ts'
import { isPlainObject, isPositiveSafeInteger, ValidationError } from '../../validate/checks.ts'
import { type AccountContext, countSignInAttempt, keepingRefusals } from '../account-context.ts'
import { assertOpaqueMessage, credentialIdentifier } from '../sign-in/opaque-server.ts'
import type { TwoStep } from '../two-step/two-step.ts'
import { type Generations, INTENT_LIFETIME_SECONDS, type SignIntent } from './deletion-order.ts'
import type { DeletionAction } from './deletion-targets.ts'

/** The applications in which each action deletes. */
export type DeletionTargets = Readonly<Record<DeletionAction, readonly AppId[]>>

/** What a proof is good for. */
interface Binding {
  action: DeletionAction
  /**
   * The generations as the person confirmed them, with null where no membership was expected.
   */
  expected: Generations
}

const START_KEYS = ['version', 'action', 'confirmApps', 'expectedGenerations', 'startLoginRequest'] as const
/**
 * `secondFactorCode` is missing here because it is optional. `readFinish` takes it off before it
 * compares the fields.
 */
const FINISH_KEYS = ['version', 'loginId', 'finishLoginRequest'] as const

/**
 * The two steps share nothing in memory. `start` stores the login state, the session's hash and
 * the binding in a proof, and `finish` finds them again by the login id.
 */
export function createDeletionProof(context: AccountContext, store: CiphertextStore, twoStep: TwoStep) {
  const { db, now, limits, opaque, accounts, proofs, steps, sweep } = context

  function start(
    { accountId, tokenHash }: AccountSession,
    body: unknown,
    targets: DeletionTargets,
    clientAddress: string,
  ) {
    // What remains in `binding` is stored with the proof, for example
    // `{"action":"mirel-data-delete","expected":{"mirel":1,"tavra":null}}`. A field added to the
    // result of `readStart` would be stored too, unless it is taken out here.
    const { startLoginRequest, apps, ...binding } = readStart(body, targets)

    return keepingRefusals(db, () => {
      sweep()
      const account = accounts.byId(accountId)
      if (!account) throw new AuthError()
      if (steps.isBeingDeleted(db, accountId)) {
        throw new AuthError('this account is being deleted', 403, 'account_deleting')
      }
      // Counted before the generations are compared. A refusal keeps what was written before it,
      // so a request with wrong generations costs an attempt as well.
      countSignInAttempt(context, clientAddress, account.email)
      // Checks only the applications of this action. A generation expected for another one goes
      // into the binding without being compared.
      for (const app of apps) assertGeneration(accountId, app, binding.expected[app] ?? null)

      const identifier = credentialIdentifier(account.identifier, 'password')
      const { serverLoginState, loginResponse } = opaque.startLogin(
        identifier,
        account.password_record,
        startLoginRequest,
      )
      const loginId = proofs.start({
        kind: 'deletion-intent',
        account,
        serverState: serverLoginState,
        sessionTokenHash: tokenHash,
        binding: JSON.stringify(binding),
      })
      // Tells the client whether to ask for a code. `finish` looks again, so a second step turned
      // on in between is required.
      const secondFactorRequired = twoStep.isEnabled(accountId)
      return { version: 1, loginId, loginResponse, secondFactorRequired, expiresAt: isoTime(limits.loginStateTtlMs) }
    })
  }

  // Any membership that is not active counts as none. With generation 3 active, an expected 2 or
  // null is refused; without a membership only null passes. Suspension is tested first, so that a
  // running deletion gets its own answer.
  function assertGeneration(accountId: string, app: AppId, expected: number | null) {
    const membership = store.appMembership(accountId, app)
    if (membership?.state === 'suspended') {
      throw new AuthError('a deletion is already pending', 409, 'deletion_pending')
    }
    const current = membership?.state === 'active' ? membership.generation : null
    if (current !== expected) throw new AuthError('generation mismatch', 409, 'generation_mismatch')
  }

  function finish({ accountId, tokenHash }: AccountSession, body: unknown, sign: SignIntent) {
    const { loginId, finishLoginRequest, secondFactorCode } = readFinish(body)
    // An unknown proof, a used one and one of another session all get the same answer, so the
    // caller cannot tell them apart.
    const refusal = () => new AuthError('sign in again to delete', 401, 'reauth_required')

    return keepingRefusals(db, () => {
      const proof = proofs.find(loginId)
      const isOwn =
        proof?.kind === 'deletion-intent' && proof.account_id === accountId && proof.session_token_hash === tokenHash
      // Somebody else's proof stays usable for its own session.
      if (!isOwn) throw refusal()
      // Ended before the password and the code are checked. The refusals below keep this, so each
      // proof allows one attempt. An error of another kind, such as a failure to sign, undoes it
      // and the proof can be used again.
      proofs.end(loginId)
      if (!proofs.accountOf(proof)) throw refusal()
      if (!opaque.isProven(proof.server_state, finishLoginRequest)) {
        throw new AuthError('password proof failed', 401, 'invalid_proof')
      }
      // Comes after the password, so a caller learns nothing about the code without having proved
      // the password.
      if (twoStep.isEnabled(accountId) && !twoStep.isAuthenticatorCode(accountId, secondFactorCode)) {
        throw new AuthError('second factor failed', 401, 'invalid_second_factor')
      }

      // `start` writes a binding for every proof of this kind, hence the assertion. The content
      // was checked before it was stored and is not checked again.
      const { action, expected }: Binding = JSON.parse(proof.binding_json!)
      const operationId = randomUUID()
      // Must stay inside the transaction, or a failure to sign would leave the person with a used
      // proof and no intent.
      const intent = sign({ aud: 'accounts', sub: accountId, action, generations: expected, operationId })
      return { version: 1, operationId, intent, expiresAt: isoTime(INTENT_LIFETIME_SECONDS * 1000) }
    })
  }

  function isoTime(aheadMs: number): string {
    return new Date(now() + aheadMs).toISOString()
  }

  return { start, finish }
}

function readStart(body: unknown, targets: DeletionTargets) {
  if (!isExactObject(body, START_KEYS) || body.version !== 1) throw invalidRequest()
  const { action, confirmApps, expectedGenerations: expected, startLoginRequest } = body
  // Undefined for an unknown action, which the check below refuses together with a wrong
  // confirmation.
  const apps = isActionOf(targets, action) ? targets[action] : undefined
  // Comparing as JSON makes the order count: `["tavra","mirel"]` does not confirm
  // `["mirel","tavra"]`. A missing or repeated application fails as well.
  const isConfirmed = Array.isArray(confirmApps) && JSON.stringify(confirmApps) === JSON.stringify(apps)
  if (!apps || !isConfirmed) throw new ValidationError('confirm exactly the apps this action deletes')
  if (!areGenerations(expected)) throw new ValidationError('invalid expected generations')
  assertOpaqueMessage(startLoginRequest, 'startLoginRequest')
  return { action, expected, apps, startLoginRequest }
}

function readFinish(request: unknown) {
  if (!isPlainObject(request)) throw invalidRequest()
  const { secondFactorCode, ...body } = request
  const isFinish = isExactObject(body, FINISH_KEYS) && body.version === 1
  // The length is limited before the id is used in a search.
  if (!isFinish || typeof body.loginId !== 'string' || body.loginId.length > 128) throw invalidRequest()
  const { loginId, finishLoginRequest } = body
  assertOpaqueMessage(finishLoginRequest, 'finishLoginRequest')
  return { loginId, finishLoginRequest, secondFactorCode }
}

function isActionOf(targets: DeletionTargets, action: unknown): action is DeletionAction {
  // Asks for an own property, since `constructor` and other inherited names would otherwise pass
  // as actions.
  return typeof action === 'string' && Object.hasOwn(targets, action)
}

/**
 * Both applications must be named, even the one that the action leaves alone. `{ mirel: 1, tavra:
 * null }` passes, while a generation of 0 or a third application does not.
 */
function areGenerations(value: unknown): value is Generations {
  const areComplete = isExactObject(value, ['mirel', 'tavra'])
  return areComplete && Object.values(value).every((each) => each === null || isPositiveSafeInteger(each))
}

/**
 * Returns the error instead of throwing it, so that the `throw` stands at the caller and
 * TypeScript narrows the types after it.
 */
function invalidRequest(): ValidationError {
  return new ValidationError('invalid deletion request')
}

/**
 * Deletion of a whole account, after one more proof of its password.
 *
 * The proof works once, and only for the session that started it.
 */

import type { Done } from '@orvane-tavra/web-core/records'
import { AuthError } from '../../http/auth-error.ts'
import type { AccountSession } from '../../http/callers.ts'
import { type PlainObject, ValidationError } from '../../validate/checks.ts'
import { type AccountContext, countSignInAttempt, keepingRefusals } from '../account-context.ts'
import { runSteps } from '../account-steps.ts'
import { assertOpaqueMessage, credentialIdentifier } from '../sign-in/opaque-server.ts'

export function createAccountDeletion(context: AccountContext) {
  const { db, now, opaque, accounts, proofs, steps, sweep } = context

  function start({ accountId, tokenHash }: AccountSession, body: PlainObject, clientAddress: string) {
    const { startLoginRequest } = body
    assertOpaqueMessage(startLoginRequest, 'startLoginRequest')

    return keepingRefusals(db, () => {
      sweep()
      const account = accounts.byId(accountId)
      if (!account) throw new AuthError()
      countSignInAttempt(context, clientAddress, account.email)

      const identifier = credentialIdentifier(account.identifier, 'password')
      const { serverLoginState, loginResponse } = opaque.startLogin(
        identifier,
        account.password_record,
        startLoginRequest,
      )
      const loginId = proofs.start({
        kind: 'account-delete',
        account,
        serverState: serverLoginState,
        sessionTokenHash: tokenHash,
      })
      return { loginId, loginResponse }
    })
  }

  function finish({ accountId, tokenHash }: AccountSession, body: PlainObject): Done {
    const { loginId, finishLoginRequest } = body
    if (typeof loginId !== 'string' || loginId.length > 128) throw new ValidationError('loginId is required')
    assertOpaqueMessage(finishLoginRequest, 'finishLoginRequest')

    return keepingRefusals(db, () => {
      const proof = proofs.find(loginId)
      const isOwn =
        proof?.kind === 'account-delete' && proof.account_id === accountId && proof.session_token_hash === tokenHash
      // Somebody else's proof stays usable for its own session.
      if (!isOwn) throw new AuthError()
      // These steps can refuse. They run before anything is written, since a refusal keeps what was written before it.
      runSteps(steps.beforeDeletion, db, accountId, now())
      proofs.end(loginId)
      if (!proofs.accountOf(proof) || !opaque.isProven(proof.server_state, finishLoginRequest)) throw new AuthError()

      runSteps(steps.deletion, db, accountId, now())
      return { ok: true }
    })
  }

  return { start, finish }
}

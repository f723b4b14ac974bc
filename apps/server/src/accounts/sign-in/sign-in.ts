/**
 * Sign-in with the vault password or, when it is lost, with the Recovery Key.
 *
 * An address without an account, and an account without a Recovery Key, are answered like any other and take the same
 * time: the difference shows only as a failed finish.
 */

import type { IssuedSession } from '@orvane-tavra/web-core/records'
import { AuthError } from '../../http/auth-error.ts'
import { type PlainObject, ValidationError } from '../../validate/checks.ts'
import { type AccountContext, countSignInAttempt, endSignInCount, keepingRefusals } from '../account-context.ts'
import { normaliseEmail } from './email-address.ts'
import { addressIdentifier, assertOpaqueMessage, credentialIdentifier } from './opaque-server.ts'
import type { SignInKind } from './proofs.ts'

interface SecondStep {
  twoFactorRequired: true
  challengeToken: string
}

export function createSignIn(context: AccountContext, hasTwoStep: (accountId: string) => boolean) {
  const { db, opaque, accounts, proofs, sessions, serverSetup, sweep } = context

  function start(body: PlainObject, clientAddress: string) {
    const email = normaliseEmail(body.email)
    const { startLoginRequest, kind = 'password' } = body
    assertOpaqueMessage(startLoginRequest, 'startLoginRequest')
    if (!isSignInKind(kind)) throw new ValidationError('invalid sign-in kind')

    return keepingRefusals(db, () => {
      sweep()
      countSignInAttempt(context, clientAddress, email)

      const account = accounts.byEmail(email)
      const record = (kind === 'recovery' ? account?.recovery_record : account?.password_record) ?? null
      const identifier = credentialIdentifier(account?.identifier ?? addressIdentifier(email), kind)
      const { serverLoginState, loginResponse } = opaque.startLogin(identifier, record, startLoginRequest)
      const loginId = proofs.start({ kind, account: record ? account : undefined, serverState: serverLoginState })
      return { loginId, loginResponse }
    })
  }

  function finish(body: PlainObject, clientAddress: string, deviceLabel?: string): IssuedSession | SecondStep {
    const { loginId, finishLoginRequest } = body
    if (typeof loginId !== 'string') throw new ValidationError('loginId is required')
    assertOpaqueMessage(finishLoginRequest, 'finishLoginRequest')

    return keepingRefusals(db, () => {
      const proof = proofs.find(loginId)
      // Each start allows one try, whether it succeeds or not.
      proofs.end(loginId)
      if (!proof || !isSignInKind(proof.kind)) throw new AuthError()
      const isProven = opaque.isProven(proof.server_state, finishLoginRequest)
      const account = proofs.accountOf(proof)
      if (!isProven || !account) throw new AuthError()
      serverSetup.noteProof(account.id)

      if (hasTwoStep(account.id)) {
        // The second step issues the session, and notes in it how the person signed in.
        const challengeToken = proofs.start({ kind: 'two-factor', account, serverState: proof.kind })
        return { twoFactorRequired: true, challengeToken }
      }
      endSignInCount(context, clientAddress, account)
      return sessions.issue(account.id, proof.kind, deviceLabel)
    })
  }

  return { start, finish }
}

function isSignInKind(kind: unknown): kind is SignInKind {
  return kind === 'password' || kind === 'recovery'
}

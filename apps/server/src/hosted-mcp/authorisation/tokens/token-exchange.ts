/**
 * Tokens for a code, and new tokens for a refresh token.
 *
 * These clients have no secret. A code is bound to one that the client made up for it, and tokens can be bound to a key.
 * The proof of that key is checked before anything is spent, so a client whose proof is refused can try again.
 */
import type { Database } from '../../../database/open-database.ts'
import { immediate } from '../../../database/transaction.ts'
import type { Dpop } from '../../../oauth/dpop/dpop.ts'
import { OAuthError } from '../../../oauth/oauth-error.ts'
import { isVerifierOf } from '../../../oauth/pkce.ts'
import type { ConsentCodes } from '../consent/consent-codes.ts'
import { assertResource } from '../resource-indicator.ts'
import type { ConnectionTokens } from './connection-tokens.ts'
import type { Connections } from './connections.ts'

interface TokenExchangeParts {
  db: Database
  /** The address of the token endpoint itself, which proofs have to name. */
  tokenUrl: string
  resourceUrl: string
  codes: ConsentCodes
  tokens: ConnectionTokens
  connections: Connections
  dpop: Dpop
}

/** The fields of the form that the client sent. */
export type TokenForm = Readonly<Record<string, string | undefined>>

type TokenAnswer = ReturnType<ConnectionTokens['issue']>

export function createTokenExchange({
  db,
  tokenUrl,
  resourceUrl,
  codes,
  tokens,
  connections,
  dpop,
}: TokenExchangeParts) {
  function exchangeCode(form: TokenForm, proof: unknown): TokenAnswer {
    const { code = '', client_id: clientId, redirect_uri: redirectUri, code_verifier: verifier } = form
    const consent = codes.find(code)
    const isBound = consent?.client_id === clientId && consent?.redirect_uri === redirectUri
    if (!consent || !isBound || !connections.find(consent.account_id, consent.credential_id)) {
      throw invalidGrant('The authorisation code is invalid or expired')
    }
    if (!isVerifierOf(verifier, consent.code_challenge)) {
      throw invalidGrant('PKCE verification failed')
    }
    assertResource(form.resource, resourceUrl)
    if ((consent.resource ?? resourceUrl) !== resourceUrl) {
      throw invalidTarget('The requested resource does not match the authorisation request')
    }
    const cnf_jkt = provenKey(proof, consent.credential_id)

    return immediate(db, () => {
      // A code must not begin a connection anew that a stolen token has ended.
      const hasEnded = tokens.hasEnded(consent.account_id, consent.credential_id)
      if (hasEnded || !codes.redeem(code)) throw invalidGrant('The authorisation code is invalid or already used')
      return tokens.issue({ ...consent, audience: resourceUrl, cnf_jkt })
    })
  }

  function refresh(form: TokenForm, proof: unknown): TokenAnswer {
    const { refresh_token: token = '', client_id: clientId } = form
    const spent = tokens.findRefresh(token)
    if (!spent || spent.client_id !== clientId || !connections.find(spent.account_id, spent.credential_id)) {
      throw invalidGrant('The refresh token is invalid or expired')
    }
    assertResource(form.resource, resourceUrl)
    if (spent.audience !== resourceUrl) {
      throw invalidTarget('The requested resource does not match the original grant')
    }
    if (spent.cnf_jkt && !proof) {
      throw new OAuthError('invalid_dpop_proof', 'A DPoP proof is required for this refresh token')
    }
    const cnf_jkt = provenKey(proof, spent.credential_id, spent.cnf_jkt)

    const answer = immediate(db, () => {
      if (tokens.spendRefresh(token, cnf_jkt)) return tokens.issue({ ...spent, audience: resourceUrl, cnf_jkt })
      tokens.endConnection(spent.account_id, spent.credential_id)
      codes.endConnection(spent.account_id, spent.credential_id)
      return null
    })
    // Thrown only now: inside the transaction it would undo the end of the connection.
    if (!answer) throw invalidGrant('The refresh token was already used')
    return answer
  }

  /** Returns the thumbprint of the key that the client proves, or null when it proves none. */
  function provenKey(proof: unknown, caller: string, expectedJkt: string | null = null): string | null {
    return proof ? dpop.verify(proof, { caller, method: 'POST', url: tokenUrl, expectedJkt }) : null
  }

  /** `proof` is one of the client's key, if it sent any. */
  return function exchange(form: TokenForm, proof: unknown): TokenAnswer {
    if (form.grant_type === 'authorization_code') return exchangeCode(form, proof)
    if (form.grant_type === 'refresh_token') return refresh(form, proof)
    throw new OAuthError('unsupported_grant_type', 'Unsupported grant type')
  }
}

function invalidGrant(description: string): OAuthError {
  return new OAuthError('invalid_grant', description)
}

function invalidTarget(description: string): OAuthError {
  return new OAuthError('invalid_target', description)
}

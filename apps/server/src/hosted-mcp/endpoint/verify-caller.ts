/** Whose request it is. Each one asks the database again, so a connection that the owner has ended stays out at once. */
import type { IncomingMessage } from 'node:http'
import type { AgentPrincipal } from '../../http/callers.ts'
import type { Dpop } from '../../oauth/dpop/dpop.ts'
import { DpopError } from '../../oauth/dpop/dpop-error.ts'
import type { ConnectedClient } from '../authorisation/authorisation-server.ts'
import type { Challenges, Scheme } from './challenges.ts'

export interface HostedCaller {
  token: string
  /** The OAuth client, which other people may use too. */
  clientId: string
  scopes: string[]
  /** The key to which the token is bound. Absent for a token that works for whoever holds it. */
  cnf?: { jkt: string }
  principal: AgentPrincipal
}

interface VerifierParts {
  /** Returns who connects with an access token, or null when it doesn't work. */
  lookUpAccess: (token: string) => ConnectedClient | null
  dpop: Dpop
  challenges: Challenges
  resourceUrl: string
}

const AUTHORIZATION = /^(bearer|dpop) (\S{20,200})$/i

export function createCallerVerifier({ lookUpAccess, dpop, challenges, resourceUrl }: VerifierParts) {
  const { noToken, refused } = challenges

  /**
   * Returns who is calling by the token that came with the request, or refuses with what the client has to prove. A token
   * that is bound to a key still needs `assertProof`.
   */
  function identify({ headers: { authorization } }: IncomingMessage): HostedCaller {
    if (!authorization) throw noToken()
    const written = AUTHORIZATION.exec(authorization)
    if (!written) throw refused('Bearer', 'invalid_token', 'Malformed Authorization header')
    const [, word = '', token = ''] = written
    const scheme = word.toLowerCase() === 'dpop' ? 'DPoP' : 'Bearer'

    const { clientId, agent, audience, jkt } = connected(token, scheme)
    if (audience !== resourceUrl) {
      throw refused(scheme, 'invalid_token', 'The access token was not issued for this resource')
    }
    const { accountId, ...identity } = agent
    const principal: AgentPrincipal = { kind: 'agent', userId: accountId, ...identity, hosted: true, session: null }
    const caller = { token, clientId, scopes: ['mcp'], principal }
    if (jkt === null) {
      if (scheme === 'Bearer') return caller
      throw refused('Bearer', 'invalid_token', 'This access token is not DPoP-bound; use the Bearer scheme')
    }
    if (scheme === 'Bearer') {
      throw refused('DPoP', 'invalid_token', 'This access token is DPoP-bound; use the DPoP scheme with a proof')
    }
    return { ...caller, cnf: { jkt } }
  }

  function connected(token: string, scheme: Scheme): ConnectedClient {
    const client = lookUpAccess(token)
    if (!client) throw refused(scheme, 'invalid_token', 'The access token is invalid or expired')
    return client
  }

  /** Checks the proof of the key, if the caller's token is bound to one. */
  function assertProof({ method = '', headers }: IncomingMessage, { token, principal, cnf }: HostedCaller) {
    if (!cnf) return
    if (!headers.dpop) {
      throw refused('DPoP', 'invalid_dpop_proof', 'A DPoP proof is required for this access token')
    }
    try {
      const caller = principal.credentialId
      dpop.verify(headers.dpop, { caller, method, url: resourceUrl, accessToken: token, expectedJkt: cnf.jkt })
    } catch (error) {
      if (!(error instanceof DpopError)) throw error
      throw refused('DPoP', error.code, error.message, error.nonce)
    }
  }

  /** Refuses when the connection has ended since the caller was identified. A proof can't be checked twice. */
  function assertConnected({ token, cnf }: HostedCaller) {
    connected(token, cnf ? 'DPoP' : 'Bearer')
  }

  return { identify, assertProof, assertConnected }
}

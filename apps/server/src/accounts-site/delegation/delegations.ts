/**
 * Delegation: an application acts for a person who has signed in, without ever holding the person's session.
 *
 * Under the person's session, called the parent, the server issues a code. The application exchanges it for a handle, a
 * secret of its own that never outlives the parent. For a command-line program the server opens a separate session as
 * the parent, which people see and can end in their list of sessions.
 */

import type { AccountService } from '../../accounts/account-service.ts'
import { query } from '../../database/query.ts'
import { immediate, immediateKeeping, savepoint } from '../../database/transaction.ts'
import { randomToken, sha256Hex } from '../../lib/tokens.ts'
import { challengeOf } from '../../oauth/pkce.ts'
import type { CiphertextStore } from '../../store/ciphertext-store.ts'
import type { Client } from '../clients/entries.ts'
import { AuthorityError } from '../common/authority-error.ts'
import { type CodeGrant, createAuthorisationCodes } from './authorisation-codes.ts'
import { createHandleIntrospection } from './handle-introspection.ts'
import { createParentSessions, type Parent } from './parent-sessions.ts'

export interface DelegationOptions {
  accounts: AccountService
  store: CiphertextStore
  /** The applications that may act for people. */
  clients: ReadonlyMap<string, Client>
  /** The origin of the accounts site, by which applications know who issued a handle. */
  issuer: string
}

export interface Delegation {
  version: 1
  iss: string
  aud: string
  handle: string
  accountId: string
  /** The same for all handles of one session. */
  parentSessionId: string
  generation?: number
  scope?: string[]
  nonce: string
  issuedAt: string
  expiresAt: string
}

interface AuthorisationRequest {
  parentTokenHash: string
  clientId: string
  redirectUri: string
  nonce: string
  challenge: string
  scopes: string[]
}

interface CodeExchange {
  code: string
  clientId: string
  redirectUri: string
  verifier: string
  nonce: string
  /** The name of a command-line program's device, null without a name. Other clients leave this field out. */
  deviceName?: unknown
}

/** For each client and for each caller's address, counted separately on each public route. */
const PUBLIC_LIMIT = { max: 30, windowMs: 60_000 }
const PRINTABLE_NAME = /^[ -~]{1,64}$/

export type Delegations = ReturnType<typeof createDelegations>

/** What the accounts site needs for the routes by which applications sign people in. */
export interface DelegationServices {
  clients: ReadonlyMap<string, Client>
  delegations: Delegations
}

export function createDelegations({ accounts, store, clients, issuer }: DelegationOptions) {
  const { db, now } = accounts
  const parents = createParentSessions(accounts, store, now)
  const codes = createAuthorisationCodes(db, now)
  const introspect = createHandleIntrospection({ accounts, store, clients, publicIdOf: parents.publicId, issuer, now })

  const saveHandle = query(
    db,
    `INSERT INTO v1_delegations
       (handle_hash, client_id, account_id, parent_token_hash, generation, issued_at, expires_at, scope)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  )
  const findUnrevoked = query<{ account_id: string; parent_token_hash: string }>(
    db,
    'SELECT account_id, parent_token_hash FROM v1_delegations WHERE handle_hash = ? AND client_id = ? AND revoked_at IS NULL',
  )
  const revokeHandle = query(
    db,
    'UPDATE v1_delegations SET revoked_at = ? WHERE handle_hash = ? AND client_id = ? AND revoked_at IS NULL',
  )

  /** Returns a code for the application. Throws when the person's session doesn't let it in. */
  function authorise({ parentTokenHash, scopes, ...binding }: AuthorisationRequest): string {
    const { accountId, generation } = parents.live(parentTokenHash, clientOf(binding.clientId))
    return codes.issue(binding, { parentTokenHash, accountId, generation, scopes })
  }

  /** Exchanges a code for a handle. If this fails after the code was accepted, the code stays spent. */
  function exchange({ code, clientId, redirectUri, verifier, nonce, deviceName }: CodeExchange): Delegation {
    const client = clientOf(clientId)
    if (client.kind === 'native' && deviceName === undefined) throw new AuthorityError('invalid_grant')
    const everyFailure = () => true
    return immediateKeeping(db, everyFailure, () => {
      const grant = codes.take(code, { clientId, redirectUri, nonce, challenge: challengeOf(verifier) })
      return savepoint(db, () => {
        // Checked for a command-line program too: its code must not let it in after the person has signed out.
        const authorising = stillLive(grant.parentTokenHash, client)
        if (authorising.generation !== grant.generation) throw new AuthorityError('membership_required')
        const parent = client.kind === 'native' ? deviceSession(grant.accountId, deviceName) : authorising
        return issue(client, parent, grant, nonce)
      })
    })
  }

  /** If the session has ended since the code was issued, the refusal is the same as for any invalid code. */
  function stillLive(tokenHash: string, client: Client) {
    try {
      return parents.live(tokenHash, client)
    } catch (error) {
      const hasEnded = error instanceof AuthorityError && error.code === 'unauthorised'
      throw hasEnded ? new AuthorityError('invalid_grant') : error
    }
  }

  function deviceSession(accountId: string, deviceName: unknown) {
    const isName = typeof deviceName === 'string' && PRINTABLE_NAME.test(deviceName)
    const label = isName ? `orvane-cli on ${deviceName}` : 'orvane-cli'
    return accounts.createDeviceSession(accountId, { method: 'cli', label })
  }

  function issue(client: Client, parent: Parent, { accountId, generation, scopes }: CodeGrant, nonce: string) {
    const handle = randomToken()
    const issuedAt = now()
    const expiresAt = Math.min(parent.expiresAt, issuedAt + client.maxHandleSeconds * 1000)
    const scope = JSON.stringify(scopes)
    saveHandle.run(sha256Hex(handle), client.id, accountId, parent.tokenHash, generation, issuedAt, expiresAt, scope)
    const delegation: Delegation = {
      version: 1,
      iss: issuer,
      aud: client.id,
      handle,
      accountId,
      parentSessionId: parents.ensurePublicId(parent.tokenHash, accountId),
      ...(client.membership !== 'none' && { generation }),
      ...(client.scopes.length > 0 && { scope: scopes }),
      nonce,
      issuedAt: new Date(issuedAt).toISOString(),
      expiresAt: new Date(expiresAt).toISOString(),
    }
    return delegation
  }

  /** Ends one handle of a client. For any other handle nothing happens, and the client can't tell the difference. */
  function revoke(handle: string, clientId: string) {
    revokeHandle.run(now(), sha256Hex(handle), clientId)
  }

  /** Ends a handle of a client without a backend. For a command-line program, its whole session ends. */
  function publicRevoke(handle: string, clientId: string) {
    if (clientOf(clientId).kind !== 'native') return revoke(handle, clientId)
    const row = findUnrevoked.get(sha256Hex(handle), clientId)
    if (!row) return
    const { account_id: accountId, parent_token_hash: tokenHash } = row
    // A client that was once registered as another kind may have handles under people's own sessions, which stay.
    if (accounts.findSession(tokenHash)?.method === 'cli') accounts.logout({ accountId, tokenHash })
  }

  /** Counts a request to a route that anybody may call. Throws when there were too many. */
  function hitPublicLimit(route: 'token' | 'revoke', clientId: string, address: string) {
    // One transaction, so that a refused request counts in neither bucket.
    immediate(db, () => {
      accounts.hit(`public:${route}:client:${clientId}`, PUBLIC_LIMIT)
      accounts.hit(`public:${route}:ip:${address}`, PUBLIC_LIMIT)
    })
  }

  function clientOf(clientId: string): Client {
    const client = clients.get(clientId)
    if (!client) throw new AuthorityError('invalid_client')
    return client
  }

  return { authorise, exchange, introspect, revoke, publicRevoke, hitPublicLimit }
}

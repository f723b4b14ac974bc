import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { randomToken, sha256Hex } from '../../lib/tokens.ts'
import type { AccountRecords, AccountRow } from '../account-records.ts'
import type { AccountLimits } from '../limits.ts'

export type SignInKind = 'password' | 'recovery'
type ProofKind = SignInKind | 'two-factor' | 'account-delete' | 'deletion-intent'

interface ProofRow {
  account_id: string | null
  kind: ProofKind
  server_state: string
  credential_revision: number | null
  session_token_hash: string | null
  expires_at: number
  binding_json: string | null
}

interface ProofStart {
  kind: ProofKind
  /** Absent when the proof can't succeed but has to look like any other. */
  account?: AccountRow
  /** What the server has to remember until the finish: the state of OPAQUE, or for a second step, the `SignInKind`. */
  serverState: string
  /** The digest of the one session that may finish the proof. */
  sessionTokenHash?: string
  /** JSON that says what the proof is good for, where its kind leaves that open. */
  binding?: string
}

/** Turns the proofs of an account that is deleted into proofs that can't succeed. */
export function voidProofs(db: Database, accountId: string) {
  query(db, 'UPDATE account_login_states SET account_id = NULL, session_token_hash = NULL WHERE account_id = ?').run(
    accountId,
  )
}

export type Proofs = ReturnType<typeof createProofs>

/**
 * Proofs under way: of a password, of a Recovery Key, of a second step.
 *
 * The client finishes a proof under an id of which only the digest is stored. Each proof is bound to the credentials
 * that the account had at its start. When these change or the account is deleted, the proof stays until it is finished or
 * expires: without it the finish would be refused much sooner, which would tell whoever has started it.
 */
export function createProofs(db: Database, now: () => number, limits: AccountLimits, accounts: AccountRecords) {
  const findProof = query<ProofRow>(db, 'SELECT * FROM account_login_states WHERE id_hash = ?')
  const save = query(
    db,
    `INSERT INTO account_login_states
       (id_hash, account_id, kind, server_state, credential_revision, session_token_hash, expires_at, binding_json)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  )
  const remove = query(db, 'DELETE FROM account_login_states WHERE id_hash = ?')

  /** Returns the id under which the client finishes the proof. */
  function start({ kind, account, serverState, sessionTokenHash, binding }: ProofStart): string {
    const id = randomToken()
    save.run(
      sha256Hex(id),
      account?.id ?? null,
      kind,
      serverState,
      account?.credential_revision ?? null,
      sessionTokenHash ?? null,
      now() + limits.loginStateTtlMs,
      binding ?? null,
    )
    return id
  }

  const find = (id: string) => findProof.get(sha256Hex(id))
  const end = (id: string) => remove.run(sha256Hex(id))

  /** Returns the account of a proof, unless the proof has expired or the credentials have changed since its start. */
  function accountOf(proof: ProofRow): AccountRow | undefined {
    // Also looked up for a proof without an account, so that it takes the same time.
    const account = accounts.byId(proof.account_id ?? '')
    const isCurrent = proof.expires_at > now() && proof.credential_revision === account?.credential_revision
    return isCurrent ? account : undefined
  }

  return { start, find, end, accountOf }
}

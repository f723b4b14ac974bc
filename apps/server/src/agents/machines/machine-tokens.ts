/**
 * The tokens by which the server knows machines.
 *
 * A token works until it or its machine is revoked, or until it expires. Stopping all agents raises the account's stop
 * epoch, and a machine that was enrolled under a lower one stays dead.
 */
import { randomBytes } from 'node:crypto'
import { stopEpochSql } from '../../accounts/state/stop-epoch.ts'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { AuthError } from '../../http/auth-error.ts'
import type { MachinePrincipal } from '../../http/callers.ts'
import { base32 } from '../../lib/base32.ts'
import { randomToken, sameDigest, sha256Hex } from '../../lib/tokens.ts'
import { digestOf } from '../access/credentials/bearer-match.ts'
import { parseMachineToken, writeMachineToken } from './machine-token.ts'

/** A token with its machine and the account's present stop epoch. Times are in milliseconds. */
interface TokenRow {
  token_id: string
  machine_uid: string
  account_id: string
  secret_hash: Uint8Array
  expires_at: number
  revoked_at: number | null
  last_used_at: number | null
  environment: string
  label: string
  machine_revoked_at: number | null
  stop_epoch_at_issue: number
  agent_stop_epoch: number
}

const DAY_MS = 24 * 60 * 60_000
const MINUTE_MS = 60_000

const FIND = `
  SELECT token.*, environment, label, machine.revoked_at AS machine_revoked_at, stop_epoch_at_issue,
    ${stopEpochSql('token.account_id')} AS agent_stop_epoch
  FROM v1_machine_tokens AS token
  JOIN v1_machines AS machine ON machine.machine_uid = token.machine_uid
  WHERE token_id = ?`

const INSERT = `
  INSERT INTO v1_machine_tokens (token_id, machine_uid, account_id, secret_hash, created_at, expires_at)
  VALUES (?, ?, ?, ?, ?, ?)`

export type MachineTokens = ReturnType<typeof createMachineTokens>

export function createMachineTokens(db: Database) {
  const find = query<TokenRow>(db, FIND)
  const insert = query(db, INSERT)
  const setLastUse = query(
    db,
    "UPDATE v1_machine_tokens SET last_used_at = ?, last_used_channel = 'machine' WHERE token_id = ?",
  )

  /** Returns the token of a machine. Its secret leaves the server this once. */
  function issue(accountId: string, machineUid: string, environment: string, days: number, now: number): string {
    const id = base32(randomBytes(16))
    const secret = randomToken()
    const digest = Buffer.from(sha256Hex(secret), 'hex')
    insert.run(id, machineUid, accountId, digest, now, now + days * DAY_MS)
    return writeMachineToken(environment, id, secret)
  }

  /** Returns the machine behind a token that works, or refuses. */
  function authenticate(bearer: unknown, now: number): MachinePrincipal {
    const given = parseMachineToken(bearer)
    if (!given) throw new AuthError()
    const row = find.get(given.id)
    // A digest is compared in any case, so that an unknown id takes as long as a wrong secret.
    const isProven = sameDigest(sha256Hex(given.secret), digestOf(row))
    if (!isProven || row?.environment !== given.environment || !isLive(row, now)) throw new AuthError()
    const { account_id: userId, machine_uid: machineUid, environment, token_id: tokenId } = row
    return { kind: 'machine', userId, machineUid, environment, tokenId, session: null }
  }

  /** Reads the token again: it may have been revoked since the machine was authenticated. */
  function stillLive({ tokenId }: MachinePrincipal, now: number): TokenRow {
    const row = find.get(tokenId)
    if (!row || !isLive(row, now)) throw new AuthError()
    return row
  }

  /** Kept to the minute, so that a busy machine doesn't cause a write with every use. */
  function noteUse({ token_id, last_used_at }: TokenRow, now: number) {
    const minute = now - (now % MINUTE_MS)
    if (last_used_at === null || last_used_at < minute) setLastUse.run(minute, token_id)
  }

  return { issue, authenticate, stillLive, noteUse }
}

function isLive(row: TokenRow, now: number): boolean {
  const isRevoked = row.revoked_at !== null || row.machine_revoked_at !== null
  return !isRevoked && row.expires_at > now && row.stop_epoch_at_issue === row.agent_stop_epoch
}

/** The machines' step in "Stop all agents". Their owner enrols them again. */
export function revokeMachineTokens(db: Database, accountId: string, now: number) {
  query(db, 'UPDATE v1_machine_tokens SET revoked_at = ? WHERE account_id = ? AND revoked_at IS NULL').run(
    now,
    accountId,
  )
}

/**
 * The networks from which people have signed in lately.
 *
 * In each of them an account has a count of sign-in attempts of its own, so that guesses from elsewhere don't keep its
 * owner out. A network is remembered for each account as a keyed digest: whoever gets a copy of the database doesn't
 * learn from it where people are.
 */
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import type { KeyedDigest } from './keyed-digest.ts'
import type { AccountLimits } from './limits.ts'

const ONE_DAY_MS = 24 * 60 * 60_000

const FORGET_OLDEST = `
  DELETE FROM account_known_networks WHERE account_id = ?1 AND network_hash NOT IN (
    SELECT network_hash FROM account_known_networks WHERE account_id = ?1 ORDER BY expires_at DESC LIMIT ?2)`

export type KnownNetworks = ReturnType<typeof createKnownNetworks>

export function createKnownNetworks(db: Database, now: () => number, limits: AccountLimits, digestOf: KeyedDigest) {
  const find = query<{ expires_at: number }>(
    db,
    'SELECT expires_at FROM account_known_networks WHERE account_id = ? AND network_hash = ? AND expires_at > ?',
  )
  const save = query(
    db,
    'INSERT OR REPLACE INTO account_known_networks (account_id, network_hash, expires_at) VALUES (?, ?, ?)',
  )
  const forgetOldest = query(db, FORGET_OLDEST)

  const networkHash = (accountId: string, clientAddress: string) => digestOf('known network', accountId, clientAddress)

  function isKnown(accountId: string, clientAddress: string): boolean {
    return find.get(accountId, networkHash(accountId, clientAddress), now()) !== undefined
  }

  function remember(accountId: string, clientAddress: string) {
    const digest = networkHash(accountId, clientAddress)
    const expiresAt = now() + limits.knownNetworkTtlMs
    // Most people sign in from the same network all day.
    const remembered = find.get(accountId, digest, now())
    if (remembered && remembered.expires_at > expiresAt - ONE_DAY_MS) return
    save.run(accountId, digest, expiresAt)
    forgetOldest.run(accountId, limits.knownNetworksPerAccount)
  }

  return { isKnown, remember }
}

/**
 * The networks from which people have signed in lately.
 *
 * In each of them an account has a count of sign-in attempts of its own, so that guesses from elsewhere don't keep its
 * owner out. A network is remembered for each account as a digest that only this server can compute: whoever gets a
 * copy of the database doesn't learn from it where people are.
 */
import { createHmac } from 'node:crypto'
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import type { AccountLimits } from './limits.ts'

const FORGET_OLDEST = `
  DELETE FROM account_known_networks WHERE account_id = ?1 AND network_hash NOT IN (
    SELECT network_hash FROM account_known_networks WHERE account_id = ?1 ORDER BY expires_at DESC LIMIT ?2)`

export type KnownNetworks = ReturnType<typeof createKnownNetworks>

export function createKnownNetworks(db: Database, now: () => number, limits: AccountLimits, secret: string) {
  const find = query(
    db,
    'SELECT 1 FROM account_known_networks WHERE account_id = ? AND network_hash = ? AND expires_at > ?',
  )
  const save = query(
    db,
    'INSERT OR REPLACE INTO account_known_networks (account_id, network_hash, expires_at) VALUES (?, ?, ?)',
  )
  const forgetOldest = query(db, FORGET_OLDEST)

  function digestOf(accountId: string, clientAddress: string): string {
    return createHmac('sha256', secret).update(`known network\0${accountId}\0${clientAddress}`).digest('hex')
  }

  function isKnown(accountId: string, clientAddress: string): boolean {
    return find.get(accountId, digestOf(accountId, clientAddress), now()) !== undefined
  }

  function remember(accountId: string, clientAddress: string) {
    save.run(accountId, digestOf(accountId, clientAddress), now() + limits.knownNetworkTtlMs)
    forgetOldest.run(accountId, limits.knownNetworksPerAccount)
  }

  return { isKnown, remember }
}

/**
 * Clients that registered themselves (RFC 7591). Anybody can register one under any name.
 *
 * A connection ends 30 days after the owner has allowed it. Most clients stay beyond that, since many come back under the
 * id that they once got. Only a full table lets them go, those first that nobody would miss.
 *
 * An account keeps places for the clients that it allowed last, so that nobody can fill the table alone. A client that
 * several accounts allowed stays as long as one of them keeps its place. A client that has lost its place can still renew
 * its tokens, but has to register anew before an owner can allow it again.
 *
 * Strangers can fill the table within a minute. Then the network with the most clients that wait for an owner loses one of
 * them, so that the app of somebody else still finds room and keeps it.
 */
import { randomBytes } from 'node:crypto'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { OAuthError } from '../../oauth/oauth-error.ts'
import type { HostedClient } from '../clients/hosted-client.ts'
import { CONNECTION_DAYS } from './tokens/connections.ts'

interface ClientRow {
  client_id: string
  client_name: string
  redirect_uris: string
  created_at: number
  /** When an owner last allowed the client, or null while none has. */
  last_used_at: number | null
}

const MAX_REGISTERED_CLIENTS = 1000
/** Many apps register anew each time that they connect, so an owner soon has several clients. */
const MAX_PLACES_OF_ACCOUNT = 20
/** When more than these wait for an owner, strangers are filling the table. */
const MAX_WAITING_CLIENTS = 500
const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS
/** How long a client waits for an owner to allow it. */
const UNUSED_CLIENT_TTL_MS = DAY_MS
/** The time that an owner has in any case, unless strangers fill the table from hundreds of networks. */
const TIME_TO_CONSENT_MS = 10 * MINUTE_MS

const DROP_UNMISSED = `
  DELETE FROM remote_mcp_clients WHERE client_id = (
    SELECT client_id FROM (
      SELECT *, client_id IN (SELECT client_id FROM remote_mcp_allowed_clients) AS has_place FROM remote_mcp_clients)
    WHERE (last_used_at IS NULL AND created_at <= ?) OR last_used_at <= ? OR (last_used_at IS NOT NULL AND NOT has_place)
    ORDER BY last_used_at IS NOT NULL, has_place, coalesce(last_used_at, created_at) LIMIT 1)`

/** Leaves networks alone that have fewer than ?1. */
const DROP_FROM_BUSIEST_NETWORK = `
  DELETE FROM remote_mcp_clients WHERE client_id = (
    SELECT client_id FROM (
      SELECT client_id, created_at, rowid AS place, count(*) OVER (PARTITION BY network) AS of_network
      FROM remote_mcp_clients WHERE last_used_at IS NULL)
    WHERE of_network >= ?1 ORDER BY of_network DESC, created_at, place LIMIT 1)`

const GIVE_UP_OLDER_PLACES = `
  DELETE FROM remote_mcp_allowed_clients WHERE account_id = ?1 AND client_id NOT IN (
    SELECT client_id FROM remote_mcp_allowed_clients WHERE account_id = ?1
    ORDER BY allowed_at DESC LIMIT ${MAX_PLACES_OF_ACCOUNT})`

export function createRegisteredClients(db: Database, now: () => number) {
  const findOne = query<ClientRow>(db, 'SELECT * FROM remote_mcp_clients WHERE client_id = ?')
  const count = query<{ registered: number; waiting: number }>(
    db,
    'SELECT count(*) AS registered, count(*) - count(last_used_at) AS waiting FROM remote_mcp_clients',
  )
  const deleteUnused = query(db, 'DELETE FROM remote_mcp_clients WHERE last_used_at IS NULL AND created_at <= ?')
  const dropUnmissed = query(db, DROP_UNMISSED)
  const dropFromBusiestNetwork = query(db, DROP_FROM_BUSIEST_NETWORK)
  const save = query(
    db,
    'INSERT INTO remote_mcp_clients (client_id, client_name, redirect_uris, created_at, network) VALUES (?, ?, ?, ?, ?)',
  )
  const noteUse = query(db, 'UPDATE remote_mcp_clients SET last_used_at = ?, network = NULL WHERE client_id = ?')
  const givePlace = query(
    db,
    'INSERT OR REPLACE INTO remote_mcp_allowed_clients (client_id, account_id, allowed_at) VALUES (?, ?, ?)',
  )
  const giveUpOlderPlaces = query(db, GIVE_UP_OLDER_PLACES)

  function find(id: string): HostedClient | null {
    const row = findOne.get(id)
    const expired = now() - UNUSED_CLIENT_TTL_MS
    if (row && (row.last_used_at !== null || row.created_at > expired)) {
      return { id, name: row.client_name, redirectUris: JSON.parse(row.redirect_uris) }
    }
    if (row) deleteUnused.run(expired)
    return null
  }

  /** `network` is where the client registers from. */
  function add({ name, redirectUris }: Omit<HostedClient, 'id'>, network: string): HostedClient {
    const at = now()
    const id = `otc_${randomBytes(18).toString('base64url')}`
    const isAdded = immediate(db, () => {
      deleteUnused.run(at - UNUSED_CLIENT_TTL_MS)
      if (!hasRoom(at)) return false
      save.run(id, name, JSON.stringify(redirectUris), at, network)
      return true
    })
    if (!isAdded) {
      throw new OAuthError('temporarily_unavailable', 'Client registration capacity has been reached', 503)
    }
    return { id, name, redirectUris }
  }

  /** Returns whether there is room for another client, for which one of the others may have had to go. */
  function hasRoom(at: number): boolean {
    const { registered, waiting } = count.get()!
    if (registered < MAX_REGISTERED_CLIENTS) return true
    const isFlooded = waiting > MAX_WAITING_CLIENTS
    if (!isFlooded) {
      const dropped = dropUnmissed.run(at - TIME_TO_CONSENT_MS, at - CONNECTION_DAYS * DAY_MS)
      if (dropped.changes > 0) return true
    }
    return dropFromBusiestNetwork.run(isFlooded ? 1 : 2).changes > 0
  }

  /** Does nothing for a client that hasn't registered, but has a document that describes it. */
  function noteAllowed(id: string, accountId: string) {
    const at = now()
    if (noteUse.run(at, id).changes === 0) return
    givePlace.run(id, accountId, at)
    giveUpOlderPlaces.run(accountId)
  }

  return { find, add, noteAllowed }
}

export type RegisteredClients = ReturnType<typeof createRegisteredClients>

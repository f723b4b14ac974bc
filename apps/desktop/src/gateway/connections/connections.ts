/**
 * The connections of AI apps, kept in memory alone.
 *
 * An app proves by its token which connection is its own. Only a digest of the token is kept. Once a connection has been
 * revoked no token leads to it any more, though its owner still sees it in the list.
 */
import { randomUUID } from 'node:crypto'
import type { LiveContext } from '../../lending/lending-vault.ts'
import type { KeyProvider } from '../apps-and-providers.ts'
import { digestOf, newBearer } from './bearer.ts'
import type { ConnectionPolicy, ProviderItems } from './connection-policy.ts'

/** It belongs to one unlocked vault. */
export interface GatewayConnection extends LiveContext {
  readonly id: string
  readonly app: ConnectionPolicy['app']
  providers: readonly KeyProvider[]
  items: ProviderItems
  /** The connection is dead from then on. */
  expiresAt: number
  readonly createdAt: number
  revokedAt: number | null
  /** The calls of one day that were counted, oldest first. */
  operations: { day: string; ids: string[] }
  readonly digest: string
}

const MAX_CONNECTIONS = 128
const MAX_OPERATIONS = 1024

export type Connections = ReturnType<typeof createConnections>

export function createConnections({ clock }: { clock: () => number }) {
  /** In the order in which they were made. */
  const connections = new Map<string, GatewayConnection>()
  const idsByDigest = new Map<string, string>()

  function add({ app, providers, items, expiresAt }: ConnectionPolicy, { ownerId, generation }: LiveContext) {
    const token = newBearer()
    const connection: GatewayConnection = {
      id: randomUUID(),
      app,
      providers,
      items,
      expiresAt,
      ownerId,
      generation,
      createdAt: clock(),
      revokedAt: null,
      operations: { day: '', ids: [] },
      digest: digestOf(token),
    }
    connections.set(connection.id, connection)
    idsByDigest.set(connection.digest, connection.id)
    return { connection, token }
  }

  function revoke(connection: GatewayConnection) {
    connection.revokedAt ??= clock()
    idsByDigest.delete(connection.digest)
  }

  function isDead({ revokedAt, expiresAt }: GatewayConnection): boolean {
    return revokedAt !== null || expiresAt <= clock()
  }

  /** Says whether there is room for one more, once dead connections are forgotten that `isInUse` doesn't name. */
  function makeRoom(isInUse: (id: string) => boolean): boolean {
    if (connections.size < MAX_CONNECTIONS) return true
    for (const connection of connections.values()) {
      if (!isDead(connection) || isInUse(connection.id)) continue
      revoke(connection)
      connections.delete(connection.id)
    }
    return connections.size < MAX_CONNECTIONS
  }

  return {
    add,
    revoke,
    isDead,
    makeRoom,
    get: (id: unknown) => connections.get(id as string),
    withToken: (token: string) => connections.get(idsByDigest.get(digestOf(token)) ?? ''),
    all: () => [...connections.values()],
  }
}

/** Returns the ids of a connection's counted calls of that day. Those of other days are forgotten. */
export function operationsOf(connection: GatewayConnection, day: string): readonly string[] {
  if (connection.operations.day !== day) connection.operations = { day, ids: [] }
  return connection.operations.ids
}

export function rememberOperation(connection: GatewayConnection, day: string, id: string) {
  const ids = [...operationsOf(connection, day), id].slice(-MAX_OPERATIONS)
  connection.operations = { day, ids }
}

/*
 * Puts the SQLite adapter through a shared suite of challenge checks, with two connections to one
 * file, and then checks what its transactions keep or undo. The suite gets a new folder, file and
 * pair of adapters whenever it calls the factory. The transaction test uses a database of its own
 * and no files.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, describe, expect, it } from 'vitest'
import { keepsChallenges } from '../../../../packages/web-core/src/credentials/test/challenge-suite.ts'
import { type Database, openDatabase } from '../database/open-database.ts'
import { SqliteChallengeAdapter } from './credential-challenges.ts'

const record = {
  verifier_id: 'door',
  nonce_hash: 'hash',
  request_digest: 'digest',
  issued_at: 100,
  expires_at: 200,
  state: 'ISSUED' as const,
}
/**
 * Both insertions below fit: the second finds one live challenge, and 1 is less than 2. A third
 * would be refused with `LIMIT`.
 */
const room = { now: 100, limit: 2 }

describe('in the database', () => {
  let folder: string
  let connections: Database[]

  // Two connections to one file, as two processes would have them.
  keepsChallenges(() => {
    folder = mkdtempSync(join(tmpdir(), 'challenges-'))
    const path = join(folder, 'challenges.sqlite')
    connections = [openDatabase(path), openDatabase(path)]
    // No test here is about a power cut, and waiting for the disk would only make them slow.
    for (const db of connections) db.exec('PRAGMA synchronous = OFF')
    return [new SqliteChallengeAdapter(connections[0]!), new SqliteChallengeAdapter(connections[1]!)]
  })

  afterEach(() => {
    for (const db of connections) db.close()
    // The folder goes after the connections are closed, since some platforms refuse to delete open
    // files.
    rmSync(folder, { recursive: true })
  })
})

it('changes several challenges in one transaction, or none', () => {
  const adapter = new SqliteChallengeAdapter(openDatabase())
  adapter.insertIssued(record, room)
  adapter.insertIssued({ ...record, nonce_hash: 'other' }, room)
  // Without this option, each change would try to open an immediate transaction inside the one
  // already held. `purgeExpired` has no such option, so it throws below.
  const inside = { transaction: true }

  const failing = () =>
    adapter.transaction((held) => {
      expect(held.consumeIssued('door', 'hash', 'digest', 150, inside)).toBe(true)
      throw new Error('stop')
    })
  expect(failing).toThrow('stop')
  // The throw undid the consumption, so no `consumed_at` appears either.
  expect(adapter.get('door', 'hash')).toEqual(record)

  const both = adapter.transaction((held) => [
    held.consumeIssued('door', 'hash', 'digest', 150, inside),
    held.compareAndSetState('door', 'other', 'ISSUED', 'CANCELLED', { cancelled_at: 150 }, inside),
  ])
  expect(both).toEqual([true, true])
  expect(() => adapter.transaction((held) => held.purgeExpired(300))).toThrow('within a transaction')
  expect(() => adapter.transaction(null as never)).toThrow(new TypeError('transaction callback is required'))
  // Purging looks at the expiry alone: one challenge is consumed and the other cancelled, and both
  // expired at 200.
  expect(adapter.purgeExpired(300)).toBe(2)
})

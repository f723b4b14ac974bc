/*
 * Runs a real writer process against a database file and kills it with SIGKILL in four rounds, so
 * that it gets no chance to close the database. The ids that the writer prints are the promise
 * under test: after each kill the reopened file must hold all those gathered so far, from earlier
 * rounds too.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { type Database, openForReading } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { SNAPSHOT_FILE, snapshotDatabase } from '../database/snapshot.ts'
import { CiphertextStore } from './ciphertext-store.ts'
import { aVault } from './test/records.ts'

/** Starts a process that stores items as fast as it can. `answered` returns the ids that it has reported as stored. */
async function startStorm(path: string, round: number) {
  const program = join(import.meta.dirname, 'test/write-storm.ts')
  const writer = spawn(process.execPath, [program, path, `${round}`], { stdio: ['ignore', 'pipe', 'inherit'] })
  onTestFinished(() => void writer.kill('SIGKILL'))

  let output = ''
  writer.stdout.setEncoding('utf8').on('data', (text) => {
    output += text
  })
  // The last piece is empty or an id that is still arriving: 'a\nb\nc' gives a and b.
  const answered = () => output.split('\n').slice(0, -1)
  while (answered().length < 50) await once(writer.stdout, 'data')

  async function kill() {
    writer.kill('SIGKILL')
    // Unlike 'exit', 'close' waits for the output to end, so `answered` is complete afterwards.
    await once(writer, 'close')
  }
  return { answered, kill }
}

/** Returns the ids of all items, after checking that each item has its change and each change its item. */
function wholeItems(db: Database) {
  // `sync_seq` is renamed so that both queries give rows of the same shape, which `toEqual` can
  // compare whole.
  const items = query<{ id: string }>(db, 'SELECT id, sync_seq AS seq, record_json FROM vault_items ORDER BY seq').all()
  const changes = query(
    db,
    "SELECT entity_id AS id, seq, record_json FROM sync_changes WHERE entity_type = 'item' ORDER BY seq",
  )
  expect(changes.all()).toEqual(items)
  return new Set(items.map(({ id }) => id))
}

it('keeps every answered write when the server is killed, and a copy taken in the middle is whole', async () => {
  const directory = mkdtempSync(join(tmpdir(), 'durability-'))
  onTestFinished(() => rmSync(directory, { recursive: true }))
  const path = join(directory, 'vault.sqlite')
  const store = new CiphertextStore(path)
  store.putVault('ada', 'ada-home', aVault())
  store.close()

  const answered: string[] = []
  for (let round = 1; round <= 4; round++) {
    const storm = await startStorm(path, round)
    if (round === 2) {
      // Taken before the snapshot, since the writer keeps running: ids answered later may rightly
      // be missing from the copy.
      const answeredBefore = [...answered, ...storm.answered()]
      snapshotDatabase(path, directory)
      using copy = openForReading(join(directory, SNAPSHOT_FILE))
      const copied = wholeItems(copy)
      expect(answeredBefore.filter((id) => !copied.has(id))).toEqual([])
    }
    await storm.kill()
    answered.push(...storm.answered())

    const reopened = new CiphertextStore(path)
    const stored = wholeItems(reopened.db)
    // Checked in this direction only: a write can be stored and the writer killed before reporting
    // it.
    expect(answered.filter((id) => !stored.has(id))).toEqual([])
    reopened.close()
  }
})

import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { aFolder } from '../../local-agents/test/a-folder.ts'
import { aProcess } from '../test/a-process.ts'
import { createDurableRowsStore } from './rows-store.ts'

/** So long that many a writer is killed in the middle of writing it. */
const LONG_ROW = 'x'.repeat(900_000)

it('keeps every answered row when writers are killed at any moment, and lets the next one write at once', async () => {
  // Each in a folder of its own, so that they run side by side.
  await Promise.all(Array.from({ length: 4 }, killWriters))
})

async function killWriters() {
  const folder = await aFolder()
  const file = join(folder, 'rows.json')
  // It waits for nobody, so a lock that a killed writer left behind would fail it.
  const transact = createDurableRowsStore({ file, lockWaitMs: 0 })
  await transact(() => [LONG_ROW])
  const answered = [LONG_ROW]

  for (let n = 1; n <= 8; n++) {
    const writer = aProcess('append-rows.ts', file, `writer${n}`, 'Infinity')
    await expect.poll(() => writer.lines().length, { interval: 1 }).toBeGreaterThan(0)
    await wait(Math.random() * 20)
    await writer.kill()
    answered.push(...writer.lines())

    await transact((rows) => [...rows, `after${n}`])
    answered.push(`after${n}`)
    const rows = await transact.read()
    // A row whose writer died before it could say so may be there too.
    expect(rows.filter((row) => answered.includes(String(row)))).toEqual(answered)
    expect(await readdir(folder)).toEqual(['rows.json', 'rows.json.lock'])
  }
}

it('loses nothing when several processes write at once', async () => {
  const file = join(await aFolder(), 'rows.json')
  const writers = ['a', 'b', 'c', 'd'].map((name) => aProcess('append-rows.ts', file, name, '50'))
  await Promise.all(writers.map((writer) => writer.ended))

  const rows = await createDurableRowsStore({ file }).read()
  expect(rows.toSorted()).toEqual(writers.flatMap((writer) => writer.lines()).toSorted())
  expect(rows).toHaveLength(200)
})

import { randomBytes } from 'node:crypto'
import type { RowsStore } from '@orvane-tavra/durable-rows'
import { unusableRecord } from '../sentences/local-records.ts'

/**
 * Returns what tells this install from others, so that it can delete what a crash has left of its own at the relay. It is
 * drawn at random and says nothing about the owner, who is told when its file can't be used.
 */
export function createInstallId(store: RowsStore) {
  async function readOrDraw(): Promise<string> {
    let installId = idIn(await store.read())
    if (installId) return installId
    await store((rows) => {
      installId = idIn(rows)
      if (installId) return rows
      installId = randomBytes(16).toString('hex')
      return [...rows, { installId }]
    })
    return installId!
  }

  return () =>
    readOrDraw().catch(async () => {
      throw await unusableRecord('cloud-install', store)
    })
}

function idIn(rows: readonly unknown[]): string | undefined {
  return rows.map((row) => Object(row).installId).find((id) => typeof id === 'string')
}

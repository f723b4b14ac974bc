import { randomBytes } from 'node:crypto'
import type { RowsStore } from '@orvane-tavra/durable-rows'

/**
 * Returns what tells this install from others, so that it can delete what a crash has left of its own at the relay. It is
 * drawn at random and says nothing about the owner.
 */
export function createInstallId(store: RowsStore) {
  return async (): Promise<string> => {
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
}

function idIn(rows: readonly unknown[]): string | undefined {
  return rows.map((row) => Object(row).installId).find((id) => typeof id === 'string')
}

import { reduceSyncChanges, type SyncState, type VaultSession } from '@orvane-tavra/web-core'
import type { SyncChange, VaultRecord } from '@orvane-tavra/web-core/records'
import { type App, addNotice } from '../app.ts'
import { SHARE_AGAIN } from '../sharing/share-again.ts'
import { LockedMeanwhile, stepsOf } from '../steps.ts'

interface Records {
  changes: readonly SyncChange[]
  remote: SyncState
}

/**
 * Reads the whole change feed, and gives the session the keys of its vaults.
 *
 * If the operator has restored a backup, the server may have lost a vault's newest key. Nobody could open after a lock
 * what this page has sealed under it since. So the page first gives the server the key's record once more.
 */
export async function readRecords(app: App, session: VaultSession): Promise<Records> {
  const records = await readFeed(app, session)
  return (await putBackVaultKeys(app, session, records)) ? readFeed(app, session) : records
}

async function readFeed(app: App, session: VaultSession): Promise<Records> {
  const step = stepsOf(app)
  const { changes } = await step(app.api.sync())
  // All versions of the vault records: an item may still be sealed under a key that its vault no longer uses.
  await step(
    session.takeVaultRecords(changes.flatMap((change) => (change.entityType === 'vault' ? change.record : []))),
  )
  return { changes, remote: reduceSyncChanges({}, changes) }
}

/** Returns whether the server lacked a key. It may have refused the key's record, or have got it from another device. */
async function putBackVaultKeys(app: App, session: VaultSession, { remote }: Records): Promise<boolean> {
  const step = stepsOf(app)
  const lost = [...remote.vaults.values()].flatMap((served) => recordsLostBy(session, served))
  let isStored = false
  for (const record of lost) {
    try {
      await step(app.api.putVault(record, record.revision - 1))
      isStored = true
    } catch (error) {
      if (error instanceof LockedMeanwhile) throw error
      // Until the server has the key, nothing is sealed under it. The next refresh tries again.
    }
  }
  if (isStored) addNotice(app, SHARE_AGAIN)
  return lost.length > 0
}

/**
 * Returns the records that followed the server's newest record of a vault, oldest first. Returns none if another device
 * has given the vault a new key since the restore: somebody who was shut out with that key may have the lost ones. The
 * session then holds two keys of the same revision.
 */
function recordsLostBy(session: VaultSession, served: VaultRecord): VaultRecord[] {
  const held = session.heldVaultRecords().filter(({ id }) => id === served.id)
  const isOneHistory = held.every(({ revision }, index) => revision === index + 1)
  if (served.deleted || !isOneHistory || !session.holdsKeyOf(served)) return []
  return held.filter(({ revision }) => revision > served.revision)
}

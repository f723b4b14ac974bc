import { isRevisionConflict, type VaultSession } from '@orvane-tavra/web-core'
import type { VaultRecord } from '@orvane-tavra/web-core/records'
import { sentenceOf } from '../../lib/sentence-of.ts'
import { type App, updateOpen } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { SHARE_AGAIN } from '../sharing/share-again.ts'
import { explainFailure, stepsOf } from '../steps.ts'
import { findVaultsToSealFor, rememberSeen } from '../sync/freshness.ts'
import { refreshVault } from '../sync/refresh-vault.ts'

const CHANGED_MEANWHILE = 'Another device has changed your vault meanwhile. Try once more.'

/** Returns the vaults whose newest record doesn't open. The older keys of such a vault still open its items. */
export function unreadableVaults({ unlocked, state }: App): VaultRecord[] {
  const vaults = [...state.get().remote.vaults.values()]
  return vaults.filter((vault) => !vault.deleted && !unlocked?.session.holdsKeyOf(vault))
}

/**
 * Gives vaults whose newest record doesn't open a new key, so that something can be saved there again. The older keys
 * never seal again: somebody who lost access may have them.
 */
export async function renewVaultKeys(app: App, vaults: readonly VaultRecord[]): Promise<void> {
  const step = stepsOf(app)
  const session = heldSession(app)
  for (const vault of vaults) {
    try {
      await storeNewKey(app, session, vault)
    } catch (error) {
      // Another device has written the vault since. The refresh brings what it has made.
      if (!isRevisionConflict(error)) throw error
    }
  }
  await step(refreshVault(app))
  updateOpen(app, { notice: SHARE_AGAIN })
}

/**
 * Gives vaults a new key if the server lacks the newest one that this device has seen. The key that the server has
 * instead may be known to somebody who was shut out since. To be called before the device forgets what it has seen.
 */
export async function replaceOutdatedKeys(app: App, session: VaultSession): Promise<void> {
  const { remote } = app.state.get()
  const vaultsToSealFor = findVaultsToSealFor(session, { seen: rememberSeen(session.userId, {}), changes: [], remote })
  const outdated = session
    .vaultIds()
    .filter((id) => remote.vaults.get(id)?.deleted === false && !vaultsToSealFor.has(id))
  for (const id of outdated) {
    await explainFailure(storeNewKey(app, session, remote.vaults.get(id)!), (error) =>
      isRevisionConflict(error) ? CHANGED_MEANWHILE : sentenceOf(error),
    )
  }
  if (outdated.length > 0) updateOpen(app, { notice: SHARE_AGAIN })
}

async function storeNewKey(app: App, session: VaultSession, vault: VaultRecord): Promise<void> {
  const step = stepsOf(app)
  const renewed = await step(session.renewVaultKey(vault))
  await step(app.api.putVault(renewed, vault.revision))
  await step(session.takeVaultRecords([renewed]))
}

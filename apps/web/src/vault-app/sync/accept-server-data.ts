import { type App, updateOpen } from '../app.ts'
import { loadUnlockedVault } from '../entry/load-unlocked-vault.ts'
import { unlockNewSession } from '../entry/unlock-vault.ts'
import { heldSession, holdSession } from '../held-session.ts'
import { stepsOf } from '../steps.ts'
import { renewVaultKeys, replaceOutdatedKeys, unreadableVaults } from '../vaults/renew-vault-keys.ts'
import { acceptOlderData } from './freshness.ts'
import { readRemoteState } from './refresh-vault.ts'

/**
 * Accepts what the server has of the vault, although this device has seen newer data. The device forgets what it has
 * seen of the vault's data, and nothing else.
 *
 * The vault is unlocked anew, since it may have been set up again with other keys. An open editor keeps what was typed
 * into it. The new session also gets the vault keys that only this page still has: it seals the items under them again.
 *
 * While there are vaults whose newest key doesn't open, they get new keys instead. For that the device forgets nothing:
 * otherwise a server could spoil a key to make the person accept older data as well.
 */
export async function acceptServerData(app: App, password: string, unreadable = unreadableVaults(app)): Promise<void> {
  if (unreadable.length > 0) return renewVaultKeys(app, unreadable)
  const step = stepsOf(app)
  await step(readRemoteState(app))
  const { vaults } = app.state.get().remote
  const lostRecords = heldSession(app)
    .heldVaultRecords()
    .filter(({ id }) => vaults.has(id))
  const { session, keyBundle } = await unlockNewSession(app, step, password, lostRecords)
  try {
    await step(replaceOutdatedKeys(app, session))
  } catch (error) {
    session.lock()
    throw error
  }
  holdSession(app, session, keyBundle)
  acceptOlderData(session)
  updateOpen(app, { sharingIdentity: null })
  await loadUnlockedVault(app, step, { password })
}

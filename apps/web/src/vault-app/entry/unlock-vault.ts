import { requestPasskeyUnlock, unlockVault, unlockVaultWithPasskey, WRONG_PASSWORD, wipe } from '@orvane-tavra/web-core'
import type { KeyBundle, VaultRecord } from '@orvane-tavra/web-core/records'
import { isInForce } from '../account/new-secrets.ts'
import { type App, updateOpen } from '../app.ts'
import { codeOf } from '../connection.ts'
import { heldSession, holdSession } from '../held-session.ts'
import { explainFailure, runFlow, type Step, stepsOf } from '../steps.ts'
import { acceptOlderData, forgetSeen } from '../sync/freshness.ts'
import { readRemoteState } from '../sync/refresh-vault.ts'
import { renewVaultKeys, replaceOutdatedKeys, unreadableVaults } from '../vaults/renew-vault-keys.ts'
import { loadUnlockedVault, showUnlockedVault } from './load-unlocked-vault.ts'

const PASSWORD_REFUSED = 'That vault password could not unlock this vault.'
const NOT_THE_PASSWORD = 'Your vault could not be opened, but not because of your password. Load this page again.'
const WRONG_PASSKEY = 'That passkey could not unlock this vault.'

/** Opens the vault, as it was last read from the server, with its password. */
export async function openWithPassword(app: App, step: Step, password: string): Promise<void> {
  const { session, keyBundle } = await unlock(app, step, password)
  holdSession(app, session, keyBundle)
  const { newSecrets, remote } = app.state.get()
  // This page has made the vault, and only the answer to that was lost.
  if (newSecrets?.keyBundle.revision === 1 && isInForce(newSecrets, remote.keyBundle)) {
    forgetSeen(newSecrets.keyBundle.userId)
  }
  await showUnlockedVault(app, step, password)
}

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
  const { session, keyBundle } = await unlock(app, step, password, lostRecords)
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

async function unlock(app: App, step: Step, password: string, lostRecords: readonly VaultRecord[] = []) {
  const { keyBundle, vaultRecords } = sealedVault(app)
  const unlocking = unlockVault(password, keyBundle, [...vaultRecords, ...lostRecords])
  const session = await explainFailure(
    step(unlocking, (overtaken) => overtaken.lock()),
    (error) => (codeOf(error) === WRONG_PASSWORD ? PASSWORD_REFUSED : NOT_THE_PASSWORD),
  )
  return { session, keyBundle }
}

/** Returns false only for a wrong password, and 'not-tried' when something else went wrong. */
export async function unlockWithPassword(app: App, password: string): Promise<boolean | 'not-tried'> {
  const isOpen = await runFlow(app, async (step) => {
    // Another device may have changed the password since.
    await step(readRemoteState(app))
    await openWithPassword(app, step, password)
    return true
  })
  return isOpen ?? (app.state.get().error === PASSWORD_REFUSED ? false : 'not-tried')
}

export function unlockWithPasskey(app: App): Promise<void> {
  return runFlow(
    app,
    async (step) => {
      const { keyBundle, vaultRecords } = sealedVault(app)
      const { credentialId, prfOutput } = await step(requestPasskeyUnlock({ keyBundle }), (late) =>
        wipe(late.prfOutput),
      )
      try {
        const unlocking = unlockVaultWithPasskey(credentialId, prfOutput, keyBundle, vaultRecords)
        const session = await step(unlocking, (overtaken) => overtaken.lock())
        holdSession(app, session, keyBundle)
        await showUnlockedVault(app, step)
      } finally {
        wipe(prfOutput)
      }
    },
    (error) => ((error as Error).name === 'NotAllowedError' ? 'Passkey unlock was cancelled.' : WRONG_PASSKEY),
  )
}

function sealedVault({ state }: App): { keyBundle: KeyBundle; vaultRecords: VaultRecord[] } {
  const { keyBundle, vaults } = state.get().remote
  if (!keyBundle) throw new Error('There is no vault here yet. Create a new one instead.')
  return { keyBundle, vaultRecords: [...vaults.values()] }
}

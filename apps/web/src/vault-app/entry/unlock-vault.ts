import { requestPasskeyUnlock, unlockVault, unlockVaultWithPasskey, WRONG_PASSWORD, wipe } from '@orvane-tavra/web-core'
import type { KeyBundle, VaultRecord } from '@orvane-tavra/web-core/records'
import { isInForce } from '../account/new-secrets.ts'
import type { App } from '../app.ts'
import { codeOf } from '../connection.ts'
import { holdSession } from '../held-session.ts'
import { explainFailure, runFlow, type Step } from '../steps.ts'
import { forgetSeen } from '../sync/freshness.ts'
import { readRemoteState } from '../sync/refresh-vault.ts'
import { showUnlockedVault } from './load-unlocked-vault.ts'

const PASSWORD_REFUSED = 'That vault password could not unlock this vault.'
const NOT_THE_PASSWORD = 'Your vault could not be opened, but not because of your password. Load this page again.'
const WRONG_PASSKEY = 'That passkey could not unlock this vault.'

/** Opens the vault, as it was last read from the server, with its password. */
export async function openWithPassword(app: App, step: Step, password: string): Promise<void> {
  const { session, keyBundle } = await unlockNewSession(app, step, password)
  holdSession(app, session, keyBundle)
  const { newSecrets, remote } = app.state.get()
  // This page has made the vault, and only the answer to that was lost.
  if (newSecrets?.keyBundle.revision === 1 && isInForce(newSecrets, remote.keyBundle)) {
    forgetSeen(newSecrets.keyBundle.userId)
  }
  await showUnlockedVault(app, step, password)
}

/** Unlocks the vault as it was last read from the server. The caller holds or locks the session. */
export async function unlockNewSession(
  app: App,
  step: Step,
  password: string,
  lostRecords: readonly VaultRecord[] = [],
) {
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

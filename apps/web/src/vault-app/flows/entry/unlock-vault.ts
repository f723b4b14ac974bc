/*
 * Unlocks the vault with a password or a passkey, from the key bundle and records that the state
 * already has. Both ways make a session, hold it, and then load and show the vault. Holding comes
 * first because `showUnlockedVault` works on the session in `app.unlocked`. A session that arrives
 * after its flow was overtaken is locked.
 */
import { requestPasskeyUnlock, unlockVault, unlockVaultWithPasskey, wipe } from '@orvane-tavra/web-core'
import type { KeyBundle, VaultRecord } from '@orvane-tavra/web-core/records'
import { type App, hold, runFlow, type Step, worded } from '../../app.ts'
import { showUnlockedVault } from '../after-unlock/load-unlocked-vault.ts'
import { settleNewSecrets } from '../new-secrets.ts'

/**
 * Doubles as a marker: `unlockWithPassword` compares the error line with this exact text.
 */
const WRONG_PASSWORD = 'That vault password could not unlock this vault.'
const WRONG_PASSKEY = 'That passkey could not unlock this vault.'

/** Opens the vault with its password, as it was last read from the server. */
export async function openWithPassword(app: App, step: Step, password: string): Promise<void> {
  const { keyBundle, vaultRecords } = sealedVault(app)
  const unlocking = unlockVault(password, keyBundle, vaultRecords)
  const session = await worded(
    step(unlocking, (overtaken) => overtaken.lock()),
    () => WRONG_PASSWORD,
  )
  hold(app, session, keyBundle)
  await showUnlockedVault(app, step, password)
}

/** Only false is a failed try: 'not-tried' says nothing about the password. */
export async function unlockWithPassword(app: App, password: string): Promise<boolean | 'not-tried'> {
  const isOpen = await runFlow(
    app,
    async (step) => {
      // If an earlier change of secrets got no answer, this fetches the key bundle now in force,
      // so the password is tried against that one. With nothing pending it returns at once.
      await settleNewSecrets(app, step)
      await openWithPassword(app, step, password)
      return true
    },
    () => WRONG_PASSWORD,
  )
  // `isOpen` is true or undefined, so after a failure the error text decides: the wrong-password
  // sentence gives false, a lost connection 'not-tried'.
  return isOpen ?? (app.state.get().error === WRONG_PASSWORD ? false : 'not-tried')
}

export function unlockWithPasskey(app: App): Promise<void> {
  return runFlow(
    app,
    async (step) => {
      const { keyBundle, vaultRecords } = sealedVault(app)
      // An answer that comes too late still carries the passkey's secret output, so it is wiped
      // and not just dropped.
      const { credentialId, prfOutput } = await step(requestPasskeyUnlock({ keyBundle }), (late) =>
        wipe(late.prfOutput),
      )
      try {
        const unlocking = unlockVaultWithPasskey(credentialId, prfOutput, keyBundle, vaultRecords)
        const session = await step(unlocking, (overtaken) => overtaken.lock())
        hold(app, session, keyBundle)
        await showUnlockedVault(app, step)
      } finally {
        // Runs after success and failure alike, so the secret output doesn't outlast the attempt.
        wipe(prfOutput)
      }
    },
    (error) => ((error as Error).name === 'NotAllowedError' ? 'Passkey unlock was cancelled.' : WRONG_PASSKEY),
  )
}

function sealedVault({ state }: App): { keyBundle: KeyBundle; vaultRecords: VaultRecord[] } {
  const { keyBundle, vaults } = state.get().remote
  if (!keyBundle) throw new Error('there is no vault to unlock')
  return { keyBundle, vaultRecords: [...vaults.values()] }
}

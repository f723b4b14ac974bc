import { createInitialVault, reduceSyncChanges } from '@orvane-tavra/web-core'
import { changeVaultPassword } from '../account/change-vault-password.ts'
import { registerNewSecrets, settleNewSecrets } from '../account/new-secrets.ts'
import { type App, update } from '../app.ts'
import { holdSession } from '../held-session.ts'
import { runFlow, type Step } from '../steps.ts'
import { forgetSeen } from '../sync/freshness.ts'
import { readRemoteState } from '../sync/refresh-vault.ts'
import { enterVault, loadUnlockedVault } from './load-unlocked-vault.ts'
import { openWithPassword } from './unlock-vault.ts'

const ALREADY_HAS_VAULT =
  'This device already has a vault. Unlock it, or use your recovery key if you forgot the password.'

export function createNewVault(app: App, password: string): Promise<void> {
  return runFlow(app, async (step) => {
    if (app.state.get().remote.keyBundle) throw new Error(ALREADY_HAS_VAULT)
    await makeVault(app, step, password)
  })
}

/** Makes the first vault of an account, and shows its Recovery Key as soon as the server has it. */
export async function makeVault(app: App, step: Step, password: string): Promise<void> {
  if (await settleNewSecrets(app, step)) {
    // An earlier attempt had succeeded after all.
    await step(readRemoteState(app))
    return openWithPassword(app, step, password)
  }

  // The first changes to a vault need raw keys. With the "js" adapter the session has them from the start, and the
  // person needn't type the password once more.
  const making = createInitialVault(password, app.api.userId, undefined, undefined, { adapter: 'js' })
  const made = await step(making, ({ session }) => session.lock())
  const { session, recoveryCode: recoveryKey, keyBundle, vault } = made
  try {
    await registerNewSecrets(app, step, { recoveryKey, keyBundle })
  } catch (error) {
    session.lock()
    throw error
  }
  // The account may have had a vault before, whose data was deleted. What this device has seen of that one ends here.
  forgetSeen(keyBundle.userId)
  update(app, { remote: reduceSyncChanges({ keyBundle }, []) })
  holdSession(app, session, keyBundle)
  enterVault(app, password)
  await loadUnlockedVault(app, step, { newVault: vault })
}

/** Changes the password of a new vault, for a person who went back from its Recovery Key to do that. */
export function editOnboardingPassword(app: App, password: string): Promise<void> {
  return runFlow(app, async (step) => {
    const { place } = app.state.get()
    if (place.view !== 'setup' || !place.kit?.newVaultPassword) return
    const kit = { ...place.kit, newVaultPassword: password }
    if (password !== place.kit.newVaultPassword) {
      const onCommitted = () => update(app, { place: { ...place, kit } })
      await step(changeVaultPassword(app, place.kit.newVaultPassword, password, { onCommitted }))
    }
    update(app, { place: { view: 'recovery-kit', kit } })
  })
}

/** Opens the vault once the person has saved the Recovery Key. Repeats a failed load: the vault would look empty. */
export function finishRecoveryKit(app: App): Promise<void> {
  return runFlow(app, async (step) => {
    await loadUnlockedVault(app, step)
    update(app, { place: { view: 'unlocked' } })
  })
}

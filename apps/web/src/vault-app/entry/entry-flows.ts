/**
 * What happens once somebody has typed: the flows behind the first screens, with the vault's keys and ciphers.
 *
 * Only `loadEntryFlows` imports this file. So people can type before all that has arrived.
 */
export { loadVaultCoreWasm } from '@orvane-tavra/web-core'
export { writeRecoveryKeyNote } from '../account/recovery-key-note.ts'
export { checkVaultPassword } from '../account/reunlock.ts'
export { readRemoteState } from '../sync/refresh-vault.ts'
export { createNewVault, editOnboardingPassword, finishRecoveryKit } from './create-new-vault.ts'
export { resetLocalVaultWithRecoveryKey, signInWithRecoveryKey } from './recover-vault.ts'
export { submitSignIn } from './sign-in-flow.ts'
export { completeSignup, readDevCode, sendSignupCode } from './sign-up-flow.ts'
export { submitTwoStepCode } from './two-step-code.ts'
export { unlockWithPasskey, unlockWithPassword } from './unlock-vault.ts'

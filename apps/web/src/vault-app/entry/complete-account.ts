import { isRevisionConflict, isVaultOfKind, VaultKind, type VaultSession } from '@orvane-tavra/web-core'
import { INTERNAL_SHARING_IDENTITY_TYPE } from '@orvane-tavra/web-core/sharing'
import { ensureSharingIdentity } from '@orvane-tavra/web-core/sharing-workflow'
import { writeRecoveryKeyNote } from '../account/recovery-key-note.ts'
import { type App, updateOpen } from '../app.ts'
import type { Step } from '../steps.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { makePersonalVault, personalVault } from '../vaults/personal-vault.ts'

/**
 * Makes what an account still lacks: a vault of the person's own, which an interrupted sign-up may have left out, and
 * their sharing identity. While the server leaves out records that this device has seen, neither is made: the server
 * may only be withholding them. Then tells the other devices what this one knows of the Recovery Key.
 */
export async function completeAccount(app: App, step: Step, session: VaultSession): Promise<void> {
  try {
    await makeWhatIsMissing(app, step, session)
  } catch (error) {
    if (!isRevisionConflict(error)) throw error
    // Another device did the same at the same moment and was faster. This device goes on with what that one has made.
    await step(refreshVault(app))
    await makeWhatIsMissing(app, step, session)
  }
}

async function makeWhatIsMissing(app: App, step: Step, session: VaultSession): Promise<void> {
  const { items, staleWarning } = app.state.get().open
  const hasIdentity = items.some(
    ({ record, payload }) =>
      isVaultOfKind(record.vaultId, VaultKind.system) && payload.type === INTERNAL_SHARING_IDENTITY_TYPE,
  )
  if (staleWarning && !hasIdentity) return
  if (!staleWarning && !personalVault(app)) await step(makePersonalVault(app, session))

  const { privateIdentity } = await step(ensureSharingIdentity({ api: app.api, session, decryptedItems: items }))
  updateOpen(app, { sharingIdentity: privateIdentity })
  await step(refreshVault(app))
  await writeRecoveryKeyNote(app, step)
}

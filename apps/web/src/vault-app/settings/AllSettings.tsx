/*
 * Gathers what the settings screen shows and does into one object, and hands that to
 * SettingsScreen. The values come from the state of the open vault, and the actions are closures
 * that bind `app` to the functions doing the work, so the screen itself doesn't need the app. Two
 * groups are added by condition: the server choice and the lock timer when there is a desktop
 * bridge, and two-step login, devices and account deletion in accounts mode.
 */
import { openEncryptedBackup, sharingCode } from '@orvane-tavra/web-core'
import { PANELS } from '../../lib/places.ts'
import { TwoStepCard } from '../../screens/settings/account/TwoStepCard.tsx'
import { AccountLimitsCard } from '../../screens/settings/advanced/AccountLimitsCard.tsx'
import { SignedInDevices } from '../../screens/settings/devices/SignedInDevices.tsx'
import { type AllSettingsProps, SettingsScreen } from '../../screens/settings/SettingsScreen.tsx'
import { changeVaultPassword } from '../account/change-vault-password.ts'
import { deleteVaultAccount } from '../account/delete-vault-account.ts'
import { listDevices, signOutDevice, signOutOtherDevices } from '../account/devices.ts'
import { currentKeyBundle } from '../account/new-secrets.ts'
import { replaceRecoveryKey } from '../account/replace-recovery-key.ts'
import { confirmTwoStep, isTwoStepOn, setUpTwoStep, turnOffTwoStep } from '../account/two-step-settings.ts'
import { isUnconfirmed } from '../account/unconfirmed-recovery-key.ts'
import { readAgentLimits, saveAgentLimits } from '../agents/account-limits.ts'
import { checkEncryptedBackup } from '../backup/check-encrypted-backup.ts'
import { downloadEncryptedBackup } from '../backup/download-encrypted-backup.ts'
import { restoreEncryptedBackup } from '../backup/restore-encrypted-backup.ts'
import type { PanelProps } from '../open-vault/panel-props.ts'
import { openPanel, setUnsaved } from '../open-vault/selection.ts'
import { stepsOf } from '../steps.ts'
import { changeServer, setAutoLockSeconds } from './desktop-settings.ts'

export function AllSettings({ app, state, preferences }: PanelProps) {
  const { account, open, serverChoice, autoLockSeconds } = state
  // A condition that fails spreads nothing, so its entries are absent from the object. The sharing
  // code stays undefined until the sharing identity is there, which can be some time after the
  // unlock.
  const settings: AllSettingsProps = {
    preferences,
    userId: app.api.userId,
    email: account?.email,
    sharingCode: open.sharingIdentity ? sharingCode(open.sharingIdentity) : undefined,
    async onChangePassword(current, next) {
      await changeVaultPassword(app, current, next)
      // Read after the change has ended, so the answer is about the key bundle that is current by
      // then. If the change fails, the promise rejects before it gets here.
      return !isUnconfirmed(currentKeyBundle(app))
    },
    onReplaceRecoveryKey: () => replaceRecoveryKey(app),
    onExport: (password) => downloadEncryptedBackup(app, password),
    onRestore: (text, password, onProgress) => restoreEncryptedBackup(app, text, password, onProgress),
    // The check itself gets no `app`, so its promise is tied to this app's steps here.
    onCheckBackup: (text, password) => stepsOf(app)(checkEncryptedBackup(openEncryptedBackup, text, password)),
    onImport: () => openPanel(app, PANELS.import),
    isUnsaved: open.isUnsaved,
    agentLimits: (
      <AccountLimitsCard onRead={() => readAgentLimits(app)} onSave={(limits) => saveAgentLimits(app, limits)} />
    ),
    ...(app.desktop && {
      serverChoice,
      autoLockSeconds,
      // With the vault open, a wrong remote address rejects to the caller before anything is
      // locked. A failure of the desktop's own change ends up in the app's error line instead.
      onChangeServer: (choice) => changeServer(app, choice),
      // The state takes the new seconds after the desktop has accepted them, so a failed call
      // leaves the old value on show.
      onSetAutoLockSeconds: (seconds) => setAutoLockSeconds(app, seconds),
    }),
    // Only where the server knows accounts.
    ...(state.mode === 'accounts' && {
      twoStep: (
        <TwoStepCard
          onReadStatus={() => isTwoStepOn(app)}
          onSetUp={() => setUpTwoStep(app)}
          onConfirm={(code) => confirmTwoStep(app, code)}
          onTurnOff={(code) => turnOffTwoStep(app, code)}
          onUnsavedChange={(isUnsaved) => setUnsaved(app, isUnsaved)}
        />
      ),
      devices: (
        <SignedInDevices
          // A password change gives this device a new session, so the list must be read again.
          key={app.api.token}
          onList={() => listDevices(app)}
          onSignOut={(id) => signOutDevice(app, id)}
          onSignOutOthers={() => signOutOtherDevices(app)}
        />
      ),
      onDeleteAccount: (password) => deleteVaultAccount(app, password),
    }),
  }
  return <SettingsScreen {...settings} />
}

/*
 * Ties the settings screen to the flows that carry out what a person chooses there. Each render
 * gathers the values from the state and binds the flows to the app in one object of props. In
 * 'dev-token' mode, or without a token, that object goes to the screen as it is. Otherwise it
 * passes through a second component, which waits for the accounts client and adds two-step,
 * devices and the deletion of the account.
 */
import { openEncryptedBackup, sharingCode } from '@orvane-tavra/web-core'
import { Suspense, use, useState } from 'react'
import { PANELS } from '../../lib/places.ts'
import { checkEncryptedBackup } from '../../screens/settings/backup/check-encrypted-backup.ts'
import { AccountSessionsClient } from '../../screens/settings/devices/account-sessions-client.ts'
import { type AllSettingsProps, SettingsScreen } from '../../screens/settings/SettingsScreen.tsx'
import { restoreEncryptedBackup } from '../actions/add-items.ts'
import { downloadEncryptedBackup } from '../actions/download-encrypted-backup.ts'
import type { App } from '../app.ts'
import { fetchFromServer } from '../connection.ts'
import { changeServer, setAutoLockSeconds } from '../flows/change-server.ts'
import { changeVaultPassword } from '../flows/change-vault-password.ts'
import { deleteVaultAccount } from '../flows/delete-vault-account.ts'
import { replaceRecoveryKey } from '../flows/replace-recovery-key.ts'
import type { PanelProps } from './panel-props.ts'
import { openPanel } from './selection.ts'

export function AllSettings({ app, state, preferences }: PanelProps) {
  const { account, open, serverChoice, autoLockSeconds } = state
  const settings: AllSettingsProps = {
    preferences,
    userId: app.api.userId,
    email: account?.email,
    sharingCode: open.sharingIdentity ? sharingCode(open.sharingIdentity) : undefined,
    onChangePassword: (current, next) => changeVaultPassword(app, current, next),
    onReplaceRecoveryKey: () => replaceRecoveryKey(app),
    onExport: (password) => downloadEncryptedBackup(app, password),
    onRestore: (text, password, onProgress) => restoreEncryptedBackup(app, text, password, onProgress),
    // The only handler without the app: the check works on the text and the password alone, and is
    // handed the function that opens a backup.
    onCheckBackup: (text, password) => checkEncryptedBackup(openEncryptedBackup, text, password),
    onImport: () => openPanel(app, PANELS.import),
    ...(app.desktop && {
      serverChoice,
      autoLockSeconds,
      onChangeServer: (choice) => changeServer(app, choice),
      onSetAutoLockSeconds: (seconds) => setAutoLockSeconds(app, seconds),
    }),
  }
  const { token } = app.api
  // A lock sets the token to null before it sets the new state, so a render can meet a missing
  // token outside 'dev-token' mode too.
  if (state.mode === 'dev-token' || !token) return <SettingsScreen {...settings} />
  // Without a fallback, nothing is shown here until the accounts client has arrived.
  return (
    <Suspense>
      <AccountSettings app={app} token={token} settings={settings} />
    </Suspense>
  )
}

interface AccountSettingsProps {
  app: App
  token: string
  settings: AllSettingsProps
}

/** What there is to set only where the server knows accounts. */
function AccountSettings({ app, token, settings }: AccountSettingsProps) {
  // Suspends until the promise settles. loadAccounts has to return the same promise on each
  // render, or this would suspend again and again.
  const accounts = use(app.loadAccounts())
  // Made once for as long as the component is mounted, and it keeps the base URL of that moment.
  const [sessions] = useState(() => new AccountSessionsClient({ baseUrl: app.api.baseUrl, fetchImpl: fetchFromServer }))
  return (
    <SettingsScreen
      {...settings}
      twoStep={{ accounts, token }}
      devices={{ sessions, token, logoutOthers: () => accounts.logoutOthers(token) }}
      onDeleteAccount={(password) => deleteVaultAccount(app, password)}
    />
  )
}

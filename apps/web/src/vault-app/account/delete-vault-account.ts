import { forgetLastEmail } from '../../lib/last-email.ts'
import { takePendingStopAll } from '../../lib/pending-stop-all.ts'
import { sentenceOf } from '../../lib/sentence-of.ts'
import type { App } from '../app.ts'
import { dropAllTexts } from '../items/kept-text.ts'
import { lockVault } from '../lock-vault.ts'
import { explainFailure, stepsOf } from '../steps.ts'
import { forgetSeen } from '../sync/freshness.ts'
import { showToast } from '../toast.ts'
import { forgetRecoveryKeys } from './unconfirmed-recovery-key.ts'

/** Deletes the account with everything that it holds, once the server has seen proof of the vault password. */
export async function deleteVaultAccount(app: App, password: string): Promise<void> {
  const { token, userId } = app.api
  if (app.state.get().mode !== 'accounts' || !token || !userId) {
    throw new Error('Sign in again before deleting this account.')
  }
  const accounts = await stepsOf(app)(app.loadAccounts())
  await explainFailure(accounts.deleteAccount(token, password), sentenceOf)

  // This happens even after a lock: the account is gone, so this browser must forget it.
  forgetSeen(userId)
  forgetRecoveryKeys(userId)
  dropAllTexts(userId)
  takePendingStopAll(userId)
  forgetLastEmail()
  if (app.api.token !== token) return
  // The server has ended the session with the account, so nobody needs to sign out.
  app.api.token = null
  lockVault(app, { signOut: true })
  app.api.userId = ''
  showToast(app, 'Vault deleted.')
}

/**
 * Giving the vault a new password, a new Recovery Key or both.
 *
 * The server stores the new secrets together with the key bundle that is sealed under them, all or nothing. If its
 * answer gets lost, the old Recovery Key may no longer work, and nobody has seen the new one. So the page keeps a new
 * Recovery Key from before it is sent until it is shown. Each later change first finds out whether the server has
 * stored these secrets, and only then makes new ones.
 */
import { isRevisionConflict } from '@orvane-tavra/web-core'
import type { CredentialsRetry } from '@orvane-tavra/web-core/accounts'
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import { type App, update } from '../app.ts'
import { ServerUnreachable } from '../connection.ts'
import type { NewSecrets } from '../state.ts'
import { LockedMeanwhile, type Step } from '../steps.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { rememberUnconfirmed } from './unconfirmed-recovery-key.ts'
import { sessionToken } from './with-account-client.ts'

const OUTCOME_UNKNOWN =
  "The server's answer got lost, so the change may or may not have been saved. Try again to find out."
const CHANGED_MEANWHILE = 'Your password or passkeys have changed meanwhile. Try once more.'

interface SecretsToRegister {
  password?: string
  recoveryKey?: string
  /** Sealed under the new secrets. Its revision is one above that of the key bundle that it replaces. */
  keyBundle: KeyBundle
}

/** Completes once the server has the new secrets. */
export async function registerNewSecrets(app: App, step: Step, secrets: SecretsToRegister): Promise<void> {
  const { recoveryKey, keyBundle } = secrets
  const newSecrets: NewSecrets = { recoveryKey, keyBundle, isUnderWay: false }
  update(app, { newSecrets: { ...newSecrets, isUnderWay: true } })
  if (recoveryKey) rememberUnconfirmed(keyBundle)
  try {
    await step(send(app, secrets))
  } catch (error) {
    if (error instanceof LockedMeanwhile) throw error
    const isOpen = isOutcomeOpen(app, error)
    update(app, { newSecrets: isOpen ? { ...newSecrets, retry: retryOf(error) } : null })
    if (isOpen) throw new ServerUnreachable(error, OUTCOME_UNKNOWN)
    throw isRevisionConflict(error) ? new Error(CHANGED_MEANWHILE, { cause: error }) : error
  }
  update(app, { newSecrets })
  keepKeyBundle(app, keyBundle)
}

/** Returns the last new secrets if the server has stored them, otherwise null. Throws while that is unknown. */
export async function settleNewSecrets(app: App, step: Step): Promise<NewSecrets | null> {
  const { newSecrets } = app.state.get()
  if (!newSecrets) return null
  if (newSecrets.isUnderWay) throw new Error('Another change like this is still being saved. Try again in a moment.')
  const keyBundle = await step(storedKeyBundle(app, newSecrets))
  if (keyBundle) keepKeyBundle(app, keyBundle)
  if (isInForce(newSecrets, keyBundle)) return newSecrets
  update(app, { newSecrets: null })
  return null
}

/** Whether a key bundle opens with the new secrets. Another device may have changed the rest of it since. */
export function isInForce({ recoveryKey, keyBundle: own }: NewSecrets, stored: KeyBundle | null): boolean {
  const wrap = recoveryKey ? 'recoveryWrappedUserKey' : 'wrappedUserKey'
  return stored?.[wrap].ciphertext === own[wrap].ciphertext
}

/** The newest key bundle that this device knows. */
export function currentKeyBundle({ state, unlocked }: App): KeyBundle {
  const keyBundle = state.get().remote.keyBundle ?? unlocked?.keyBundle
  if (!keyBundle) throw new LockedMeanwhile()
  return keyBundle
}

/** Returns the key bundle as the server has it: another device may have changed the password or the passkeys. */
export async function newestKeyBundle(app: App, step: Step): Promise<KeyBundle> {
  await step(refreshVault(app))
  return currentKeyBundle(app)
}

async function send(app: App, { keyBundle, ...secrets }: SecretsToRegister): Promise<unknown> {
  const ifRevision = keyBundle.revision - 1
  if (app.state.get().mode === 'dev-token') return app.api.putKeyBundle(keyBundle, ifRevision)
  const accounts = await app.loadAccounts()
  return accounts.changeCredentials(sessionToken(app), { ...secrets, keyBundle, ifRevision })
}

async function storedKeyBundle(app: App, { keyBundle, retry }: NewSecrets): Promise<KeyBundle | null> {
  if (retry) {
    const accounts = await app.loadAccounts()
    try {
      await accounts.retryCredentialsFinish(sessionToken(app), retry)
      return keyBundle
    } catch (error) {
      // The server has refused this repetition. Only the stored key bundle tells whether the first request succeeded.
      if (!(error instanceof Error && error.cause)) throw new ServerUnreachable(error, OUTCOME_UNKNOWN)
    }
  }
  return app.api.getKeyBundle()
}

/** The account client repeats its last request by itself. If no answer comes, its error has a code of its own. */
function isOutcomeOpen({ state }: App, error: unknown): boolean {
  const { code, status = 0 } = error as { code?: string; status?: number }
  return state.get().mode === 'accounts' ? code === 'credentials_outcome_unknown' : status < 400 || status >= 500
}

const retryOf = (error: unknown) => (error as { retry?: CredentialsRetry }).retry

function keepKeyBundle(app: App, keyBundle: KeyBundle) {
  update(app, { remote: { ...app.state.get().remote, keyBundle } })
}

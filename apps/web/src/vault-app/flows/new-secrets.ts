/**
 * Giving the vault a new password, a new Recovery Key or both.
 *
 * The server stores them together with the key bundle that is sealed under them, all or nothing. When its answer gets
 * lost, the old Recovery Key may be dead and the new one not yet seen by anybody. So a new one is held from before it is
 * sent until it is shown, and whoever comes next first learns what became of it. Only then is anything new made.
 */
import type { CredentialsRetry } from '@orvane-tavra/web-core/accounts'
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import { sessionToken } from '../account/with-account-client.ts'
import { type App, update } from '../app.ts'
import { ServerUnreachable } from '../connection.ts'
import type { NewSecrets } from '../state.ts'
import { LockedMeanwhile, type Step } from '../steps.ts'
import { rememberUnconfirmed } from './unconfirmed-recovery-key.ts'

const OUTCOME_UNKNOWN =
  "The server's answer got lost, so the change may or may not have been saved. Try again to find out."

interface SecretsToRegister {
  password?: string
  recoveryKey?: string
  /** Sealed under them, one revision above the one that it replaces. */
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
    throw isOpen ? new ServerUnreachable(error, OUTCOME_UNKNOWN) : error
  }
  update(app, { newSecrets })
  keepKeyBundle(app, keyBundle)
}

/** Learns what became of the last new secrets, and answers them when they are in force. Fails while nobody can say. */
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

/** The newest that this device knows. */
export function currentKeyBundle({ state, unlocked }: App): KeyBundle {
  const keyBundle = state.get().remote.keyBundle ?? unlocked?.keyBundle
  if (!keyBundle) throw new LockedMeanwhile()
  return keyBundle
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
      // A refusal speaks for this attempt alone: what is stored tells about the one before.
      if (!(error instanceof Error && error.cause)) throw new ServerUnreachable(error, OUTCOME_UNKNOWN)
    }
  }
  return app.api.getKeyBundle()
}

/** Accounts repeat their last request by themselves, and say so when nobody answered. */
function isOutcomeOpen({ state }: App, error: unknown): boolean {
  const { code, status = 0 } = error as { code?: string; status?: number }
  return state.get().mode === 'accounts' ? code === 'credentials_outcome_unknown' : status < 400 || status >= 500
}

const retryOf = (error: unknown) => (error as { retry?: CredentialsRetry }).retry

function keepKeyBundle(app: App, keyBundle: KeyBundle) {
  update(app, { remote: { ...app.state.get().remote, keyBundle } })
}

/**
 * The load after every unlock.
 *
 * The vault is shown as soon as its items are there. If the account still lacks a vault of the person's own or their
 * sharing identity, these are made in the background. The session may need the vault password once more for that, so
 * the password is kept until then.
 */
import { ownVaultId, VaultKind } from '@orvane-tavra/web-core'
import type { VaultRecord } from '@orvane-tavra/web-core/records'
import { sentenceOf } from '../../lib/sentence-of.ts'
import { isInForce } from '../account/new-secrets.ts'
import { readRecoveryKeyNote } from '../account/recovery-key-note.ts'
import { armReunlock } from '../account/reunlock.ts'
import { type App, type Unlocked, update } from '../app.ts'
import { explain } from '../connection.ts'
import { LockedMeanwhile, type Step, stepsOf } from '../steps.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { personalVault, storeNewVault } from '../vaults/personal-vault.ts'

interface LoadOptions {
  /** Kept for a session without raw keys, which may need it once more. */
  password?: string
  /** A vault that was just made and isn't stored yet. */
  newVault?: VaultRecord
}

/** Loads the vault once for each unlock, and again after a failure. */
export async function loadUnlockedVault(app: App, step: Step, options: LoadOptions = {}): Promise<void> {
  const { unlocked } = app
  if (!unlocked) throw new LockedMeanwhile()
  unlocked.load ??= load(app, step, unlocked, options)
  return unlocked.load
}

async function load(app: App, step: Step, unlocked: Unlocked, { password, newVault }: LoadOptions): Promise<void> {
  const reunlock = password === undefined ? null : armReunlock(app, unlocked.session, password)
  try {
    if (newVault) await step(storeNewVault(app, unlocked.session, newVault))
    await step(refreshVault(app))
    readRecoveryKeyNote(app)
  } catch (error) {
    unlocked.load = undefined
    reunlock?.disarm()
    throw error
  }
  const completion = completeInBackground(app, unlocked).finally(() => reunlock?.disarm())
  // Without a vault of their own the person could save nothing, so the unlock waits for it.
  if (!personalVault(app)) await step(completion)
}

/** Loads and shows the vault that was just unlocked. Locks it again if that fails. */
export async function showUnlockedVault(app: App, step: Step, password?: string): Promise<void> {
  const { unlocked } = app
  try {
    await loadUnlockedVault(app, step, { password })
  } catch (error) {
    unlocked?.session.lock()
    if (app.unlocked === unlocked) app.unlocked = null
    throw error
  }
  enterVault(app)
}

/** Goes on to the open vault, or first to a new Recovery Key that its owner has not seen yet. */
export function enterVault(app: App, newVaultPassword?: string): void {
  const { newSecrets, remote } = app.state.get()
  if (newSecrets?.recoveryKey && isInForce(newSecrets, remote.keyBundle)) {
    const { recoveryKey, keyBundle } = newSecrets
    const kit = { recoveryKey, keyBundle, newVaultPassword }
    update(app, { newSecrets: null, place: { view: 'recovery-kit', kit } })
  } else {
    update(app, { place: { view: 'unlocked' } })
  }
}

/** Never fails. Shows an error on the error line, and tries again with the next refresh or unlock. */
function completeInBackground(app: App, unlocked: Unlocked): Promise<void> {
  const isComplete = app.state.get().open.sharingIdentity !== null
  if (isComplete || wouldAskForPassword(app, unlocked)) return Promise.resolve()
  // Two runs at a time would make two sharing identities.
  unlocked.completion ??= complete(app, stepsOf(app), unlocked)
    .catch((error) => {
      if (error instanceof LockedMeanwhile) return
      unlocked.load = undefined
      update(app, { error: explain(error, sentenceOf) })
      atNextRefresh(app, () => completeInBackground(app, unlocked))
    })
    .finally(() => {
      unlocked.completion = undefined
    })
  return unlocked.completion
}

/** Loads the code for this only when it is needed, since all the code of sharing comes with it. */
async function complete(app: App, step: Step, { session }: Unlocked): Promise<void> {
  const { completeAccount } = await step(import('./complete-account.ts'))
  await completeAccount(app, step, session)
}

/** Making a vault takes raw keys, and those take the password. Nobody is asked for that without a reason they know. */
function wouldAskForPassword(app: App, { session, reunlock }: Unlocked): boolean {
  if (session.adapterKind === 'js' || reunlock?.armed) return false
  return !personalVault(app) || ownVaultId(session.vaultIds(), VaultKind.system) === null
}

function atNextRefresh({ state }: App, work: () => unknown): void {
  const { remote, generation } = state.get()
  const stop = state.subscribe(() => {
    const now = state.get()
    if (now.remote === remote) return
    stop()
    if (now.generation === generation) work()
  })
}

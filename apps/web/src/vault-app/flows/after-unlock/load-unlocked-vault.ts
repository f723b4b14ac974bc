/**
 * The load after every unlock.
 *
 * The vault is shown as soon as its items are there. What is still missing for the account to be complete follows behind
 * the open vault: a vault of the person's own, should there be none, and their sharing identity. It may take the vault
 * password once more, so that stays at hand until then.
 */
import { ownVaultId, VaultKind } from '@orvane-tavra/web-core'
import type { VaultRecord } from '@orvane-tavra/web-core/records'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import { type App, type Unlocked, update } from '../../app.ts'
import { explain } from '../../connection.ts'
import { personalVault, storeNewVault } from '../../personal-vault.ts'
import { refreshVault } from '../../refresh/refresh-vault.ts'
import { armReunlock } from '../../reunlock.ts'
import { LockedMeanwhile, type Step, stepsOf } from '../../steps.ts'
import { isInForce } from '../new-secrets.ts'

interface LoadOptions {
  /** For a session without raw keys. */
  password?: string
  /** Just made, and not stored yet. */
  newVault?: VaultRecord
}

/** Once for each unlock, and again after a failure. */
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
  } catch (error) {
    unlocked.load = undefined
    reunlock?.disarm()
    throw error
  }
  const completion = completeBehind(app, unlocked).finally(() => reunlock?.disarm())
  // Without a vault of their own the person could save nothing.
  if (!personalVault(app.state.get().remote)) await step(completion)
}

/** Loads the vault that was just opened and shows it, or leaves it locked. */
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

/** Never fails. What doesn't succeed is on the error line, and tried again with the next refresh or unlock. */
function completeBehind(app: App, unlocked: Unlocked): Promise<void> {
  const isComplete = app.state.get().open.sharingIdentity !== null
  if (isComplete || wouldAskForPassword(app, unlocked)) return Promise.resolve()
  // Twice at a time would make two identities.
  unlocked.completion ??= complete(app, stepsOf(app), unlocked)
    .catch((error) => {
      if (error instanceof LockedMeanwhile) return
      unlocked.load = undefined
      update(app, { error: explain(error, sentenceOf) })
      atNextRefresh(app, () => completeBehind(app, unlocked))
    })
    .finally(() => {
      unlocked.completion = undefined
    })
  return unlocked.completion
}

/** A piece of its own: it brings all of sharing along. */
async function complete(app: App, step: Step, { session }: Unlocked): Promise<void> {
  const { completeAccount } = await step(import('./complete-account.ts'))
  await completeAccount(app, step, session)
}

/** To make a vault takes raw keys. Nobody is asked for their password without having asked for anything themselves. */
function wouldAskForPassword(app: App, { session, reunlock }: Unlocked): boolean {
  if (session.adapterKind === 'js' || reunlock?.armed) return false
  return !personalVault(app.state.get().remote) || ownVaultId(session.vaultIds(), VaultKind.system) === null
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

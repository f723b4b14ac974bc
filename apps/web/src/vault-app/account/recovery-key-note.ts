/**
 * What all devices of a person know of their Recovery Key: which one they have confirmed last.
 *
 * A small item in the account's system vault names that key by the nonce of its envelope. It is empty until a key of a new
 * vault is confirmed, and names an older key when a newer one never was. An account from before there were such notes gets
 * one with its next Recovery Key. Two devices may write a note each at the same moment: the key is confirmed if any of them
 * names it.
 */
import { type DecryptedItem, isVaultOfKind, ownVaultId, VaultKind } from '@orvane-tavra/web-core'
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import type { App } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { LockedMeanwhile, type Step, stepsOf } from '../steps.ts'
import { showWritten } from '../sync/refresh-vault.ts'
import { recoveryKeyState, rememberConfirmed, rememberUnconfirmed } from './unconfirmed-recovery-key.ts'

const RECOVERY_KEY_NOTE_TYPE = '__recovery_key'

const nonceOf = ({ recoveryWrappedUserKey }: KeyBundle) => recoveryWrappedUserKey.nonce

/** Somebody else may write into other vaults, so only a note in the system vault counts. */
const isNote = ({ record, payload }: DecryptedItem) =>
  payload.type === RECOVERY_KEY_NOTE_TYPE && isVaultOfKind(record.vaultId, VaultKind.system)

/** Reads what other devices have written. Older data of the server would speak of an older key, so it tells nothing. */
export function readRecoveryKeyNote(app: App): void {
  const { remote, open } = app.state.get()
  const notes = open.items.filter(isNote)
  const { keyBundle } = remote
  if (!keyBundle || open.staleWarning || notes.length === 0) return
  if (notes.some(({ payload }) => payload.confirmed === nonceOf(keyBundle))) rememberConfirmed(keyBundle)
  else if (recoveryKeyState(keyBundle) === 'unknown') rememberUnconfirmed(keyBundle)
}

/**
 * Writes what only this browser knows. Nobody has to wait for it: what fails is written after the next unlock. While there
 * is no system vault it does nothing, and whoever makes that vault calls it again.
 */
export async function writeRecoveryKeyNote(app: App, step = stepsOf(app)): Promise<void> {
  const { remote, open } = app.state.get()
  const { keyBundle } = remote
  if (!keyBundle || open.staleWarning) return
  const known = recoveryKeyState(keyBundle)
  const confirmed = known === 'confirmed' ? nonceOf(keyBundle) : ''
  const notes = open.items.filter(isNote)
  // A note that names another key says by itself that the newest isn't confirmed.
  const isSaid = notes.some(({ payload }) => !confirmed || payload.confirmed === confirmed)
  if (known === 'unknown' || isSaid) return
  try {
    await store(app, step, notes[0], { type: RECOVERY_KEY_NOTE_TYPE, version: 1, confirmed })
  } catch (error) {
    if (error instanceof LockedMeanwhile) throw error
  }
}

async function store(app: App, step: Step, note: DecryptedItem | undefined, payload: object): Promise<void> {
  const session = heldSession(app)
  const vaultId = ownVaultId(session.vaultIds(), VaultKind.system)
  if (!vaultId) return
  const sealing = note
    ? session.updateItem(note.record, payload)
    : session.createItem(vaultId, crypto.randomUUID(), payload)
  const record = await step(sealing)
  await step(app.api.putItem(record, note?.record.revision))
  await step(showWritten(app, [record]))
}

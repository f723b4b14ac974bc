/**
 * Everything that the web vault shows, as one value.
 *
 * What a view needs for itself, typed secrets above all, lies in its `Place` and goes when the person leaves the place.
 * What the open vault holds lies in `open`. A lock starts again from `initialState` and keeps only the values that
 * `closeVault` names, so a new field can't stay behind by mistake.
 */

import { DEFAULT_IDLE_SECONDS, type ServerChoice } from '@orvane-tavra/desktop-bridge'
import { type DecryptedItem, reduceSyncChanges, type SyncState } from '@orvane-tavra/web-core'
import type { CredentialsRetry } from '@orvane-tavra/web-core/accounts'
import type { IncomingVaultShare, ItemShare, KeyBundle } from '@orvane-tavra/web-core/records'
import type { PrivateSharingIdentity } from '@orvane-tavra/web-core/sharing'
import { ALL_ITEMS, type ListFilter, type NewItemType } from '../lib/places.ts'
import type { ShareTarget } from '../lib/sharing-views.ts'
import type { EditorState } from '../screens/editor/editor-state.ts'

export interface AppState {
  /** The server either has accounts, and every lock signs out, or knows everybody by one development token. */
  mode: 'accounts' | 'dev-token'
  place: Place
  /** Rises whenever the vault closes. All screens are then built anew, so that none keeps what was typed into it. */
  generation: number
  /** The one error line. The screens before the unlock show it themselves, the open vault as a banner. */
  error: string
  /** The newest records of the change feed, still sealed. */
  remote: SyncState
  account: { accountId: string; email: string } | null
  newSecrets: NewSecrets | null
  open: OpenVault
  /** Set inside the desktop window only. */
  serverChoice: ServerChoice | null
  autoLockSeconds: number
}

export type Place =
  | { view: 'loading' | 'error' | 'server-choice' | 'signin' | 'signup' | 'locked' | 'recover' | 'unlocked' }
  | { view: 'setup'; step: 'welcome' | 'create'; kit?: RecoveryKit }
  | { view: 'two-step-signin'; email: string; challengeToken: string; secret: TypedSecret | null }
  | { view: 'recovery-kit'; kit: RecoveryKit }

export type View = Place['view']

/** What the person typed before the server asked for a code. Needed once the code is accepted, then forgotten. */
type TypedSecret = { password: string } | { recoveryKey: string; newPassword: string }

interface RecoveryKit {
  recoveryKey: string
  /** The key bundle that this Recovery Key opens. Another tab may have made a newer Recovery Key since. */
  keyBundle: KeyBundle
  /** Only right after a new vault was made: its password, which the person may still go back and change. */
  newVaultPassword?: string
}

/** What is on screen while the vault is open. */
export interface OpenVault {
  /** Opened items of the person's own vaults, including those that the app keeps for itself. */
  items: DecryptedItem[]
  deletedItemIds: readonly string[]
  /** Items of the person that this device can't open. */
  unreadableCount: number
  /** The id of the open panel or item. */
  panel: string | null
  /** The item as it was when its editor opened: what another device writes meanwhile must not be overwritten. */
  editing: (EditorText & { item: DecryptedItem; isRotating: boolean; isForCode?: boolean }) | null
  /** The new item that was begun last. Its record gets the same id. */
  newItem: EditorText & { type: NewItemType }
  /** What an earlier editor has left unsaved, until the person goes on with it or discards it. */
  keptTexts: readonly { id: string; title: string; isNew: boolean; typedAt: string }[]
  /** The open place holds something that the person would lose, or lose sight of, by leaving. */
  isUnsaved: boolean
  /** Where the person wants to go from such a place. They get there once they agree to leave. */
  leavingFor: Partial<OpenVault> | null
  /** An import or a restore is under way. It ends with the page. */
  isAddingItems: boolean
  filter: ListFilter
  query: string
  notice: string
  staleWarning: string
  /** The server withholds sharing keys of other people that the person has confirmed. */
  arePinsStale: boolean
  toast: string
  sharingIdentity: PrivateSharingIdentity | null
  shareTarget: ShareTarget | null
  comparing: ConflictPair | null
  isPaletteOpen: boolean
  /** Set while a security change waits for the vault password. */
  passwordRequestId: string | null
  incomingShares: readonly (IncomingVaultShare | ItemShare)[]
  /** How many questions of agents wait for the person. */
  waitingQuestions: number
}

interface EditorText {
  /** What is typed into the editor is kept under this id. */
  id: string
  /** What the editor starts with when the person goes on with a text that was kept. */
  typed?: EditorState
}

export interface ConflictPair {
  current: DecryptedItem
  copy: DecryptedItem
}

/** A new password or Recovery Key from the moment it is sent until its owner knows what became of it. */
export interface NewSecrets {
  /** Not shown yet. */
  recoveryKey?: string
  /** The key bundle that is sealed under them. The server stores all of it or nothing. */
  keyBundle: KeyBundle
  isUnderWay: boolean
  /** Repeats the request whose answer was lost, to find out whether they were saved. */
  retry?: CredentialsRetry
}

const nothingStored = (): SyncState => reduceSyncChanges({}, [])

export const nothingOpen: OpenVault = {
  items: [],
  deletedItemIds: [],
  unreadableCount: 0,
  panel: null,
  editing: null,
  newItem: { id: '', type: 'login' },
  keptTexts: [],
  isUnsaved: false,
  leavingFor: null,
  isAddingItems: false,
  filter: ALL_ITEMS,
  query: '',
  notice: '',
  staleWarning: '',
  arePinsStale: false,
  toast: '',
  sharingIdentity: null,
  shareTarget: null,
  comparing: null,
  isPaletteOpen: false,
  passwordRequestId: null,
  incomingShares: [],
  waitingQuestions: 0,
}

/** Whether the vault is on this computer alone, in the desktop app. */
export const isLocalVault = ({ serverChoice }: AppState): boolean => serverChoice?.mode === 'local'

export const initialState = (): AppState => ({
  mode: 'dev-token',
  place: { view: 'loading' },
  generation: 0,
  error: '',
  remote: nothingStored(),
  account: null,
  newSecrets: null,
  open: nothingOpen,
  serverChoice: null,
  autoLockSeconds: DEFAULT_IDLE_SECONDS,
})

/** The views of Shield, and what the frame around them has for each. */
import type { ConnectedApp, ShieldRequest, ShieldTicket } from '@orvane-tavra/desktop-bridge'
import type { DecryptedItem } from '@orvane-tavra/web-core'
import type { Dispatch, SetStateAction } from 'react'
import type { KeyFlows } from '../keys/key-choice.ts'
import type { ShieldGateway } from '../model/shield-gateway.ts'
import type { CloudPart, ShieldSnapshot } from '../model/shield-snapshot.ts'
import type { VaultKeys } from '../pieces/vault-keys.ts'
import type { NoticeEvent } from './notice.ts'

export type ShieldView =
  'status' | 'turnon' | 'connect' | 'apps' | 'ticket' | 'keys' | 'activity' | 'access' | 'cloud' | 'browser'

/** A view's props name what it needs of this: `Pick<ViewProps, 'data' | 'now' | 'go'>`. */
export interface ViewProps {
  /**
   * What the desktop app says of the apps on this computer. While its vault is locked, `apps`, `activity` and `providerKeys`
   * can be null: nothing is known of them until the owner unlocks.
   */
  data: ShieldSnapshot
  /** What it says of agents elsewhere. Null like the same of `data`. */
  cloud: CloudPart
  /** The time to compute with, in milliseconds. */
  now: number
  gateway: ShieldGateway
  /** The vault's items as they are open in this page. */
  items: readonly DecryptedItem[]

  /** Shows another view. Back leads here again. */
  go: (view: ShieldView) => void
  /**
   * Runs something that changes Shield, and reads everything anew after it. A failure is shown above the view, so this never
   * rejects: a view that needs the outcome looks at it inside of the action.
   */
  run: (action: () => Promise<unknown>) => Promise<void>
  /** Changes the notice above the view directly. */
  report: (event: NoticeEvent) => void
  /** Opens the window in which the owner unlocks the desktop app's vault. Absent where there is none. */
  unlock: (() => void) | undefined
  /** Absent where there is no vault from which Shield could get a key. */
  keyFlows: KeyFlows | undefined

  /** Shows what one app may use, by the id of its ticket. */
  openTicket: (ticketId: string) => void
  /** The ticket that the ticket editor shows, or null for the first. */
  ticketId: string | null
  setTicketId: Dispatch<SetStateAction<string | null>>
  /** Asks the owner what an app waits for. */
  openRequest: (request: ShieldRequest) => void

  /** With the tickets of agents elsewhere. Null like `data.apps`. */
  allApps: readonly ShieldTicket[] | null
  /** For each provider the one key that Shield uses. */
  vaultKeys: VaultKeys
  /** An app that has just been connected, to begin with its last step. */
  initialConnected: (ConnectedApp & { app: string }) | undefined
  /** Leaves the introduction for the other half of the agents panel. */
  onNotNow: (() => void) | undefined
}

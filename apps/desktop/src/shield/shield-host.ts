/**
 * The host of Shield, through which AI apps on this computer use the owner's keys.
 *
 * `main.ts` hands the function that makes it to `start-desktop.ts`. Without one, the app is a vault alone.
 */
import type { RowsStore } from '@orvane-tavra/durable-rows'
import type { GatewayConfigLauncher } from '../app-settings/launcher/gateway-config-launcher.ts'
import type { createKeyGateway } from '../gateway/key-gateway.ts'
import type { CloudEndReason } from '../lock/desktop-lock.ts'
import type { Sender } from '../runtime/desktop-runtime.ts'
import type { BrowserOptions, CloudOptions } from '../vault-runtime/vault-runtime.ts'

export interface ShieldHost {
  /** What the page may call, by its name. */
  readonly contract: Readonly<Record<string, unknown>>
  /** Takes what the unlock window sends. */
  dispatchUnlock(event: Sender, command: string, input: unknown): Promise<{ status: string }>
  /** Locks at once and waits for nothing. */
  lock(): unknown
  /** Ends every cloud ticket. */
  endCloud?(reason: CloudEndReason): unknown
  close(): Promise<unknown>
}

export interface ShieldHostOptions {
  /** The folder of all that the host stores. */
  dataDir: string
  /** The vault server that the window works with now. */
  getOrigin(): string
  loadCore: typeof loadCore
  /** Writes the settings of AI apps. */
  launcher: GatewayConfigLauncher
  /** Opens the unlock window, and completes when it is closed for any reason. */
  promptUnlock(): Promise<void>
  isUnlockSender(event: Sender): boolean
  /** Sends requests to the vault server. */
  fetchImpl?: (url: string, init: RequestInit) => Promise<Response>
  /** Without it there are no cloud tickets. */
  cloud?: Omit<CloudOptions, 'installId'> & {
    /** Whether the owner has switched cloud tickets on. */
    enabled: boolean
    /** Cloud tickets need a vault server that others can reach. */
    allowed(): boolean
  }
  /** The browser in which agents elsewhere work. It needs cloud tickets, and without its windows there is none. */
  browser?: Partial<Pick<BrowserOptions, 'driverFactory'>>
  gatewayFactory?: typeof createKeyGateway
  /** Opens the file of a store. */
  makeStore?: (file: string) => RowsStore
  clock?: () => number
}

export type VaultCore = Awaited<ReturnType<typeof loadCore>>

/** The client of the vault. Only Shield needs it here, so it is loaded for its first use. */
export async function loadCore() {
  const [{ AccountClient }, { OrvaneTavraApi }, { unlockVault }] = await Promise.all([
    import('@orvane-tavra/web-core/accounts'),
    import('@orvane-tavra/web-core/api'),
    import('@orvane-tavra/web-core/vault'),
  ])
  return { AccountClient, OrvaneTavraApi, unlockVault }
}

import type { FlowPolicy } from '@orvane-tavra/desktop-bridge'
import type { GatewayConfigLauncher } from '../app-settings/launcher/gateway-config-launcher.ts'
import type { GatewayApp, KeyProvider } from '../gateway/apps-and-providers.ts'
import type { GatewayConnectionPolicy } from '../gateway/connections/connection-policy.ts'
import type { createDesktopVaultRuntime } from '../vault-runtime/vault-runtime.ts'
import type { ShieldSettings } from './settings/shield-settings.ts'

export type VaultRuntime = ReturnType<typeof createDesktopVaultRuntime>

/** An owner whose vault was unlocked when this was made. Every wait may bring a lock, or another server. */
export interface UnlockedOwner {
  ownerId: string
  runtime: VaultRuntime
  /** Whether there was no lock since then. */
  isCurrent(): boolean
}

export type CloudOffer = 'on' | 'off' | 'elsewhere'

/** What the methods of Shield's host share. */
export interface ShieldParts {
  settings: ShieldSettings
  launcher: GatewayConfigLauncher
  clock(): number
  /** Whether there are cloud tickets now. `elsewhere`: only with a vault server that the relay can ask. */
  cloudOffer(): CloudOffer
  /** Tells this install from the owner's others. Refuses when that can't be read, and then no ticket may be made. */
  installId(): Promise<string>
  /** No connection from before this time is alive, in milliseconds. */
  bootTime: number
  /** The runtime for the server that is chosen now. Builds none. */
  runtime(): VaultRuntime | null
  /** Returns the owner whose vault is unlocked now. Asks nobody. */
  unlockedOwner(): UnlockedOwner | null
  /** The owner whose vault is unlocked, or was the last to be. After a sign-out there is none. */
  lastOwner(): string | null
  /** Returns the owner, whom it asks to unlock the vault if need be. Refuses when it stays locked. */
  requireUnlocked(): Promise<UnlockedOwner>
  /**
   * Runs one of these at a time: connect, renew, choose another key. Each has to read the owner's settings in its turn, or
   * else an app is connected with the key of before.
   */
  inTurn<Answer>(work: () => Promise<Answer>): Promise<Answer>
  /**
   * Connects an app at the gateway and writes its settings file, in a turn. The flow policy holds from the app's first call
   * on, which may come before this answers; whoever renews a ticket stores it for the new connection.
   */
  connectApp(
    owner: UnlockedOwner,
    policy: GatewayConnectionPolicy,
    options: { backup: boolean; flowPolicy?: FlowPolicy },
  ): Promise<{ id: string }>
  /** Puts providers that a connected app may use from now on into its settings, in a turn. It keeps its token. */
  addProviders(app: GatewayApp, providers: readonly KeyProvider[]): Promise<void>
  /** Lets a stored flow policy take effect, unless a later one has. */
  publishFlowPolicy(connectionId: string, policy: FlowPolicy): void
}

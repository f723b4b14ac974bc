/** The methods of Shield's host for connected apps: what they may use, what they have used, and how they are connected. */
import type { ShieldCall, ShieldGatewayMethods } from '@orvane-tavra/desktop-bridge'
import { GATEWAY_APPS, PROVIDER_IDS } from '../../gateway/apps-and-providers.ts'
import type { ProviderItems } from '../../gateway/connections/connection-policy.ts'
import { cloudTicketView } from '../cloud/cloud-ticket-view.ts'
import { assertProvider, connectableApp } from '../page-input.ts'
import { isOfCloud, nothingSet, type OwnerSettings } from '../settings/shield-settings.ts'
import type { ShieldParts } from '../shield-parts.ts'
import { createAppConnector } from './app-connector.ts'
import { keysFor, providersIn } from './app-keys.ts'
import { callView } from './call-view.ts'
import { configPreview } from './config-preview.ts'
import { createTicketChanges } from './ticket-changes.ts'
import { ticketView, warningsAbout } from './ticket-view.ts'

/** Stands in a preview while the gateway has no address. */
const SOME_ADDRESS = 'http://127.0.0.1:49152'

/** `explain` may know better why a call ended than the record of calls does. */
export function createTicketMethods(parts: ShieldParts, explain: (call: ShieldCall) => ShieldCall) {
  const { settings, launcher, bootTime, clock } = parts

  /** Reads the settings of the owner who is there or was there last. While they are read, that may become another one. */
  async function readLastOwner(): Promise<OwnerSettings & { ownerId: string | null }> {
    const ownerId = parts.lastOwner()
    const stored = ownerId ? await settings.readOwner(ownerId) : nothingSet()
    return parts.lastOwner() === ownerId ? { ownerId, ...stored } : readLastOwner()
  }

  /** While they aren't, cloud tickets and their calls stay out of sight. */
  const isCloudOffered = () => parts.cloudOffer() === 'on'

  async function apps() {
    const { ownerId, tickets } = await readLastOwner()
    const runtime = parts.runtime()
    if (!ownerId || !runtime) return []
    const isLocked = !parts.unlockedOwner()
    const connections = runtime.keys.apps().filter(({ revoked }) => !revoked)
    return tickets.flatMap((ticket) => {
      if (isOfCloud(ticket)) return isCloudOffered() ? cloudTicketView(ticket, { runtime, ownerId, now: clock() }) : []
      const connection = connections.find(({ id }) => id === ticket.id)
      const use = { cap: runtime.capOf(ownerId, ticket.app), usedToday: runtime.usedToday(ownerId, ticket.app) }
      const view = ticketView(ticket, { connection, isLocked, ...use, bootTime })
      return { ...view, ...warningsAbout(ticket.app, launcher) }
    })
  }

  async function activity() {
    const calls = parts.unlockedOwner()?.runtime.keys.activity() ?? []
    return calls.filter(({ app }) => app !== 'cloud' || isCloudOffered()).map((call) => explain(callView(call)))
  }

  async function providerKeys() {
    const keys = (await readLastOwner()).providerKeys
    return Object.fromEntries(PROVIDER_IDS.map((provider) => [provider, keys[provider] ?? null]))
  }

  async function detectApps() {
    return Object.fromEntries(GATEWAY_APPS.map((app) => [app, launcher.detect(app) ? 'found' : 'missing'] as const))
  }

  async function previewConfig(appId: unknown, provider?: unknown) {
    const app = connectableApp(appId, launcher)
    const usable = keysFor(app, await previewedKeys(provider))
    return { file: launcher.paths[app], text: configPreview(app, providersIn(usable), await gatewayAddress()) }
  }

  async function previewedKeys(provider: unknown): Promise<ProviderItems> {
    if (provider === undefined || provider === null) return (await readLastOwner()).providerKeys
    assertProvider(provider)
    // A new key is only saved when the app is connected.
    return { [provider]: 'a key to come' }
  }

  /** A locked vault has no gateway to call, and a preview mustn't open its port. */
  async function gatewayAddress(): Promise<string> {
    const keys = parts.unlockedOwner()?.runtime.keys
    return keys ? keys.listen().catch(() => SOME_ADDRESS) : SOME_ADDRESS
  }

  return {
    apps,
    activity,
    /** No call ever waits for the owner. */
    pending: async () => [],
    providerKeys,
    detectApps,
    previewConfig,
    ...createAppConnector(parts),
    ...createTicketChanges(parts),
  } satisfies Partial<ShieldGatewayMethods>
}

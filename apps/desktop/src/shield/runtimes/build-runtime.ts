import type { RowsStore, Transact } from '@orvane-tavra/durable-rows'
import type { KeyProvider } from '../../gateway/apps-and-providers.ts'
import type { AppConfig } from '../../gateway/controller/key-gateway-controller.ts'
import type { FlowPolicySettings } from '../../gateway/requests/flow-check.ts'
import type { GatewayListener } from '../../gateway/requests/gateway-listener.ts'
import type { KeyUse } from '../../lending/lending-vault.ts'
import { readWatermark } from '../../vault/freshness/watermark-rows.ts'
import { finishProofElsewhere } from '../../vault/session/password-work.ts'
import { createDesktopVaultFetch } from '../../vault/transport/desktop-vault-fetch.ts'
import { type BrowserOptions, createDesktopVaultRuntime } from '../../vault-runtime/vault-runtime.ts'
import { type LocalRecord, unusableRecord } from '../sentences/local-records.ts'
import type { ShieldHostOptions, VaultCore } from '../shield-host.ts'
import type { VaultRuntime } from '../shield-parts.ts'
import { closeQuietly } from './vault-runtimes.ts'

interface BuildOptions
  extends Pick<ShieldHostOptions, 'fetchImpl' | 'isUnlockSender' | 'gatewayFactory' | 'clock' | 'cloud'> {
  core: VaultCore
  /** Where AI apps call. It outlives the runtime. */
  listener: GatewayListener
  isCloudOffered(): boolean
  /** Absent while there is no agent browser. */
  browser: BrowserOptions | undefined
  /** Tells this install from the owner's others. */
  installId(): Promise<string>
  storeOf(name: string): RowsStore
  flowPolicy(connectionId: string): FlowPolicySettings
  /** Writes an app's settings. */
  writeConfig(runtime: VaultRuntime, config: AppConfig): unknown
}

/** Makes the vault for a server, with records that are read anew. It is locked. */
export async function buildRuntime(origin: string, options: BuildOptions): Promise<VaultRuntime> {
  const { core, fetchImpl, isUnlockSender, gatewayFactory, clock, storeOf, flowPolicy, writeConfig } = options
  const { cloud, browser, isCloudOffered, installId, listener } = options
  const { AccountClient, OrvaneTavraApi, unlockVault } = core
  const address = transportAddress(origin)
  const transport = createDesktopVaultFetch({ origin: address, fetchImpl })
  const server = { baseUrl: address, fetchImpl: transport }
  const runtime: VaultRuntime = createDesktopVaultRuntime({
    accounts: new AccountClient({ ...server, finishProof: finishProofElsewhere }),
    makeApi: ({ sessionToken: token, accountId: userId }) => new OrvaneTavraApi({ ...server, token, userId }),
    unlockVault,
    // No item is entered or shown through this vault: the window has its own. So there are no writes to remember, either.
    nativeDialog: { prompt: () => Promise.reject(new Error('unavailable')), cancel() {} },
    authorizeItem: () => false,
    mutationTransact: withoutFile,
    budgetTransact: storeOf('budget'),
    auditTransact: storeOf('audit'),
    freshnessTransact: storeOf('freshness'),
    authorizeUse: (use) =>
      use.app === 'cloud' ? isCloudOffered() && isTicketLive(runtime, use) : isConnected(runtime, use),
    configWriter: (config) => writeConfig(runtime, config),
    flowPolicy,
    isTrustedSender: isUnlockSender,
    cancelTransport: transport.cancelAll,
    gatewayFactory,
    listener,
    clock,
    ...(cloud && isCloudOffered() && { cloud: { ...cloud, installId }, browser }),
  })
  const record = await runtime.ready.then(() => findDamaged(storeOf), recordOf)
  if (record) {
    await closeQuietly(runtime)
    throw await unusableRecord(record, storeOf(record))
  }
  return runtime
}

/** Takes no rows: a damaged or full file would stop all of Shield, and nothing needs it. */
const withoutFile: Transact = async (change) => {
  if (change([]).length > 0) throw new Error('nothing is kept here')
  return { committed: true }
}

/** Names the record that has failed. */
function recordOf(failure: unknown): LocalRecord {
  return Object(failure).code === 'audit_storage_faulted' ? 'audit' : 'budget'
}

/** A sign-in would fail by this record, which is read only then, and blame the password. */
async function findDamaged(storeOf: BuildOptions['storeOf']): Promise<LocalRecord | null> {
  try {
    readWatermark(await storeOf('freshness').read())
    return null
  } catch {
    return 'freshness'
  }
}

/** Over plain HTTP, the vault is reached only by a number. Its owner may have typed "localhost", as `npm start` prints it. */
function transportAddress(origin: string): string {
  return origin.replace(/^http:\/\/localhost(?=:|$)/, 'http://127.0.0.1')
}

/** An agent elsewhere is lent the key that its ticket was issued with. */
function isTicketLive({ keys }: VaultRuntime, { connectionId, provider, itemId }: KeyUse): boolean {
  return keys.cloudAdmission?.isLive(connectionId, provider, itemId) === true
}

/** A key is lent only to an app that its owner has connected with exactly that key. */
function isConnected({ keys }: VaultRuntime, { connectionId, app, provider, itemId }: KeyUse): boolean {
  const connection = keys.apps().find(({ id }) => id === connectionId)
  if (!connection || connection.revoked || connection.app !== app) return false
  return connection.items[provider as KeyProvider] === itemId
}

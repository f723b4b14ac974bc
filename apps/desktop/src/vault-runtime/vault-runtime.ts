/**
 * The main process's own vault and all that uses it, for one vault server.
 *
 * It is built locked and starts nothing but the reading of its records. Whoever builds it holds narrow handles: the vault's
 * session and keys stay in here.
 */
import { setTimeout } from 'node:timers/promises'
import type { Transact } from '@orvane-tavra/durable-rows'
import { createCloudServerClient } from '@orvane-tavra/web-core/api'
import { type AgentBrowser, type AgentBrowserOptions, createAgentBrowser } from '../agent-browser/agent-browser.ts'
import type { BrowserGrantInput } from '../agent-browser/sessions/browser-grant.ts'
import { type CloudAdmission, createCloudAdmission } from '../cloud-tickets/admission/cloud-admission.ts'
import { type CloudTicketServiceOptions, createCloudTicketService } from '../cloud-tickets/cloud-ticket-service.ts'
import { createStopEpochReader } from '../cloud-tickets/stop-epoch/stop-epoch-reader.ts'
import { createGatewayAuditLedger } from '../gateway/audit/audit-ledger.ts'
import { createAsyncGatewayBudgetLedger } from '../gateway/budget/budget-ledger.ts'
import { type AppConfig, createKeyGatewayController } from '../gateway/controller/key-gateway-controller.ts'
import type { createKeyGateway, KeyGatewayOptions } from '../gateway/key-gateway.ts'
import { NOTHING_CHECKED } from '../gateway/requests/flow-check.ts'
import { utcDay } from '../gateway/utc-day.ts'
import type { Sender } from '../runtime/desktop-runtime.ts'
import { createDesktopVaultCommands } from '../vault/commands/desktop-vault-commands.ts'
import { createRenewableFreshness } from '../vault/freshness/vault-freshness.ts'
import { createDesktopVaultItems } from '../vault/items/desktop-vault-items.ts'
import type { AuthorizeItem } from '../vault/items/item-operation.ts'
import { createRenewableJournal } from '../vault/journal/mutation-journal.ts'
import { createSecureKeyPrompt, type NativeKeyDialog } from '../vault/key-prompt/secure-key-prompt.ts'
import { createMainGatewayVault, type VaultDependencies } from '../vault/session/main-gateway-vault.ts'

export interface VaultRuntimeOptions
  extends Pick<VaultDependencies, 'accounts' | 'makeApi' | 'unlockVault' | 'authorizeUse' | 'clock'> {
  nativeDialog: NativeKeyDialog
  /** Each over a file of its own. */
  budgetTransact: Transact
  auditTransact: Transact
  freshnessTransact: Transact
  mutationTransact: Transact
  authorizeItem: AuthorizeItem
  /** Writes an AI app's settings for a new connection. */
  configWriter: (config: AppConfig) => unknown
  /** Whether a message comes from the unlock window. */
  isTrustedSender: (event: Sender) => boolean
  /** Ends every request to the vault server that is under way. */
  cancelTransport?: () => void
  /** What the owner lets flow out through an app's connection. */
  flowPolicy?: KeyGatewayOptions['flowPolicy']
  gatewayFactory?: typeof createKeyGateway
  /** Keeps the port for AI apps when this runtime closes. */
  listener?: KeyGatewayOptions['listener']
  /** Without it there are no cloud tickets. */
  cloud?: CloudOptions
  /** Without it there is no agent browser. Agents come in by tickets there too, so it needs `cloud`. */
  browser?: BrowserOptions
}

export type CloudOptions = Pick<
  CloudTicketServiceOptions<unknown>,
  'relayHost' | 'copyProtected' | 'installId' | 'WebSocketImpl'
>

export type BrowserOptions = Pick<AgentBrowserOptions, 'driverFactory' | 'owner' | 'onChange'>

type CloudTickets = ReturnType<typeof createCloudTicketService<BrowserGrantInput>>

const LEDGER_BYTES = 2 ** 18

/** How long the end waits until the server has ended the owner's session. */
const LOGOUT_MS = 2000

export function createDesktopVaultRuntime(options: VaultRuntimeOptions) {
  assertDependencies(options)
  const { accounts, makeApi, unlockVault, authorizeUse, authorizeItem, isTrustedSender, clock = Date.now } = options
  const { configWriter, gatewayFactory, flowPolicy = () => NOTHING_CHECKED } = options
  const { nativeDialog, freshnessTransact, mutationTransact, cancelTransport = () => {} } = options

  const keyPrompt = createSecureKeyPrompt({ nativeDialog })
  const budgetLedger = createAsyncGatewayBudgetLedger({ transact: options.budgetTransact, maxBytes: LEDGER_BYTES })
  const auditLedger = createGatewayAuditLedger({ transact: options.auditTransact, maxBytes: LEDGER_BYTES })
  const mutationJournal = createRenewableJournal({ transact: mutationTransact })
  const freshness = createRenewableFreshness({ transact: freshnessTransact })
  const vault = createMainGatewayVault({
    accounts,
    makeApi,
    unlockVault,
    authorizeUse,
    authorizeLogin: (use) => browser?.authorizeLogin(use),
    clock,
    validateSnapshot: freshness.validateSnapshot,
    onLock: endUses,
  })
  const server = createCloudServerClient((use) => vault.withOwner(({ api }) => use(api)))
  /** One for both kinds of tickets, since the server limits how often an account asks. */
  const stopEpoch = createStopEpochReader(server)
  const stopParts = { epoch: stopEpoch, onEpochMoved: () => cloud?.endStopped() }
  const keys = createKeyGatewayController<CloudAdmission>({
    vault,
    budgetLedger,
    auditLedger,
    configWriter,
    flowPolicy,
    listener: options.listener,
    ...(gatewayFactory && { gatewayFactory }),
    ...(options.cloud && { makeCloudAdmission: (parts) => createCloudAdmission({ ...parts, ...stopParts }) }),
  })
  const browser: AgentBrowser | null =
    options.cloud && options.browser ? createAgentBrowser({ ...options.browser, ...stopParts, vault, clock }) : null
  const cloud: CloudTickets | null =
    options.cloud && keys.cloudAdmission
      ? createCloudTicketService({
          ...options.cloud,
          server,
          stopEpoch,
          admission: keys.cloudAdmission,
          browser: browser?.admission,
          isUnlocked: vault.isUnlocked,
          clock,
        })
      : null
  const items = createDesktopVaultItems({
    mutationJournal,
    acknowledgeRecord: freshness.acknowledgeRecord,
    authorizeItem,
    withOwner: vault.withOwner,
    nativePrompt: keyPrompt.prompt,
  })
  let isUseless = false
  const commands = createDesktopVaultCommands({
    vault,
    items,
    isTrustedSender: (event) => !isUseless && isTrustedSender(event),
  })

  /** Ends what a lock of the vault has to take along. */
  function endUses() {
    const stopListener = () => void keys.stopListener().catch(() => {})
    runAll([() => cloud?.suspend(), keyPrompt.cancel, cancelTransport, keys.invalidateUses, stopListener])
  }

  /** Locks all that can use the owner's secrets. */
  function lock() {
    runAll([vault.lock, endUses])
  }

  const ready = Promise.all([budgetLedger.ready, auditLedger.ready, mutationJournal.ready]).then(() => true as const)
  // Without its records nobody can sign in here: a new runtime has to read the files again.
  ready.catch(() => {
    isUseless = true
    lock()
  })

  return Object.freeze({
    commands,
    keys,
    /** Cloud tickets, or null without them. A lock suspends them, and whoever unlocks the vault has to call `resume`. */
    cloud,
    /** The sessions of the agent browser and what is recorded of them, or null without it. */
    browser,
    /** Fails when the local records can't be used. The runtime is useless then. */
    ready,
    lock,
    describeProviderItem: vault.describeApiSecret,
    /** Returns what an app may use a day, whichever of its connections it uses. */
    capOf: budgetLedger.cap,
    /** Returns an app's calls of today, or what it has spent. */
    usedToday: (ownerId: string, app: string) => budgetLedger.used(ownerId, app, utcDay(clock())),
    /** Returns what a cloud ticket has spent, and its limits. */
    cloudUsage: (ownerId: string, ticketId: string) => budgetLedger.cloudView(ownerId, ticketId, utcDay(clock())),
    /** Locks, and waits for the server. Otherwise each end of the app would leave a device in the owner's list. */
    async close(): Promise<void> {
      lock()
      cloud?.close()
      const loggedOut = Promise.race([vault.loggedOut(), setTimeout(LOGOUT_MS, undefined, { ref: false })])
      await Promise.all([keys.close(), loggedOut])
    },
    /** Whether its records can't be used any more, because the disk was full for example. Another runtime reads them anew. */
    get isUseless() {
      return isUseless || budgetLedger.faulted || auditLedger.faulted
    },
    get state() {
      return { unlocked: vault.isUnlocked(), context: vault.context() }
    },
  })
}

/** Runs every step, whatever becomes of the others. */
function runAll(steps: readonly (() => unknown)[]) {
  for (const step of steps) {
    try {
      step()
    } catch {
      // The lock goes on.
    }
  }
}

function assertDependencies(options: VaultRuntimeOptions) {
  const { accounts, cancelTransport = () => {} } = options
  const needed = [
    options.makeApi,
    options.unlockVault,
    options.budgetTransact,
    options.auditTransact,
    options.freshnessTransact,
    options.mutationTransact,
    options.authorizeItem,
    options.authorizeUse,
    options.configWriter,
    options.isTrustedSender,
    cancelTransport,
  ]
  if (!needed.every((part) => typeof part === 'function')) throw new TypeError('Trusted desktop dependencies required')
  if (typeof accounts?.login !== 'function' || typeof accounts.logout !== 'function') {
    throw new TypeError('Trusted account client required')
  }
}

/**
 * All that the main process's own vault consists of, for one vault server.
 *
 * It is built locked and starts nothing but the reading of its journal. Whoever builds it holds narrow handles: the vault's
 * session and keys stay in here.
 */
import { setTimeout } from 'node:timers/promises'
import type { Transact } from '@orvane-tavra/durable-rows'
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
  configWriter: (input: never) => unknown
  /** Whether a message comes from the unlock window. */
  isTrustedSender: (event: Sender) => boolean
  /** Ends every request to the vault server that is under way. */
  cancelTransport?: () => void
  /** For AI apps, cloud tickets and the agent browser, none of which is there yet. */
  flowPolicy?: unknown
  gatewayFactory?: unknown
  cloud?: unknown
  browser?: unknown
}

/** How long the end waits until the server has ended the owner's session. */
const LOGOUT_MS = 2000

export function createDesktopVaultRuntime(options: VaultRuntimeOptions) {
  assertDependencies(options)
  const { accounts, makeApi, unlockVault, authorizeUse, authorizeItem, isTrustedSender, clock } = options
  const { nativeDialog, freshnessTransact, mutationTransact, cancelTransport = () => {} } = options

  const keyPrompt = createSecureKeyPrompt({ nativeDialog })
  const mutationJournal = createRenewableJournal({ transact: mutationTransact })
  const freshness = createRenewableFreshness({ transact: freshnessTransact })
  const vault = createMainGatewayVault({
    accounts,
    makeApi,
    unlockVault,
    authorizeUse,
    clock,
    validateSnapshot: freshness.validateSnapshot,
    onLock: () => runAll([keyPrompt.cancel, cancelTransport]),
  })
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

  /** Locks all that can use the owner's secrets. */
  function lock() {
    runAll([vault.lock, keyPrompt.cancel, cancelTransport])
  }

  const { ready } = mutationJournal
  // Without its journal nobody can sign in here: a new runtime has to read the file again.
  ready.catch(() => {
    isUseless = true
    lock()
  })

  return Object.freeze({
    commands,
    /** AI apps reach no key yet. */
    keys: null,
    cloud: null,
    browser: null,
    /** Fails when the local records can't be used. The runtime is useless then. */
    ready,
    lock,
    describeProviderItem: vault.describeApiSecret,
    /** Locks, and waits for the server. Otherwise each end of the app would leave a device in the owner's list. */
    async close(): Promise<void> {
      lock()
      await Promise.race([vault.loggedOut(), setTimeout(LOGOUT_MS, undefined, { ref: false })])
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

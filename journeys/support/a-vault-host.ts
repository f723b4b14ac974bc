/*
 * Builds a Shield host whose vault runtime a test can use directly. The desktop app calls
 * `createShieldHost` with its options, and the first `promptUnlock` after that opens the runtime
 * and settles the `vault` promise. Later prompts reuse the same runtime. Tests pass `tester` as
 * the event of their commands, so that the runtime accepts them.
 */
import { join } from 'node:path'
import { createDurableRowsStore } from '@orvane-tavra/durable-rows'
import type { Sender } from '../../apps/desktop/src/runtime/desktop-runtime.ts'
import type { DesktopOptions } from '../../apps/desktop/src/start-desktop.ts'
import { finishProofElsewhere } from '../../apps/desktop/src/vault/session/password-work.ts'
import { createDesktopVaultFetch } from '../../apps/desktop/src/vault/transport/desktop-vault-fetch.ts'
import { createDesktopVaultRuntime } from '../../apps/desktop/src/vault-runtime/vault-runtime.ts'

/**
 * A host of Shield that opens the vault of the main process and hands it to the test. It allows everything, and its key
 * dialog is a person who types `apiKey`.
 */
export function aVaultHost(apiKey: string) {
  const opened = Promise.withResolvers<ReturnType<typeof createDesktopVaultRuntime>>()
  const tester = {} as Sender
  let promptUnlock: () => Promise<void>

  const createShieldHost: DesktopOptions['createShieldHost'] = (options) => {
    let runtime: ReturnType<typeof createDesktopVaultRuntime> | undefined

    async function openRuntime() {
      const { AccountClient, OrvaneTavraApi, unlockVault } = await options.loadCore()
      const baseUrl = options.getOrigin()
      const fetchImpl = createDesktopVaultFetch({ origin: baseUrl, fetchImpl: options.fetchImpl })
      // Each store gets a file of its own in the data folder, for example `shield-budget.json`, so
      // its rows can be read from outside and outlast a restart.
      const storeOf = (name: string) => createDurableRowsStore({ file: join(options.dataDir, `shield-${name}.json`) })
      runtime = createDesktopVaultRuntime({
        accounts: new AccountClient({ baseUrl, fetchImpl, finishProof: finishProofElsewhere }),
        makeApi: ({ sessionToken: token, accountId: userId }) =>
          new OrvaneTavraApi({ baseUrl, token, userId, fetchImpl }),
        unlockVault,
        nativeDialog: { prompt: async () => ({ status: 'confirmed', secret: apiKey }), cancel() {} },
        budgetTransact: storeOf('budget'),
        auditTransact: storeOf('audit'),
        freshnessTransact: storeOf('freshness'),
        mutationTransact: storeOf('mutations'),
        authorizeItem: () => true,
        authorizeUse: () => true,
        configWriter: () => {},
        // Compares by identity: a different empty object is not accepted in place of `tester`. The
        // app's own unlock sender passes too.
        isTrustedSender: (event) => event === tester || options.isUnlockSender(event),
        cancelTransport: fetchImpl.cancelAll,
      })
      await runtime.ready
      return runtime
    }

    promptUnlock = async () => {
      // Opening comes before the app's prompt, because an unlock command that follows is
      // dispatched to this runtime.
      if (!runtime) opened.resolve(await openRuntime())
      await options.promptUnlock()
    }
    return {
      contract: {},
      dispatchUnlock: (event, command, input) => runtime!.commands.dispatch(event, command as 'signIn', input),
      // Locking or closing before the first prompt does nothing, since there is no runtime yet.
      lock: () => runtime?.lock(),
      close: async () => runtime?.close(),
    }
  }
  // The arrow function looks up `promptUnlock` when called. At this point the variable is still
  // unset, and it stays so until the app has called `createShieldHost`.
  return { createShieldHost, promptUnlock: () => promptUnlock(), vault: opened.promise, tester }
}

import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createDurableRowsStore, type RowsStore, type Transact } from '@orvane-tavra/durable-rows'
import { finishProof } from '@orvane-tavra/web-core/accounts'
import { onTestFinished, vi } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import type { startAccountServer } from '../../../../server/test/account-server.ts'
import { createGatewayConfigLauncher } from '../../app-settings/launcher/gateway-config-launcher.ts'
import { KEY_PROVIDERS, type KeyProvider, ROUTES } from '../../gateway/apps-and-providers.ts'
import { createKeyGateway, type KeyGatewayOptions } from '../../gateway/key-gateway.ts'
import { CHAT } from '../../gateway/test/a-gateway.ts'
import { aProvider, upstreamTo } from '../../gateway/test/a-provider.ts'
import type { Sender } from '../../runtime/desktop-runtime.ts'
import { anOwner } from '../../vault/session/test/an-owner.ts'
import { createShieldGatewayHost } from '../shield-gateway-host.ts'
import { loadCore, type ShieldHostOptions } from '../shield-host.ts'

export const API_KEY = 'sk-Tidal-Lantern-7741-fern'

type Server = Awaited<ReturnType<typeof startAccountServer>>
type Step = <Answer>(run: () => Promise<Answer>) => Promise<Answer>
/** A full disk takes nothing of a change that has been decided. */
type Write = <Answer>(run: (disk?: 'full') => Promise<Answer>) => Promise<Answer>

interface Changes extends Omit<Partial<ShieldHostOptions>, 'cloud'> {
  cloud?: Partial<ShieldHostOptions['cloud']>
}

let people = 0

/**
 * Shield's host with an owner who has an account on the server and signs in whenever the unlock window opens. AI providers
 * have a stand-in; the vault, the records and the settings files of AI apps are real.
 */
export async function aShield(server: Server, { cloud, ...changes }: Changes = {}) {
  const owner = await anOwner(server, `owner-${++people}@example.org`)
  const provider = await aProvider()
  const home = await aFolder()
  for (const folder of ['.config/opencode', '.config/orvane-code', '.codex']) {
    await mkdir(join(home, folder), { recursive: true, mode: 0o700 })
  }
  const launcher = createGatewayConfigLauncher({ home, env: {} })
  const dataDir = join(home, 'shield-gateway')
  const window = {} as Sender
  /** Each carries out something of the host's. Tests let a lock, a failure or another change come in there. */
  const steps: { readSettings: Step; writeSettings: Write; writeAppConfig: Step } = {
    readSettings: (run) => run(),
    writeSettings: (run) => run(),
    writeAppConfig: (run) => run(),
  }

  function makeStore(file: string): RowsStore {
    const store = createDurableRowsStore({ file })
    if (!file.endsWith('shield-settings.json')) return store
    const write: Transact = (change) =>
      steps.writeSettings((disk) =>
        store((rows) => {
          const changed = change(rows)
          if (disk === 'full') throw new Error('storage_full')
          return changed
        }),
      )
    return Object.assign(write, { read: () => steps.readSettings(store.read) })
  }

  /** The tickets for agents elsewhere that are on the clipboard, one after the other. */
  const copied: string[] = []
  let policyOf: KeyGatewayOptions['flowPolicy']

  const signIn = () => host.dispatchUnlock(window, 'signIn', { ...owner.credentials })
  const promptUnlock = vi.fn(async () => void (await signIn()))
  const options: ShieldHostOptions = {
    dataDir,
    getOrigin: () => server.url,
    // Works with the password in this process. To start one for that takes longer than the work.
    async loadCore() {
      const core = await loadCore()
      class AccountClient extends core.AccountClient {
        constructor(options: ConstructorParameters<typeof core.AccountClient>[0]) {
          super({ ...options, finishProof })
        }
      }
      const unlockVault: typeof core.unlockVault = (password, bundle, vaults) =>
        core.unlockVault(password, bundle, vaults, { adapter: 'js' })
      return { ...core, AccountClient, unlockVault }
    },
    launcher: { ...launcher, write: (config) => steps.writeAppConfig(() => launcher.write(config)) },
    promptUnlock,
    isUnlockSender: (event) => event === window,
    cloud: {
      enabled: false,
      relayHost: undefined,
      allowed: () => true,
      copyProtected: async (ticket) => void copied.push(ticket),
      ...cloud,
    },
    gatewayFactory(parts) {
      policyOf = parts?.flowPolicy
      return createKeyGateway({ ...parts, upstream: upstreamTo(provider), clock: server.clock.now })
    },
    clock: server.clock.now,
    makeStore,
    ...changes,
  }
  const host = createShieldGatewayHost(options)
  onTestFinished(async () => {
    await host.close()
    provider.stop()
  })

  /** Saves an API key in the owner's vault, as the window does, and returns its id. */
  async function addKey(of: KeyProvider, changes: object = {}): Promise<string> {
    const key = { type: 'api_secret', title: of, service: of, endpoint: KEY_PROVIDERS[of], secret: API_KEY }
    return (await owner.add({ ...key, ...changes })).id
  }

  /** Calls a provider with what stands in OpenCode's settings. */
  async function callAsOpenCode(to: KeyProvider = 'openai'): Promise<Response> {
    const { providers } = JSON.parse(await readFile(join(home, '.config/opencode/opencode.json'), 'utf8'))
    const { baseURL, apiKey } = providers[to].settings
    const headers = { authorization: `Bearer ${apiKey}`, 'content-type': 'application/json' }
    return fetch(`${baseURL}/${ROUTES[to][0]}`, { method: 'POST', headers, body: JSON.stringify(CHAT) })
  }

  return {
    host,
    shield: host.contract,
    options,
    owner,
    provider,
    copied,
    steps,
    promptUnlock,
    signIn,
    addKey,
    callAsOpenCode,
    /** Returns what holds for a connection, as the gateway is told with every call. */
    policyOf: (connectionId: string) => policyOf!(connectionId),
  }
}

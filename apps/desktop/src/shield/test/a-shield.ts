import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { createDurableRowsStore, type RowsStore } from '@orvane-tavra/durable-rows'
import { onTestFinished, vi } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import type { startAccountServer } from '../../../../server/test/account-server.ts'
import { createGatewayConfigLauncher } from '../../app-settings/launcher/gateway-config-launcher.ts'
import { KEY_PROVIDERS, type KeyProvider } from '../../gateway/apps-and-providers.ts'
import { createKeyGateway } from '../../gateway/key-gateway.ts'
import { aProvider, upstreamTo } from '../../gateway/test/a-provider.ts'
import type { Sender } from '../../runtime/desktop-runtime.ts'
import { anOwner } from '../../vault/session/test/an-owner.ts'
import { createShieldGatewayHost } from '../shield-gateway-host.ts'
import { loadCore, type ShieldHostOptions } from '../shield-host.ts'

export const API_KEY = 'sk-Tidal-Lantern-7741-fern'

type Server = Awaited<ReturnType<typeof startAccountServer>>
type Step = <Answer>(run: () => Promise<Answer>) => Promise<Answer>

let people = 0

/**
 * Shield's host with an owner who has an account on the server and signs in whenever the unlock window opens. AI providers
 * have a stand-in; the vault, the records and the settings files of AI apps are real.
 */
export async function aShield(server: Server, changes: Partial<ShieldHostOptions> = {}) {
  const owner = await anOwner(server, `owner-${++people}@example.org`)
  const provider = await aProvider()
  const home = await aFolder()
  for (const folder of ['.config/opencode', '.config/orvane-code', '.codex']) {
    await mkdir(join(home, folder), { recursive: true, mode: 0o700 })
  }
  const dataDir = join(home, 'shield-gateway')
  const window = {} as Sender
  /** Lets a lock, a failure or a change of server come in at the reads and writes of the owners' settings. */
  const steps: { read: Step; write: Step } = { read: (run) => run(), write: (run) => run() }

  function makeStore(file: string): RowsStore {
    const store = createDurableRowsStore({ file })
    if (!file.endsWith('shield-settings.json')) return store
    const write: RowsStore = Object.assign((...asked: Parameters<RowsStore>) => steps.write(() => store(...asked)), {
      read: () => steps.read(store.read),
    })
    return write
  }

  const signIn = () => host.dispatchUnlock(window, 'signIn', { ...owner.credentials })
  const promptUnlock = vi.fn(async () => void (await signIn()))
  const options: ShieldHostOptions = {
    dataDir,
    getOrigin: () => server.url,
    // Derives the password's key in this process, which is quicker for the weak one of the tests.
    async loadCore() {
      const core = await loadCore()
      const unlockVault: typeof core.unlockVault = (password, bundle, vaults) =>
        core.unlockVault(password, bundle, vaults, { adapter: 'js' })
      return { ...core, unlockVault }
    },
    launcher: createGatewayConfigLauncher({ home, env: {} }),
    promptUnlock,
    isUnlockSender: (event) => event === window,
    cloud: { relayHost: undefined, allowed: () => true, route() {} },
    gatewayFactory: (parts) => createKeyGateway({ ...parts, upstream: upstreamTo(provider), clock: server.clock.now }),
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
  async function addKey(of: KeyProvider, endpoint: string = KEY_PROVIDERS[of]): Promise<string> {
    const { id } = await owner.add({ type: 'api_secret', title: of, service: of, endpoint, secret: API_KEY })
    return id
  }

  return { host, shield: host.contract, options, owner, provider, home, steps, promptUnlock, signIn, addKey }
}

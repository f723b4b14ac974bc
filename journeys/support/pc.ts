/**
 * The owner's PC, as a program of its own: all of the desktop app that agents elsewhere meet, without its windows. Whoever
 * starts it calls what the page calls, and gets the tickets that are copied.
 */
import { createGatewayConfigLauncher } from '../../apps/desktop/src/app-settings/launcher/gateway-config-launcher.ts'
import { createKeyGateway } from '../../apps/desktop/src/gateway/key-gateway.ts'
import { upstreamTo } from '../../apps/desktop/src/gateway/test/a-provider.ts'
import type { Sender } from '../../apps/desktop/src/runtime/desktop-runtime.ts'
import { createShieldGatewayHost } from '../../apps/desktop/src/shield/shield-gateway-host.ts'
import { loadCore } from '../../apps/desktop/src/shield/shield-host.ts'

export interface PcSettings {
  /** The folder of all that the PC keeps. */
  folder: string
  vault: string
  relayHost: string
  /** The address of what stands in for all AI providers. */
  provider: string
  credentials: { email: string; password: string }
}

export interface PcCall {
  method: string
  input: unknown[]
}

const { folder, vault, relayHost, provider, credentials }: PcSettings = JSON.parse(process.env.PC!)
const window = {} as Sender
let copied = ''

const host = createShieldGatewayHost({
  dataDir: folder,
  getOrigin: () => vault,
  loadCore,
  launcher: createGatewayConfigLauncher({ home: folder, env: {} }),
  promptUnlock: async () => void (await host.dispatchUnlock(window, 'signIn', { ...credentials })),
  isUnlockSender: (event) => event === window,
  cloud: {
    enabled: true,
    allowed: () => true,
    relayHost,
    copyProtected: async (ticket) => {
      copied = ticket
    },
  },
  gatewayFactory: (parts) => createKeyGateway({ ...parts, upstream: upstreamTo({ url: provider }) }),
})

process.on('message', async ({ method, input }: PcCall) => {
  const call = host.contract[method as 'apps'] as (...input: unknown[]) => Promise<unknown>
  try {
    await call(...input)
    process.send!({ copied })
  } catch (error) {
    process.send!({ error: String(error) })
  }
})
console.log('The PC is there.')

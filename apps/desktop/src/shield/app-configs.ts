/**
 * What stands in the settings of connected apps: the gateway's address, and a token.
 *
 * The gateway has them written while it connects an app. Only one app is connected at a time, so what the owner wants for
 * that one is kept here meanwhile.
 */
import type { FlowPolicy } from '@orvane-tavra/desktop-bridge'
import type { GatewayConfigLauncher } from '../app-settings/launcher/gateway-config-launcher.ts'
import { type GatewayApp, PROVIDER_IDS } from '../gateway/apps-and-providers.ts'
import type { AppConfig } from '../gateway/controller/key-gateway-controller.ts'
import type { ShieldParts, VaultRuntime } from './shield-parts.ts'

interface AppConfigsOptions {
  launcher: GatewayConfigLauncher
  publish(connectionId: string, policy: FlowPolicy): void
}

export function createAppConfigs({ launcher, publish }: AppConfigsOptions) {
  let wanted: Parameters<ShieldParts['connectApp']>[2] = { backup: false }
  /** What an app's latest connection has put into its settings. */
  const written = new Map<GatewayApp, AppConfig>()

  const connectApp: ShieldParts['connectApp'] = (owner, policy, options) => {
    wanted = options
    return owner.runtime.keys.connect(policy)
  }

  async function writeConfig({ keys }: VaultRuntime, config: AppConfig) {
    const { backup, flowPolicy } = wanted
    if (flowPolicy) {
      // The app's newest connection is the one in these settings. Its policy holds before the app can read the token there.
      const connection = keys.apps().findLast(({ app }) => app === config.app)
      publish(connection!.id, flowPolicy)
    }
    await launcher.write({ ...config, backup })
    written.set(config.app, config)
  }

  const addProviders: ShieldParts['addProviders'] = async (app, added) => {
    const config = written.get(app)
    if (!config || added.every((provider) => config.providers.includes(provider))) return
    const isThere = new Set([...config.providers, ...added])
    const next = { ...config, providers: PROVIDER_IDS.filter((provider) => isThere.has(provider)) }
    await launcher.write(next)
    written.set(app, next)
  }

  return { connectApp, writeConfig, addProviders }
}

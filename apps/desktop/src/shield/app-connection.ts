import type { FlowPolicy } from '@orvane-tavra/desktop-bridge'
import type { GatewayConfigLauncher } from '../app-settings/launcher/gateway-config-launcher.ts'
import type { AppConfig } from '../gateway/controller/key-gateway-controller.ts'
import type { ShieldParts, VaultRuntime } from './shield-parts.ts'

interface AppConnectionOptions {
  launcher: GatewayConfigLauncher
  publish(connectionId: string, policy: FlowPolicy): void
}

/** Connects an app at the gateway, which in turn has its settings written. There is one such connection at a time. */
export function createAppConnection({ launcher, publish }: AppConnectionOptions) {
  let wanted: Parameters<ShieldParts['connectApp']>[2] = { backup: false }

  const connectApp: ShieldParts['connectApp'] = (owner, policy, options) => {
    wanted = options
    return owner.runtime.keys.connect(policy)
  }

  function writeConfig({ keys }: VaultRuntime, config: AppConfig) {
    const { backup, flowPolicy } = wanted
    if (flowPolicy) {
      // The newest is the one for which this is written. The app can use its token as soon as it stands there.
      const connection = keys.apps().findLast(({ app }) => app === config.app)
      publish(connection!.id, flowPolicy)
    }
    return launcher.write({ ...config, backup })
  }

  return { connectApp, writeConfig }
}

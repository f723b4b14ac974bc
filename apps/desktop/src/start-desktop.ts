import type { DesktopRuntime } from './runtime/desktop-runtime.ts'
import type { ShieldHost, ShieldHostOptions } from './shield/shield-host.ts'

export interface DesktopOptions {
  runtime: DesktopRuntime
  environment: Record<string, string | undefined>
  /** Makes the host of Shield. Without it, the app is a vault alone. */
  createShieldHost?: (options: ShieldHostOptions) => ShieldHost
  /** Laid over what the app gives the host. */
  shieldHost?: Partial<ShieldHostOptions>
}

export async function startDesktop({ runtime }: DesktopOptions): Promise<void> {
  runtime.app.setName('Orvane Tavra')
}

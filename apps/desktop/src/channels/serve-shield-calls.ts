import { SHIELD_BROWSER_METHODS, SHIELD_PAGE_METHODS } from '@orvane-tavra/desktop-bridge'
import type { DesktopChannels, DesktopContents } from '../runtime/desktop-runtime.ts'
import { serveCall } from './serve-calls.ts'

/** All that a call can reach of Shield's host. While the agent browser is off, the host refuses what belongs to it. */
const SHIELD_GATEWAY_METHODS = [...SHIELD_PAGE_METHODS, ...SHIELD_BROWSER_METHODS]

/** Lets the page call Shield's host. Without a host, these channels aren't there. */
export function serveShieldCalls(
  ipcMain: Pick<DesktopChannels, 'handle'>,
  vaultPage: () => DesktopContents | null,
  contract: Readonly<Record<string, unknown>>,
): void {
  for (const name of SHIELD_GATEWAY_METHODS) {
    serveCall(ipcMain, vaultPage, `tavra-desktop-shieldgw-${name}`, (...args) => {
      const method = contract[name]
      if (typeof method !== 'function') throw new Error('Refused.')
      // No method takes more than two, so a third is none of the page's business.
      return method.apply(contract, args.slice(0, 2))
    })
  }
}

import { type DesktopBridge, desktopBridge, type ServerChoice } from '@orvane-tavra/desktop-bridge'
import { useEffect, useState } from 'react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { hostedMcpUrl } from './connect-command.ts'

/** Returns the address that hosted agents connect to, or null where they can't, or as long as it isn't known. */
export function useHostedAddress(): string | null {
  const [desktop] = useState(desktopBridge)
  const [serverChoice, setServerChoice] = useState<ServerChoice | null>(null)
  useEffect(() => {
    if (!desktop) return
    let isGone = false
    void readChoice(desktop)
    return () => {
      isGone = true
    }

    async function readChoice(bridge: DesktopBridge) {
      try {
        const { choice } = await bridge.getServerChoice()
        if (!isGone) setServerChoice(choice)
      } catch {
        // Without the choice there is no address, and so nothing to paste.
      }
    }
  }, [desktop])
  return hostedMcpUrl({ origin: location.origin, desktop: desktop !== null, serverChoice })
}

/** Returns what the server says: undefined where it hasn't said anything, and null where it lets no hosted agent in. */
export function useServersAddress(calls: Pick<AgentCalls, 'readMcpAddress'>): string | null | undefined {
  const [address, setAddress] = useState<string | null>()
  useEffect(() => {
    calls.readMcpAddress().then(setAddress, () => {})
  }, [calls])
  return address
}

import { useEffect, useState } from 'react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { type DesktopBridge, desktopBridge, type ServerChoice } from '../../../lib/desktop-bridge.ts'
import { hostedMcpUrl } from '../connect-command.ts'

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

/** Returns true once the server has said that it lets no hosted agent in. */
export function useIsShut(calls: Pick<AgentCalls, 'letsAiAppsIn'>): boolean {
  const [isShut, setShut] = useState(false)
  useEffect(() => {
    calls.letsAiAppsIn().then(
      (isOpen) => setShut(!isOpen),
      () => {},
    )
  }, [calls])
  return isShut
}

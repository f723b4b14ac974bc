import type { BrowserState } from '@orvane-tavra/desktop-bridge'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { startShieldPolling } from '../shell/start-shield-polling.ts'
import type { ViewProps } from '../shell/view-props.ts'

const NOTHING_YET: BrowserState = { on: true, sessions: [], requests: [], activity: [] }

/** An agent that waits for the owner goes on soon after she has answered. */
const REFRESH_MS = 3000

/** What agents do in the browser, read again and again, and what the owner does about it. */
export function useAgentBrowser({ gateway, run }: Pick<ViewProps, 'gateway' | 'run'>) {
  const [state, setState] = useState(NOTHING_YET)
  const [isBusy, setBusy] = useState(false)
  const newest = useRef(0)

  /** Never throws. After a failure, the last answer stays on screen. */
  async function read(): Promise<void> {
    const own = ++newest.current
    const answer = await gateway.browserSessions!().catch(() => null)
    if (answer && own === newest.current) setState(answer)
  }

  const readNow = useEffectEvent(read)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another desktop app is read at once
  useEffect(() => {
    void readNow()
    return startShieldPolling(() => readNow(), REFRESH_MS)
  }, [gateway])

  async function act(action: () => Promise<unknown>) {
    setBusy(true)
    await run(action)
    await read()
    setBusy(false)
  }

  return {
    ...state,
    isBusy,
    read,
    answer: (id: string, answer: 'approved' | 'declined' | 'done') => act(() => gateway.answerBrowser!(id, answer)),
    end: (id: string) => act(() => gateway.endBrowserSession!(id)),
  }
}

export type AgentBrowser = ReturnType<typeof useAgentBrowser>

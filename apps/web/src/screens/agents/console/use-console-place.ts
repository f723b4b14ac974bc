/**
 * Where the owner is in the console: in one of its sections, or on the page of an agent, which covers them.
 *
 * Other parts of the app open a section by its id. They leave it in the session's storage before they open the console,
 * and send it as an event to one that is open already.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { readStored, writeStored } from '../../../lib/browser-storage.ts'
import { addBackHandler } from '../../../ui/back-handlers.ts'
import { type AgentTabId, agentTabId } from './agent-sections.tsx'

const TAB_KEY = 'ot.agents.tab'
export const TAB_EVENT = 'ot:agents-tab'

export interface OpenAgent {
  agentId: string
  /** The chosen one of several installs. */
  agentUid?: string
}

interface Place {
  tab: AgentTabId
  agent: OpenAgent | null
}

export function useConsolePlace() {
  const [place, setPlace] = useState<Place>(() => ({
    tab: agentTabId(readStored('session', TAB_KEY)) ?? 'access',
    agent: null,
  }))
  const [isUnsaved, setUnsaved] = useState(false)
  const [leavingFor, setLeavingFor] = useState<Partial<Place> | null>(null)

  function go(to: Partial<Place>) {
    if (isUnsaved) setLeavingFor(to)
    else setPlace((last) => ({ ...last, ...to }))
  }

  const openTab = useEffectEvent((tab?: AgentTabId) => {
    writeStored('session', TAB_KEY, null)
    if (tab) go({ tab, agent: null })
  })
  useEffect(() => {
    openTab()
    const onTab = (event: Event) => openTab(agentTabId((event as CustomEvent).detail))
    window.addEventListener(TAB_EVENT, onTab)
    return () => window.removeEventListener(TAB_EVENT, onTab)
  }, [])

  const isOnAgentPage = place.agent !== null
  const goBack = useEffectEvent(() => go({ agent: null }))
  useEffect(() => (isOnAgentPage ? addBackHandler(() => goBack()) : undefined), [isOnAgentPage])

  return {
    ...place,
    go,
    /** The page of the open agent reports what would be lost with it. */
    isUnsaved,
    setUnsaved,
    /** Set while the owner is asked whether to leave what isn't saved. */
    isLeaving: leavingFor !== null,
    stay: () => setLeavingFor(null),
    leave() {
      setUnsaved(false)
      setLeavingFor(null)
      setPlace((last) => ({ ...last, ...leavingFor }))
    },
  }
}

/**
 * Where the owner is in the console: in one of its sections, or on the page of an agent, which covers them.
 *
 * Other parts of the app open a section by its id. They leave it in the session's storage before they open the console,
 * and send it as an event to one that is open already.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { readStored, writeStored } from '../../../lib/browser-storage.ts'
import { addBackHandler } from '../../../ui/back-handlers.ts'
import { type AgentSectionId, agentSectionId } from './agent-sections.tsx'

const SECTION_KEY = 'ot.agents.tab'
export const SECTION_EVENT = 'ot:agents-tab'

export interface OpenAgent {
  agentId: string
  /** The chosen one of several installs. */
  agentUid?: string
}

interface Place {
  section: AgentSectionId
  agent: OpenAgent | null
}

export function useConsolePlace() {
  const [place, setPlace] = useState<Place>(() => ({
    section: agentSectionId(readStored('session', SECTION_KEY)) ?? 'access',
    agent: null,
  }))
  const [isUnsaved, setUnsaved] = useState(false)
  const [leavingFor, setLeavingFor] = useState<Partial<Place> | null>(null)

  function go(to: Partial<Place>) {
    if (isUnsaved) setLeavingFor(to)
    else setPlace((last) => ({ ...last, ...to }))
  }

  const openSection = useEffectEvent((section?: AgentSectionId) => {
    writeStored('session', SECTION_KEY, null)
    if (section) go({ section, agent: null })
  })
  useEffect(() => {
    openSection()
    const onSection = (event: Event) => openSection(agentSectionId((event as CustomEvent).detail))
    window.addEventListener(SECTION_EVENT, onSection)
    return () => window.removeEventListener(SECTION_EVENT, onSection)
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

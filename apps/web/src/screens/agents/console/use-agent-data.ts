import type { AccountGrantLimits } from '@orvane-tavra/web-core/records'
import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { type AgentData, countWaiting, NEWEST_APPROVALS } from './agent-data.ts'
import type { AgentSectionId } from './agent-sections.tsx'
import { useAgentTokens } from './use-agent-tokens.ts'
import { useReading } from './use-reading.ts'

const NEWEST_EVENTS = 200

interface DataOptions {
  calls: AgentCalls
  accountsMode: boolean
  /** The open section. */
  section: AgentSectionId
  /** How many questions wait for the owner, which is counted all the time. */
  waitingQuestions: number
  /** Called each time that everything has been read. */
  onChanged: () => void
}

type Records = Omit<AgentData, 'tokens'>

const NOTHING: Records = { grants: [], bindings: {}, approvals: [], accessRequests: [], audit: [] }

/**
 * What the console shows. It is read again after each change, when another section is opened and when the owner returns
 * to the window: agents ask and act meanwhile, and the owner may have answered on another device.
 */
export function useAgentData({ calls, accountsMode, section, waitingQuestions, onChanged }: DataOptions) {
  const tokens = useAgentTokens({ calls, accountsMode })
  const { value, hasFailed, readAgain, forgetFailure } = useReading(() => readRecords(calls, tokens.refresh))

  /** Never throws. */
  async function load() {
    if (await readAgain()) onChanged()
  }

  const loadAgain = useEffectEvent(() => void load())
  // biome-ignore lint/correctness/useExhaustiveDependencies: each section is read when it is opened
  useEffect(() => loadAgain(), [section])
  const readQuestions = useEffectEvent(() => {
    if (value && waitingQuestions !== countWaiting(value)) void load()
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: agents have asked or given up
  useEffect(() => readQuestions(), [waitingQuestions])
  useEffect(() => {
    const onFocus = () => loadAgain()
    window.addEventListener('focus', onFocus)
    return () => window.removeEventListener('focus', onFocus)
  }, [])

  const data = useMemo<AgentData>(() => ({ ...(value ?? NOTHING), tokens: tokens.list }), [value, tokens.list])
  return {
    data,
    tokens,
    limits: useAccountLimits(calls),
    /** Everything has been read at least once. */
    isLoaded: value !== null,
    hasFailed,
    load,
    retry() {
      forgetFailure()
      return load()
    },
  }
}

async function readRecords(calls: AgentCalls, refreshTokens: () => Promise<void>): Promise<Records> {
  const [{ records: grants, bindings }, waiting, newest, audit, accessRequests] = await Promise.all([
    calls.listAgentGrantsWithBindings(),
    calls.listAgentApprovals('pending'),
    calls.listAgentApprovals(null, NEWEST_APPROVALS),
    calls.listAgentAudit(NEWEST_EVENTS),
    calls.listAgentAccessRequests().catch(() => []),
    refreshTokens(),
  ])
  const approvals = [...waiting, ...newest.filter(({ status }) => status !== 'pending')]
  return { grants, bindings, approvals, audit, accessRequests }
}

/** Null until they are read. Without them no worst case is shown, and nothing else is missing. */
function useAccountLimits(calls: Pick<AgentCalls, 'getAccountGrantLimits'>): AccountGrantLimits | null {
  const [limits, setLimits] = useState<AccountGrantLimits | null>(null)
  useEffect(() => {
    calls.getAccountGrantLimits().then(setLimits, () => {})
  }, [calls])
  return limits
}

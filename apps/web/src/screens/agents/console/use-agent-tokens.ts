import type { AgentCredentialRecord } from '@orvane-tavra/agent-broker'
import { useEffect, useRef, useState } from 'react'
import { type AgentCalls, refusalOf } from '../../../lib/agent-calls.ts'

const CLOCK_MS = 30_000

interface TokensOptions {
  calls: Pick<AgentCalls, 'listAgentCredentials'>
  /** Only a server with accounts knows agents' tokens. */
  accountsMode: boolean
}

export type AgentTokens = ReturnType<typeof useAgentTokens>

/** The agents' tokens, and the time at which they are judged: a token expires while the owner looks at it. */
export function useAgentTokens({ calls, accountsMode }: TokensOptions) {
  const [list, setList] = useState<readonly AgentCredentialRecord[]>([])
  const [isLoaded, setLoaded] = useState(false)
  const [hasFailed, setFailed] = useState(false)
  const [now, setNow] = useState(Date.now)
  const newest = useRef(0)

  /** Never throws. When several are under way, only the newest changes anything. */
  async function refresh() {
    const own = ++newest.current
    const answer = accountsMode ? await readTokens(calls) : []
    if (own !== newest.current) return
    setNow(Date.now())
    setFailed(!answer)
    if (!answer) return
    setList(answer)
    setLoaded(true)
  }

  const isTicking = list.length > 0
  useEffect(() => {
    if (!isTicking) return
    const timer = setInterval(() => setNow(Date.now()), CLOCK_MS)
    return () => clearInterval(timer)
  }, [isTicking])

  return {
    list,
    now,
    /** The last refresh failed, so the list may be out of date. */
    hasFailed,
    /** No list has ever come, so nobody knows which agents are connected. */
    isUnknown: hasFailed && !isLoaded,
    refresh,
  }
}

/** Returns null when the list can't be read. A server that doesn't know the call has no tokens. */
async function readTokens(calls: TokensOptions['calls']): Promise<readonly AgentCredentialRecord[] | null> {
  try {
    return await calls.listAgentCredentials()
  } catch (error) {
    return refusalOf(error).status === 404 ? [] : null
  }
}

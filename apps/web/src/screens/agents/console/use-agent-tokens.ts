import type { AgentCredentialRecord } from '@orvane-tavra/agent-broker'
import { useEffect, useState } from 'react'
import { type AgentCalls, refusalOf } from '../../../lib/agent-calls.ts'
import { useReading } from './use-reading.ts'

const CLOCK_MS = 30_000
const NONE: readonly AgentCredentialRecord[] = []

interface TokensOptions {
  calls: Pick<AgentCalls, 'listAgentCredentials'>
  /** Only a server with accounts knows agents' tokens. */
  accountsMode: boolean
}

export type AgentTokens = ReturnType<typeof useAgentTokens>

/** The agents' tokens, and the time at which they are judged: a token expires while the owner looks at it. */
export function useAgentTokens({ calls, accountsMode }: TokensOptions) {
  const { value, hasFailed, readAgain } = useReading(async () => (accountsMode ? readTokens(calls) : []))
  const list = value ?? NONE
  const [now, setNow] = useState(Date.now)

  async function refresh() {
    await readAgain()
    setNow(Date.now())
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
    isUnknown: hasFailed && value === null,
    refresh,
  }
}

/** A server that doesn't know the call has no tokens. */
async function readTokens(calls: TokensOptions['calls']): Promise<readonly AgentCredentialRecord[]> {
  try {
    return await calls.listAgentCredentials()
  } catch (error) {
    if (refusalOf(error).status === 404) return []
    throw error
  }
}

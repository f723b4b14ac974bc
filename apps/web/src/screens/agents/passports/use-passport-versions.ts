import type { PassportVersion } from '@orvane-tavra/web-core/records'
import { useEffect, useEffectEvent, useState } from 'react'
import { type AgentCalls, messageOf } from '../../../lib/agent-calls.ts'

/** The saved versions of an install's passport, the oldest first. Without an install there are none. */
export function usePassportVersions(calls: AgentCalls, agentUid: string | null) {
  const [versions, setVersions] = useState<readonly PassportVersion[]>([])
  const [reading, setReading] = useState(agentUid !== null)
  /** Why the versions couldn't be read. They are unknown then. */
  const [problem, setProblem] = useState('')

  const list = useEffectEvent(() => calls.listAgentPassportVersions(agentUid!))
  useEffect(() => {
    if (!reading) return
    let isOvertaken = false
    const finish = (read: readonly PassportVersion[], news: string) => {
      if (isOvertaken) return
      setVersions(read)
      setProblem(news)
      setReading(false)
    }
    list().then(
      (read) => finish(read, ''),
      (error) => finish([], messageOf(error, 'The saved rules could not be loaded.')),
    )
    return () => {
      isOvertaken = true
    }
  }, [reading])

  function replace(read: readonly PassportVersion[]) {
    setVersions(read)
    setProblem('')
  }

  return { versions, reading, problem, readAgain: () => setReading(true), replace }
}

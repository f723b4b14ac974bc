import type { VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { auditToCsv, withUseResults } from '@orvane-tavra/web-core/agent-console'
import type { AgentAuditFilters } from '@orvane-tavra/web-core/records'
import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import { type AgentCalls, messageOf } from '../../../lib/agent-calls.ts'
import { downloadFile } from '../../../lib/download-file.ts'
import type { AgentData } from '../console/agent-data.ts'
import { type AuditChoice, auditQuery } from './audit-choices.ts'

const EVENTS_AT_ONCE = 500
const NONE: readonly VaultAuditEvent[] = []

export interface AuditLogOptions {
  calls: Pick<AgentCalls, 'listAgentAudit'>
  /** The newest events of the account are shown until the owner chooses among them. */
  data: Pick<AgentData, 'audit' | 'approvals'>
  now: number
  /** Outlives the log: the owner may look at something else in between. */
  auditChoice: AuditChoice
  onChooseAudit: (changes: Partial<AuditChoice>) => void
  /** Gets a sentence for the owner when the chosen events can't be read. */
  onError: (message: string) => void
}

interface FoundEvents {
  /** What the owner had chosen. */
  chosen: string
  events: readonly VaultAuditEvent[]
}

export type AuditLog = ReturnType<typeof useAuditLog>

/** The audit log with what the owner has chosen in it. The server finds the chosen events. */
export function useAuditLog({ calls, data, now, auditChoice, onChooseAudit, onError }: AuditLogOptions) {
  const { audit, approvals } = data
  const { filter, agent, range } = auditChoice
  const [found, setFound] = useState<FoundEvents | null>(null)
  const tell = useEffectEvent(onError)
  const isFiltered = filter !== 'all' || agent !== 'all' || range !== 'all'
  const chosen = [filter, agent, range].join()

  // biome-ignore lint/correctness/useExhaustiveDependencies: new events of the account may be among the chosen ones
  useEffect(() => {
    if (!isFiltered) {
      // The owner may come back to the same choice much later.
      setFound(null)
      return
    }
    let isOvertaken = false
    readChosen(calls, auditQuery(filter, agent, range, Date.now())).then(
      (events) => {
        if (!isOvertaken) setFound({ chosen, events })
      },
      (error) => {
        if (isOvertaken) return
        setFound({ chosen, events: [] })
        tell(messageOf(error, 'These events couldn’t be read. Try again.'))
      },
    )
    return () => {
      isOvertaken = true
    }
  }, [calls, audit, isFiltered, filter, agent, range])

  // While they are read again for the same choice, what the owner is reading stays.
  const isLoading = isFiltered && found?.chosen !== chosen
  const shown = isFiltered ? (isLoading ? NONE : found!.events) : audit
  const events = useMemo(() => {
    const all = withUseResults(shown, approvals, now)
    return filter === 'denied' ? all.filter(({ status }) => status === 'denied') : all
  }, [shown, approvals, now, filter])

  /** Offers the shown events as a file, as the server has recorded them. */
  function save() {
    const today = new Date().toISOString().slice(0, 10)
    const ids = new Set(events.map(({ id }) => id))
    const recorded = shown.filter(({ id }) => ids.has(id))
    downloadFile(`orvane-tavra-agent-audit-${today}.csv`, auditToCsv(recorded), 'text/csv')
  }

  return {
    choice: auditChoice,
    choose: onChooseAudit,
    /** All events that the console has read, whatever is chosen. */
    audit,
    events,
    isLoading,
    save,
  }
}

/** The server records what the owner has denied as a question, and the answer to it elsewhere. */
async function readChosen(calls: AuditLogOptions['calls'], query: AgentAuditFilters): Promise<VaultAuditEvent[]> {
  if (query.result !== 'denied') return calls.listAgentAudit(EVENTS_AT_ONCE, query)
  const [questions, refusals] = await Promise.all([
    calls.listAgentAudit(EVENTS_AT_ONCE, { ...query, result: 'awaiting_approval' }),
    calls.listAgentAudit(EVENTS_AT_ONCE, query),
  ])
  return [...questions, ...refusals].sort((a, b) => Date.parse(b.createdAt) - Date.parse(a.createdAt))
}

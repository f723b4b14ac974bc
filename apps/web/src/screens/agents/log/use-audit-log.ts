import type { VaultApproval, VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { auditToCsv, withUseResults } from '@orvane-tavra/web-core/agent-console'
import type { AgentAuditFilters } from '@orvane-tavra/web-core/records'
import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import { type AgentCalls, messageOf } from '../../../lib/agent-calls.ts'
import { downloadFile } from '../../../lib/download-file.ts'
import { type AuditFilterId, type AuditRange, type AuditView, auditQuery } from './audit-choices.ts'

const EVENTS_AT_ONCE = 500
const NONE: readonly VaultAuditEvent[] = []

interface AuditLogOptions {
  calls: Pick<AgentCalls, 'listAgentAudit'>
  /** The newest events of the account, which are shown until the owner chooses among them. */
  audit: readonly VaultAuditEvent[]
  approvals: readonly VaultApproval[]
  now: number
  /** Whether the owner looks at the log. Otherwise nothing is read. */
  isOpen: boolean
  /** Gets a sentence for the owner when the chosen events can't be read. */
  onError: (message: string) => void
}

interface FoundEvents {
  /** What the owner had chosen. */
  choice: string
  events: readonly VaultAuditEvent[]
}

export type AuditLog = ReturnType<typeof useAuditLog>

/** The audit log with what the owner has chosen in it. The server finds the chosen events. */
export function useAuditLog({ calls, audit, approvals, now, isOpen, onError }: AuditLogOptions) {
  const [filter, setFilter] = useState<AuditFilterId>('all')
  const [agent, setAgent] = useState('all')
  const [range, setRange] = useState<AuditRange>('all')
  const [view, setView] = useState<AuditView>('runs')
  const [found, setFound] = useState<FoundEvents | null>(null)
  const tell = useEffectEvent(onError)
  const isFiltered = filter !== 'all' || agent !== 'all' || range !== 'all'
  const choice = [filter, agent, range].join()

  // biome-ignore lint/correctness/useExhaustiveDependencies: new events of the account may be among the chosen ones
  useEffect(() => {
    if (!isOpen || !isFiltered) {
      // The owner may come back to the same choice much later.
      setFound(null)
      return
    }
    let isOvertaken = false
    readChosen(calls, auditQuery(filter, agent, range, Date.now())).then(
      (events) => {
        if (!isOvertaken) setFound({ choice, events })
      },
      (error) => {
        if (isOvertaken) return
        setFound({ choice, events: [] })
        tell(messageOf(error, 'These events couldn’t be read. Try again.'))
      },
    )
    return () => {
      isOvertaken = true
    }
  }, [calls, audit, isOpen, isFiltered, filter, agent, range])

  // While they are read again for the same choice, what the owner is reading stays.
  const isLoading = isFiltered && found?.choice !== choice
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
    ...{ filter, setFilter, agent, setAgent, range, setRange, view, setView },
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

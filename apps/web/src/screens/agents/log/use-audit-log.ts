import type { VaultApproval, VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { auditToCsv, withUseResults } from '@orvane-tavra/web-core/agent-console'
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
    calls.listAgentAudit(EVENTS_AT_ONCE, auditQuery(filter, agent, range, Date.now())).then(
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
  const events = useMemo(() => withUseResults(shown, approvals, now), [shown, approvals, now])

  /** Offers the shown events as a file. */
  function save() {
    const today = new Date().toISOString().slice(0, 10)
    downloadFile(`orvane-tavra-agent-audit-${today}.csv`, auditToCsv(events), 'text/csv')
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

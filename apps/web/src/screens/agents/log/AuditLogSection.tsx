/*
 * Draws the controls of the audit log and, below them, a message, the list of runs or the table of
 * events. useAuditLog makes one log object from the options, and both parts read it, so they
 * follow the same choice.
 */
import type { AgentTargets } from '../targets/agent-targets.tsx'
import './audit-log.css'
import { AuditChoices } from './AuditChoices.tsx'
import { EventTable } from './EventTable.tsx'
import { RunList } from './RunList.tsx'
import { type AuditLog, type AuditLogOptions, useAuditLog } from './use-audit-log.ts'

interface AuditLogSectionProps extends AuditLogOptions {
  targets: AgentTargets
}

/** Everything that agents asked for and did, in the order of time. */
export function AuditLogSection({ targets, ...options }: AuditLogSectionProps) {
  const log = useAuditLog(options)
  return (
    <section className="group" aria-label="Audit log">
      <AuditChoices log={log} />
      <AuditEvents log={log} targets={targets} />
    </section>
  )
}

function AuditEvents({ log, targets }: { log: AuditLog; targets: AgentTargets }) {
  // Comes before the check for loading, so an empty log says so even while a filtered request is
  // open.
  if (log.audit.length === 0) {
    return (
      <p className="empty">
        <b>Nothing has used your logins yet</b>
        Every use will show here with the agent, item, time and result.
      </p>
    )
  }
  if (log.isLoading || log.events.length === 0) {
    return (
      <p className="empty" role="status">
        {log.isLoading ? 'Loading filtered events…' : 'No events match these filters'}
      </p>
    )
  }
  // The capital matters: JSX would take a name in lower case for an HTML element.
  const List = log.choice.view === 'runs' ? RunList : EventTable
  return <List events={log.events} targets={targets} />
}

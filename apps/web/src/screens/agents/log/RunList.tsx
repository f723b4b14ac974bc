/*
 * Groups events into runs and draws a row for each: who did what with which items, how long it
 * took and how it ended. RunList groups the events and limits how many runs are drawn, and RunRow
 * works out from a single run what may be said about its site and its approval.
 */
import type { GrantTarget } from '@orvane-tavra/agent-broker'
import { type AgentRun, type AuditEventNow, groupAuditByRun } from '@orvane-tavra/web-core/agent-console'
import { useMemo } from 'react'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { useLongList } from '../../../ui/use-long-list.tsx'
import { useAgentName } from '../identities/AgentName.tsx'
import { type AgentTargets, TargetTile } from '../targets/agent-targets.tsx'
import { savedSite } from '../targets/approval-site.ts'
import { SiteName } from '../targets/SiteName.tsx'
import { formatAgentTime } from './agent-time.ts'
import { formatRunDuration } from './audit-choices.ts'
import { ResultTag } from './ResultTag.tsx'

interface RunListProps {
  events: readonly AuditEventNow[]
  targets: AgentTargets
}

/** What each agent did in one go, the newest first. */
export function RunList({ events, targets }: RunListProps) {
  // Grouping again only for new events also keeps the identity of the array between renders.
  const runs = useMemo(() => groupAuditByRun(events), [events])
  // Draws 50 runs at a time: of 120 runs first 50, then 100, then all.
  const { shown, showMore } = useLongList(runs, 50)
  return (
    <div className="group" {...useKeptFocus<HTMLDivElement>()}>
      <ol className="card card-lines log">
        {shown.map((run) => (
          <RunRow key={run.runId ?? run.events[0]!.id} run={run} targets={targets} />
        ))}
      </ol>
      {showMore}
    </div>
  )
}

function RunRow({ run, targets }: { run: AgentRun; targets: AgentTargets }) {
  // The tile below takes the first target, so a run has to name at least one.
  const used = run.targets.map(targetOf)
  const count = run.events.length
  const name = useAgentName()(run.agentId)
  // With several items, a site couldn't be matched to one of them. The dates below are compared as
  // text, which works while both are ISO times of the same form. A change at the very start of the
  // run still counts as unchanged.
  const login = used.length === 1 ? targets.payload(used[0]!) : undefined
  // The log names no site. The login tells which it was only if it hasn't been changed since.
  const site = login?.updatedAt && login.updatedAt <= run.startedAt && savedSite(login)
  const begun = run.events.filter(({ eventType }) => eventType === 'execution.started')
  // `every` is true for an empty list, so a run that started nothing needs the check of the
  // length. One start without an approval is enough to leave the words out.
  const isApproved = begun.length > 0 && begun.every(({ approvalId }) => approvalId)
  return (
    <li>
      <TargetTile targets={targets} target={used[0]!} size="small" />
      <span className="row-text">
        <span>
          {name} {run.operations.join(', ').toLowerCase()}{' '}
          <b>{used.map((target) => targets.label(target)).join(', ')}</b>
          {site && (
            <small>
              {' '}
              <SiteName host={site} />
            </small>
          )}
        </span>
        <small>
          {name !== run.agentId && (
            <>
              <code>{run.agentId}</code>
              {' · '}
            </>
          )}
          {count} {count === 1 ? 'event' : 'events'} · {formatRunDuration(run.durationMs)}
          {isApproved && ' · you approved it'}
          {run.runId && (
            <>
              {' · '}
              <code>{run.runId}</code>
            </>
          )}
        </small>
      </span>
      <span className="log-end">
        <ResultTag status={run.status} />
        <time dateTime={run.startedAt}>{formatAgentTime(run.startedAt)}</time>
      </span>
    </li>
  )
}

/** A run names its targets by type and id, with a colon between them. Ids may have colons too. */
function targetOf(text: string): GrantTarget {
  // For example, "vault:a:b" gives the type "vault" and the id "a:b". Taking only the second piece
  // would cut the id short.
  const [type, ...id] = text.split(':')
  return { type: type as GrantTarget['type'], id: id.join(':') }
}

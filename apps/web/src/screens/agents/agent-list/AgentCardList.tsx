/*
 * Lists the installs of agents as cards that open on a click. The active grants are grouped by
 * agent once, and each card then gets the part that belongs to its own install. The time of last
 * use is looked up in the log by agent, not by install. The card itself only turns these values
 * into text and tags.
 */
import type { VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { itemCount } from '@orvane-tavra/tavra-ui'
import type { AgentGrantView, GrantBindings } from '@orvane-tavra/web-core/records'
import { useId, useMemo } from 'react'
import { useLongList } from '../../../ui/use-long-list.tsx'
import { AgentLogo } from '../identities/AgentLogo.tsx'
import { agentName } from '../identities/agent-names.ts'
import { formatAgentTime } from '../log/agent-time.ts'
import { type AgentInstallRow, grantScopeSummary, grantsForAgent } from '../passports/installs.ts'

interface AgentCardListProps {
  installs: readonly AgentInstallRow[]
  activeGrants: readonly AgentGrantView[]
  /**
   * Ties a grant's id to the uid of an install. Without it, the grants of two installs of one
   * agent couldn't be told apart.
   */
  bindings: GrantBindings
  /** The newest first. */
  audit: readonly VaultAuditEvent[]
  /** Says which agents are connected. Without a list of tokens nobody knows. */
  showsConnections?: boolean
  /**
   * Receives the install itself, so the caller has both the agent and the uid, if there is one.
   */
  onOpen: (install: AgentInstallRow) => void
}

/**
 * The last use is the first matching event in `audit`, so a log in another order would show an
 * older time.
 */
export function AgentCardList({ installs, activeGrants, bindings, audit, ...props }: AgentCardListProps) {
  const { shown, showMore } = useLongList(installs)
  // Saves each card a pass through all grants. An agent without grants is missing from the map and
  // falls back to an empty list.
  const grantsByAgent = useMemo(() => Map.groupBy(activeGrants, ({ agentId }) => agentId), [activeGrants])
  return (
    <>
      <div className="card card-lines">
        {shown.map((install) => (
          <AgentCard
            key={install.key}
            install={install}
            grants={grantsForAgent(grantsByAgent.get(install.agent) ?? [], install.agent, install.agentUid, bindings)}
            // The log may not say which install it was, so all installs of an agent show the same time.
            lastUsedAt={audit.find((event) => event.agentId === install.agent && isUse(event))?.createdAt}
            showsConnection={props.showsConnections ?? true}
            onOpen={() => props.onOpen(install)}
          />
        ))}
      </div>
      {showMore}
    </>
  )
}

/** Not a question, and nothing that was refused. */
const isUse = ({ eventType }: VaultAuditEvent) => eventType.startsWith('execution.')

interface AgentCardProps {
  install: AgentInstallRow
  grants: readonly AgentGrantView[]
  /**
   * Left out when the log holds no use by this agent. The card then says "Not used yet".
   */
  lastUsedAt?: string
  showsConnection: boolean
  onOpen: () => void
}

/**
 * The whole card is one button. Its `aria-label` replaces the inner text as the name, so scope and
 * tags are linked to it as a description.
 */
function AgentCard({ install, grants, lastUsedAt, showsConnection, onOpen }: AgentCardProps) {
  const { agent, agentUid, label } = install
  // Keeps the ids of the described parts unique, as there are many cards on a page.
  const id = useId()
  // Null stands for the whole vault and must not be read as zero items. A number goes to
  // `itemCount`, which gives "1 item" for one.
  const items = grantScopeSummary(grants)
  return (
    <button
      type="button"
      className="line agent-row"
      aria-label={`Open agent ${agent}${label ? ` ${label}` : ''}`}
      aria-describedby={`${id}scope ${id}tags`}
      onClick={onOpen}
    >
      <AgentLogo agentId={agent} />
      <span className="row-text">
        <span>
          <b>{agentName(agent)}</b>
          {label && (
            <small>
              {' · '}
              <q dir="auto">{label}</q>
            </small>
          )}
        </span>
        <small id={`${id}scope`}>
          Grant scope: {items === null ? 'whole vault' : itemCount(items)} ·{' '}
          {lastUsedAt ? (
            <>
              used <time dateTime={lastUsedAt}>{formatAgentTime(lastUsedAt)}</time>
            </>
          ) : (
            'Not used yet'
          )}
        </small>
      </span>
      <span id={`${id}tags`} className="actions">
        {showsConnection &&
          (agentUid ? <span className="tag tag-ok">Connected</span> : <span className="tag">No token</span>)}{' '}
        {grants.some(({ accessDecision }) => accessDecision === 'ask') && <span className="tag">Approval needed</span>}
      </span>
    </button>
  )
}

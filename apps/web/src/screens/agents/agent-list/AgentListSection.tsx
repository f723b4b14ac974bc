/*
 * Puts together the main page of the agents screen: secrets to rotate, the agents or a first-time
 * guide, the connection card and the latest events. Data comes in through props and choices go out
 * through callbacks. The only state kept here is in the rotation card, which remembers the last
 * stop it has seen so that it scrolls into sight once for a new one. A placeholder for the time of
 * loading is exported beside it.
 */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { useEffect, useRef } from 'react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { ConnectAgentCard } from '../connect/ConnectAgentCard.tsx'
import type { AgentData } from '../console/agent-data.ts'
import type { AgentOverview } from '../console/agent-overview.ts'
import type { AgentTokens } from '../console/use-agent-tokens.ts'
import { EventRow } from '../log/EventRow.tsx'
import { RotationGroup } from '../stop-all/RotationGroup.tsx'
import type { SecretsToRotate } from '../stop-all/use-stop-all.ts'
import type { AgentTargets } from '../targets/agent-targets.tsx'
import { AgentCardList } from './AgentCardList.tsx'
import { secretsToRotate } from './secrets-to-rotate.ts'

/**
 * The log has the newest event first, so cutting it at the start keeps the latest ones.
 */
const RECENT_EVENTS = 8

interface AgentListSectionProps extends Pick<AgentOverview, 'agentIds' | 'installs' | 'activeGrants'> {
  calls: AgentCalls
  /** Whether the server has accounts. Only then agents have tokens. */
  accountsMode: boolean
  data: Pick<AgentData, 'bindings' | 'audit'>
  /**
   * While the tokens are unknown the cards show no connection tag, because "No token" would be a
   * claim that nobody can back.
   */
  tokens: Pick<AgentTokens, 'isUnknown'>
  items: readonly DecryptedItem[]
  targets: AgentTargets
  /** Null until all agents were stopped. */
  toRotate: SecretsToRotate | null
  /**
   * The uid is missing for an install without a token, and then the agent id alone has to do.
   */
  onOpenAgent: (agentId: string, agentUid?: string) => void
  onOpenItem: (itemId: string) => void
  /**
   * `ConnectAgentCard` takes the mere presence of this callback as the sign that the gateway runs.
   * Pass undefined, not an empty function, where it doesn't.
   */
  onOpenShield?: () => void
  onGiveAccess: () => void
}

export function AgentListSection(props: AgentListSectionProps) {
  const { agentIds, installs, activeGrants, data, targets } = props
  // The number beside the heading counts agents, not grants: three grants held by two agents give
  // "2 with grants".
  return (
    <>
      <RotationCard items={props.items} afterStop={props.toRotate} onOpen={props.onOpenItem} />
      {agentIds.length === 0 ? (
        <FirstAgent onGiveAccess={props.onGiveAccess} />
      ) : (
        <section className="group">
          <header className="line">
            <h2>Your agents</h2>
            <span className="note">{new Set(activeGrants.map(({ agentId }) => agentId)).size} with grants</span>
          </header>
          <AgentCardList
            installs={installs}
            activeGrants={activeGrants}
            bindings={data.bindings}
            audit={data.audit}
            showsConnections={props.accountsMode && !props.tokens.isUnknown}
            onOpen={({ agent, agentUid }) => props.onOpenAgent(agent, agentUid)}
          />
        </section>
      )}
      <div className="group">
        <ConnectAgentCard calls={props.calls} onOpenShield={props.onOpenShield} />
        <p className="note">
          An agent running as your computer user can read another local agent’s token. Only connect local agents you
          trust, and revoke a token you no longer need.
        </p>
      </div>
      <section className="group">
        <h2>Recent activity</h2>
        {data.audit.length === 0 ? (
          <p className="note">No agent activity yet.</p>
        ) : (
          <ol className="card card-lines log">
            {data.audit.slice(0, RECENT_EVENTS).map((event) => (
              <EventRow key={event.id} event={event} targets={targets} />
            ))}
          </ol>
        )}
      </section>
    </>
  )
}

/** Stands where the agents will be. */
export function LoadingAgents() {
  // Uses the same heading and card classes as the real list. The rows have no text, so the label
  // on the status region tells a screen reader what is going on.
  return (
    <section className="group">
      <h2>Your agents</h2>
      <div className="card card-lines" role="status" aria-busy="true" aria-label="Loading agents">
        {[1, 2, 3].map((card) => (
          <div key={card} className="line agent-loading">
            <span className="tile tile-letter" />
            <span />
          </div>
        ))}
      </div>
    </section>
  )
}

/**
 * The order matters, because the number shown comes from the index: the first step reads "01 ·
 * Agents". `name` is also the React key and must stay unique.
 */
const STEPS = [
  {
    name: 'Agents',
    title: 'Pick who can ask',
    text: 'Agents such as Claude Code, Codex or ChatGPT get nothing unless you give them access here.',
  },
  {
    name: 'Passport',
    title: 'Decide what it can do',
    text: 'Name the items, Use or more, spending limits and how long. The agent can’t change its own access.',
  },
  {
    name: 'Approvals',
    title: 'Say yes, once',
    text: 'With “Ask me before every use” you see each request with its exact item, and approve once or deny.',
  },
]

/**
 * Shown in place of the list while there are no agents at all. An agent without grants is enough
 * to bring the list instead.
 */
function FirstAgent({ onGiveAccess }: { onGiveAccess: () => void }) {
  return (
    <section className="group">
      <header className="line">
        <div>
          <h2>Give your first agent access</h2>
          <p className="note">An agent with access can use the logins you name, and nothing else in your vault.</p>
        </div>
        <button type="button" className="button" onClick={onGiveAccess}>
          Give an agent access
        </button>
      </header>
      <ol className="columns">
        {STEPS.map(({ name, title, text }, index) => (
          <li key={name}>
            <p className="eyebrow">
              0{index + 1} · {name}
            </p>
            <h3>{title}</h3>
            <p className="note">{text}</p>
          </li>
        ))}
      </ol>
    </section>
  )
}

interface RotationCardProps {
  items: readonly DecryptedItem[]
  /** Null until all agents were stopped. */
  afterStop: SecretsToRotate | null
  onOpen: (itemId: string) => void
}

/** Stands first, comes into sight after a stop, and stays until each secret is changed. */
function RotationCard({ items, afterStop, onOpen }: RotationCardProps) {
  // Null while the card draws nothing.
  const card = useRef<HTMLElement>(null)
  // Starts with the value of the first render, so coming back to the page after a stop doesn't
  // scroll. Only a later, different result does.
  const seen = useRef(afterStop)
  useEffect(() => {
    // The card is in the document at this point, because a value in `afterStop` keeps it drawn
    // even without secrets. `nearest` doesn't move the page if the card is already in view.
    if (afterStop && afterStop !== seen.current) card.current!.scrollIntoView({ block: 'nearest' })
    seen.current = afterStop
  }, [afterStop])

  const secrets = secretsToRotate(items, afterStop)
  // After a stop the card stays even with nothing to list, so that the owner sees the outcome.
  if (secrets.length === 0 && !afterStop) return null
  // A secret that an agent could have read or edited is urgent. `USE` alone goes to `later`, `USE`
  // with `REVEAL` to `now`. `Object.groupBy` leaves out a group without members, hence the
  // defaults.
  const { now = [], later = [] } = Object.groupBy(secrets, ({ operations }) =>
    operations.includes('REVEAL') || operations.includes('EDIT') ? 'now' : 'later',
  )
  // Only right after a stop the page knows that no other secrets are left.
  const isComplete = afterStop?.isComplete ?? false
  // An empty group is drawn only after a complete check, since its text says that there are no
  // such secrets. Otherwise a group needs at least one entry.
  return (
    <section ref={card} className="card" aria-labelledby="to-rotate">
      <h2 id="to-rotate">Secrets to rotate</h2>
      {afterStop && !isComplete && <p className="note">We couldn’t check all of your secrets.</p>}
      {(isComplete || now.length > 0) && (
        <RotationGroup title="Rotate now" entries={now} empty="No secrets need immediate rotation." onOpen={onOpen} />
      )}
      {(isComplete || later.length > 0) && (
        <RotationGroup
          title="Rotate if worried"
          entries={later}
          empty="No use-only secrets to review."
          onOpen={onOpen}
        />
      )}
    </section>
  )
}

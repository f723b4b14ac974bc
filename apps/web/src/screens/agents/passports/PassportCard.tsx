/*
 * Draws the summary of an install from values that the caller has already worked out: a number, a
 * title, an optional note and a list of facts. It reads and changes nothing itself, so the order
 * and wording of the facts are the caller's.
 */
import type { ReactNode } from 'react'
import { AgentLogo } from '../identities/AgentLogo.tsx'
import { shortInstallId } from '../identities/agent-tokens.ts'

/** Returns, for example, "OT-K4M9T2X". */
export const passportNumber = (agentUid?: string | null) => `OT-${agentUid ? shortInstallId(agentUid) : 'PENDING'}`

/**
 * The name is also the React key of its line, so two facts on one card mustn't share a name.
 */
export type PassportFact = readonly [name: string, value: ReactNode]

interface PassportCardProps {
  agentId: string
  agentUid?: string | null
  title: string
  note?: string
  facts: readonly PassportFact[]
  /** Also draws the line that machines read on other passports. */
  hasMachineLine?: boolean
}

/** Sums up what an install may do, in the shape of a passport. */
export function PassportCard({ agentId, agentUid, title, note, facts, hasMachineLine }: PassportCardProps) {
  // The machine line puts the agent's id in capitals and turns its hyphens into fillers:
  // "tax-helper" gives "P<OTAVRA<TAX<HELPER" with more fillers behind it. It is hidden from screen
  // readers, which would spell out the signs.
  return (
    <div className="passport">
      <p className="line">
        <span className="wordmark">
          <span>Orvane</span> Tavra
        </span>
        <span className="eyebrow">Agent passport</span>
      </p>
      <div className="who">
        <AgentLogo agentId={agentId} size="large" />
        <div>
          <code>{passportNumber(agentUid)}</code>
          <h2>{title}</h2>
          {note && <p className="note">{note}</p>}
        </div>
      </div>
      <dl>
        {facts.map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      {hasMachineLine && (
        <code aria-hidden="true">{`P<OTAVRA<${agentId.toUpperCase().replaceAll('-', '<')}<<<<<<<<`}</code>
      )}
    </div>
  )
}

/*
 * Draws the agent, item, operations, uses and status of one grant as five table cells without a
 * row of their own. The caller supplies the row and adds its cells after these, so their order
 * must match the table's first five headings.
 */
import type { AccessGrant, VaultOperation } from '@orvane-tavra/agent-broker'
import { PERMISSION_LABELS } from '@orvane-tavra/tavra-ui'
import { memo } from 'react'
import { ACTIVE_OPERATIONS } from '../give-access/access-form.ts'
import { AgentLogo } from '../identities/AgentLogo.tsx'
import { AgentName } from '../identities/AgentName.tsx'
import { type AgentTargets, TargetTile } from '../targets/agent-targets.tsx'

interface GrantFactsProps {
  grant: AccessGrant
  targets: AgentTargets
  isAwaiting: boolean
  /**
   * Ready-made text. A plain string and a boolean compare equal between renders, whereas a fresh
   * status object would defeat `memo`. `grant` and `targets` must keep their identity for the same
   * reason.
   */
  status: string
}

/** The first cells of a grant's row. They are drawn again only when they change: an account may have 1,000 grants. */
export const GrantFacts = memo(function GrantFacts({ grant, targets, isAwaiting, status }: GrantFactsProps) {
  return (
    <>
      <td>
        <span className="who">
          <AgentLogo agentId={grant.agentId} size="small" />
          <AgentName agentId={grant.agentId} />
        </span>
      </td>
      <td>
        <span className="who">
          <TargetTile targets={targets} target={grant.target} size="small" />
          <b>{targets.label(grant.target)}</b>
        </span>
      </td>
      <td className="grant-can">
        {grant.operations.map((operation) => (
          <OperationLabel key={operation} operation={operation} />
        ))}
      </td>
      <td className="grant-uses">
        {grant.usedCount} of {grant.maxUses}
      </td>
      <td className="grant-status">
        <span className={isAwaiting ? 'tag tag-warn' : 'tag'}>{status}</span>
      </td>
    </>
  )
})

/**
 * The wider type lets any string be looked up and makes a missing label show up as undefined.
 */
const LABELS: Partial<Record<string, string>> = PERMISSION_LABELS

/**
 * Looks the label up in lower case, so `USE` is found under `use`, and falls back to the raw
 * operation when there is none.
 */
function OperationLabel({ operation }: { operation: VaultOperation }) {
  const label = LABELS[operation.toLowerCase()] ?? operation
  if (ACTIVE_OPERATIONS.includes(operation)) return <span>{label}</span>
  return (
    <small title="Agents can only use items for now. Approving this won't let them do it.">{label} (not active)</small>
  )
}

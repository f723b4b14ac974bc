import { PERMISSION_LABELS } from '@orvane-tavra/tavra-ui'
import type { AgentApprovalView } from '@orvane-tavra/web-core/records'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import type { AgentData } from '../agent-data.ts'
import { formatAgentTime } from '../agent-tables.ts'
import { type AgentTargets, TargetTile } from '../agent-targets.tsx'
import { ExposureLine } from '../exposure/ExposureLine.tsx'
import { grantState } from '../grant-state.ts'
import { approvalInstallLabel, credentialStatus } from '../identities/agent-tokens.ts'
import { SiteName } from '../SiteName.tsx'
import { ApprovalInputSummary } from './ApprovalInputSummary.tsx'
import { Ask } from './Ask.tsx'
import { approvalSite } from './approval-site.ts'
import { Claim } from './Claim.tsx'
import { useAnswer } from './use-answer.ts'

interface UseApprovalCardProps {
  approval: AgentApprovalView
  data: Pick<AgentData, 'grants' | 'tokens'>
  targets: AgentTargets
  calls: Pick<AgentCalls, 'decideAgentApproval'>
  onLost: () => void
  /** Gets what there is to tell the owner after their answer. */
  onDecided: (message: string) => void
}

/** An agent asks before it uses, reveals, edits or shares something, once. */
export function UseApprovalCard({ approval, data, targets, calls, onLost, onDecided }: UseApprovalCardProps) {
  const { sending, error, send } = useAnswer({ onLost, lateCode: 'forbidden' })
  const { id, agentId, agentUid, operation, purpose, createdAt } = approval
  const target = { type: approval.targetType, id: approval.targetId }
  const payload = targets.payload(target)
  const grant = data.grants.find((known) => known.id === approval.grantId)
  // Approving would change nothing, and the agent would be refused all the same.
  const isVoid = grant && (grantState(grant, Date.now()) !== 'active' || grant.accessDecision === 'deny')
  const activeTokens = data.tokens.filter((token) => credentialStatus(token, Date.now()) === 'active')
  const install = approvalInstallLabel(activeTokens, agentId, agentUid)
  const who = install ? `${agentId} (${install})` : agentId
  const verb = operation.toLowerCase()
  const site = approvalSite(approval, grant, payload)
  const isLoginUse = operation === 'USE' && payload?.type === 'login'

  const decide = (answer: 'approve' | 'deny', message: string) =>
    send(
      answer,
      () => calls.decideAgentApproval(id, answer),
      () => onDecided(message),
    )

  return (
    <article className="card question" aria-busy={sending !== null}>
      <header className="line">
        <h3>{isLoginUse ? 'Use a login' : (PERMISSION_LABELS[verb as keyof typeof PERMISSION_LABELS] ?? operation)}</h3>
        <time className="note" dateTime={createdAt}>
          {formatAgentTime(createdAt)}
        </time>
      </header>
      <Ask
        agentId={agentId}
        install={install}
        wants={`wants to ${verb}`}
        tile={<TargetTile targets={targets} target={target} />}
      >
        <b>{targets.label(target)}</b> <small>{site && <SiteName host={site} />}</small>
      </Ask>
      <Claim purpose={purpose} runId={approval.runId} isAgreed={purpose === grant?.purpose} />
      {isLoginUse && <p className="note">Tavra fills the password into the site. It never goes to the agent.</p>}
      <ApprovalInputSummary approval={approval} />
      <ExposureLine grant={grant} />
      {isVoid && <p className="error">This agent may no longer use it, so there is nothing to approve.</p>}
      {error && (
        <p className="error" role="alert">
          {error}
        </p>
      )}
      <div className="answers">
        <button
          type="button"
          className="button"
          aria-label={`Deny ${who} request`}
          disabled={sending !== null}
          onClick={() => decide('deny', 'Denied. Nothing was shared.')}
        >
          {sending === 'deny' ? 'Denying…' : 'Deny'}
        </button>
        <button
          type="button"
          className={operation === 'SHARE' ? 'button button-danger' : 'button'}
          aria-label={`Approve ${who} request`}
          disabled={sending !== null || isVoid}
          onClick={() => decide('approve', 'Approved. Allowed this one time.')}
        >
          {sending === 'approve' ? 'Approving…' : 'Approve once'}
        </button>
      </div>
    </article>
  )
}

import { approvalIsFor } from '@orvane-tavra/agent-broker'
import { PERMISSION_LABELS } from '@orvane-tavra/tavra-ui'
import { titleOf } from '@orvane-tavra/web-core'
import type { AgentApprovalView, AgentGrantView } from '@orvane-tavra/web-core/records'
import { useState } from 'react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { ExposureLine } from '../exposure/ExposureLine.tsx'
import { isGrantUsable } from '../grants/grant-state.ts'
import { approvalInstallLabel, credentialStatus } from '../identities/agent-tokens.ts'
import { formatAgentTime } from '../log/agent-time.ts'
import { type AgentTargets, TargetTile } from '../targets/agent-targets.tsx'
import { otherSite, savedSite } from '../targets/approval-site.ts'
import { SiteName } from '../targets/SiteName.tsx'
import { Answers } from './Answers.tsx'
import { ApprovalInputSummary } from './ApprovalInputSummary.tsx'
import { Ask } from './Ask.tsx'
import { Claim } from './Claim.tsx'
import type { QuestionData } from './QuestionCard.tsx'
import { type QuestionPlace, useAnswer } from './use-answer.ts'

interface UseApprovalCardProps extends QuestionPlace {
  approval: AgentApprovalView
  data: QuestionData
  targets: AgentTargets
  calls: Pick<AgentCalls, 'getAgentGrant' | 'decideAgentApproval'>
  /** Gets what there is to tell the owner after their answer. */
  onDecided: (message: string) => void
}

/** An agent asks before it uses, reveals, edits or shares something, once. */
export function UseApprovalCard({ approval, data, targets, calls, onDecided, ...place }: UseApprovalCardProps) {
  const { sending, error, isTooSoon, send, showError } = useAnswer({ ...place, lateCode: 'forbidden' })
  const { id, agentId, agentUid, operation, purpose, createdAt } = approval
  const target = { type: approval.targetType, id: approval.targetId }
  const payload = targets.payload(target)
  const grant = data.grants.find((known) => known.id === approval.grantId)
  const [foundVoid, setFoundVoid] = useState('')
  const whyVoid = foundVoid || (grant ? whyVoidUnder(grant, approval) : '')
  const activeTokens = data.tokens.filter((token) => credentialStatus(token, Date.now()) === 'active')
  const install = approvalInstallLabel(activeTokens, agentId, agentUid)
  const who = install ? `${agentId} (${install})` : agentId
  const verb = operation.toLowerCase()
  const site = savedSite(payload)
  const username = targets.username(target)
  const unsaved = otherSite(approval, grant, payload)
  const isAgain = !whyVoid && isAskedAgain(approval, data.approved)
  const isLoginUse = operation === 'USE' && payload?.type === 'login'

  /** Returns why it wasn't approved, or an empty text. */
  async function approveIfUsable(): Promise<string> {
    // The owner may have changed the access on another device, or the agent used it, since this page read it.
    const reason = whyVoidUnder(await calls.getAgentGrant(approval.grantId), approval)
    if (!reason) await calls.decideAgentApproval(id, 'approve')
    return reason
  }

  const approve = () =>
    send('approve', approveIfUsable, (reason) => {
      if (!reason) return onDecided('Approved. Allowed this one time.')
      setFoundVoid(reason)
      showError('')
    })

  const deny = () =>
    send(
      'deny',
      () => calls.decideAgentApproval(id, 'deny'),
      () => onDecided('Denied. Nothing was shared.'),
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
        {/* A long name is cut, and the user name must not be. */}
        <b>{payload ? titleOf(payload) : targets.label(target)}</b>{' '}
        <small>
          {username}
          {username && site && ' · '}
          {site && <SiteName host={site} />}
        </small>
      </Ask>
      {unsaved && (
        <p className="error" role="alert">
          It wants to use this on <SiteName host={unsaved} />, which isn’t the saved site. Tavra won’t use it there.
        </p>
      )}
      <Claim purpose={purpose} isAgreed={purpose === grant?.purpose} />
      {(isLoginUse || isAgain) && (
        <p className="note">
          {isLoginUse && 'Tavra fills the password into the site. It never goes to the agent.'}{' '}
          {isAgain && <b>You approved this before, but the access has changed since.</b>}
        </p>
      )}
      <ApprovalInputSummary approval={approval} />
      {!foundVoid && <ExposureLine grant={grant} />}
      {whyVoid && (
        <p className="error" role="alert">
          {whyVoid}
        </p>
      )}
      <Answers who={who} sending={sending} error={error} isTooSoon={isTooSoon} onDeny={deny}>
        <button
          type="button"
          className={operation === 'SHARE' ? 'button button-danger' : 'button'}
          aria-label={`Approve ${who} request`}
          disabled={sending !== null || whyVoid !== ''}
          onClick={approve}
        >
          {sending === 'approve' ? 'Approving…' : 'Approve once'}
        </button>
      </Answers>
    </article>
  )
}

/** Returns why a yes would change nothing: the agent would be refused all the same. Returns an empty text where it counts. */
function whyVoidUnder(grant: AgentGrantView | null, { grantRevision }: AgentApprovalView): string {
  if (!grant || !isGrantUsable(grant, Date.now()))
    return 'This agent may no longer use it, so there is nothing to approve.'
  // A page may have read the grant before the agent asked.
  if (grant.revision <= grantRevision) return ''
  return 'The access has changed since this was asked, so it can’t be approved any more. If the agent still needs it, it asks again.'
}

/** Each use of a grant changes it, and what was approved under its earlier state can't be used any more. */
function isAskedAgain(approval: AgentApprovalView, approved: readonly AgentApprovalView[]): boolean {
  return approved.some(
    (earlier) =>
      earlier.grantRevision < approval.grantRevision &&
      approvalIsFor(earlier, { ...approval, grantRevision: earlier.grantRevision }),
  )
}

import { describeAccess } from '@orvane-tavra/web-core/agent-console'
import { ExposureLine } from '../exposure/ExposureLine.tsx'
import { AskEachTime } from '../grants/AskEachTime.tsx'
import { isAtProvider } from '../identities/agent-presets.ts'
import { expiryOf, GRANT_EXPIRY_CHOICES } from './access-form.ts'
import type { GiveAccess } from './use-give-access.ts'

/** What the owner is about to allow, what it could cost, and both answers. */
export function AccessOutcome({ giveAccess }: { giveAccess: GiveAccess }) {
  const { form, change, choice, isSaving, canSubmit, close } = giveAccess
  const { option, agentId, limits, spendError, targetProblem, remark } = choice
  const asksAlways = isAtProvider(agentId)
  const now = Date.now()
  const preview = describeAccess({
    agentId: form.agentId,
    targetLabel: option?.label,
    operations: form.operations,
    approvalMode: asksAlways ? 'per_use' : form.approvalMode,
    expiresLabel: GRANT_EXPIRY_CHOICES.find(({ value }) => value === form.expires)?.label,
    maxUses: Number(form.maxUses),
    wholeVault: option?.target.type === 'vault',
  })
  return (
    <div className="group">
      <div className="group" aria-live="polite">
        <div className="well">
          <p className="eyebrow">PREVIEW</p>
          <p>{preview.can}</p>
          {preview.cannot && <p className="quiet">{preview.cannot}</p>}
        </div>
        {remark && (
          <p className="banner banner-warn">
            <span>{remark}</span>
          </p>
        )}
      </div>
      {!spendError && (
        <ExposureLine
          grant={{ ...limits, target: option?.target, maxUses: Number(form.maxUses), expiresAt: expiryOf(form, now) }}
          now={now}
        />
      )}
      {targetProblem && (
        <p className="error" role="alert">
          {targetProblem}
        </p>
      )}
      <AskEachTime agentId={agentId} asksAlways={asksAlways} approvalMode={form.approvalMode} change={change} />
      <div className="answers">
        <button type="button" className="button" onClick={close}>
          Cancel
        </button>
        <button type="submit" className="button" disabled={!canSubmit}>
          {isSaving ? 'Giving access…' : 'Give access'}
        </button>
      </div>
    </div>
  )
}

/*
 * Draws the closing part of the give-access form: a preview of the terms, the worst case, whatever
 * still stands in the way, and the two buttons. It keeps no state of its own; everything comes
 * from the giveAccess object, and edits go back through its `change`. "Give access" has no click
 * handler, so saving depends on the submit handler of the form around it.
 */
import { useId } from 'react'
import { ExposureLine } from '../exposure/ExposureLine.tsx'
import { AskEachTime } from '../grants/AskEachTime.tsx'
import { termsOf } from '../grants/grant-terms.ts'
import { TermsPreview } from '../grants/TermsFields.tsx'
import { agentName } from '../identities/agent-names.ts'
import { isAtProvider } from '../identities/agent-presets.ts'
import type { GiveAccess } from './use-give-access.ts'

/** What the owner is about to allow, what it could cost, and both answers. */
export function AccessOutcome({ giveAccess }: { giveAccess: GiveAccess }) {
  const { form, change, choice, isSaving, missing, canSubmit, close } = giveAccess
  const { option, agentId, limits, spendError, targetProblem, remark } = choice
  // For such an agent the preview shows approval before every use, whatever form.approvalMode
  // holds. The form's own value isn't changed by that.
  const asksAlways = isAtProvider(agentId)
  // Links the button to the reason why it is disabled, so that a screen reader announces both
  // together.
  const missingId = useId()
  // One reading of the clock serves both termsOf and ExposureLine, so the expiry and the days
  // counted up to it start from the same moment.
  const now = Date.now()
  return (
    <div className="group">
      <div className="group" aria-live="polite">
        <TermsPreview
          form={form}
          agentId={agentName(form.agentId)}
          targetLabel={option?.label}
          operations={form.operations}
          approvalMode={asksAlways ? 'per_use' : form.approvalMode}
          wholeVault={option?.target.type === 'vault'}
        />
        {remark && (
          <p className="banner banner-warn">
            <span>{remark}</span>
          </p>
        )}
      </div>
      {!spendError && <ExposureLine grant={{ ...termsOf(form, limits, now), target: option?.target }} now={now} />}
      {targetProblem && (
        <p className="error" role="alert">
          {targetProblem}
        </p>
      )}
      <AskEachTime agentId={agentId} asksAlways={asksAlways} form={form} change={change} />
      {/* The field may stand far above. */}
      {missing && missing !== targetProblem && (
        <p className="note" id={missingId}>
          {missing}
        </p>
      )}
      <div className="answers">
        <button type="button" className="button" onClick={close}>
          Cancel
        </button>
        <button type="submit" className="button" disabled={!canSubmit} aria-describedby={missingId}>
          {isSaving ? 'Giving access…' : 'Give access'}
        </button>
      </div>
    </div>
  )
}

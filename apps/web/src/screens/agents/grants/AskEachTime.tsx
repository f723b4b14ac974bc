import { agentName } from '../identities/agent-names.ts'
import type { TermsFieldProps } from './TermsFields.tsx'

interface AskEachTimeProps extends TermsFieldProps {
  agentId: string
  /** The agent asks before each use, whatever is chosen here. */
  asksAlways: boolean
}

/** Whether the owner is asked before each use of an access. */
export function AskEachTime({ agentId, asksAlways, form, change }: AskEachTimeProps) {
  const isChosen = form.approvalMode === 'per_use'
  return (
    <label className="option">
      <input
        type="checkbox"
        checked={isChosen}
        onChange={(event) => change({ approvalMode: event.target.checked ? 'per_use' : 'none' })}
      />
      <span>
        Ask me before every use
        {asksAlways && !isChosen && (
          <>
            <br />
            <small className="note">{agentName(agentId)} asks every time anyway.</small>
          </>
        )}
      </span>
    </label>
  )
}

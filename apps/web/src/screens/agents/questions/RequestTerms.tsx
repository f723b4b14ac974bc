/*
 * Shows the terms of a grant as one closed line and, once opened, as fields. It keeps no terms
 * itself: each field reads `draft` and passes a partial change to `change`, which in
 * useAccessRequest merges it, stores it under the request's id and causes a new render. The closed
 * line reads the same draft, so it follows each edit. With `asksForLogin` the login choice is left
 * out here, because the hook wants it in plain sight instead.
 */
import { PERMISSION_DESCRIPTIONS, PERMISSION_LABELS } from '@orvane-tavra/tavra-ui'
import { useId } from 'react'
import { Field } from '../../../ui/Field.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { AskEachTime } from '../grants/AskEachTime.tsx'
import { expiryLabel } from '../grants/grant-terms.ts'
import { SpendFields } from '../grants/SpendFields.tsx'
import { ExpiryField, PurposeField, TermsPreview, UsesField } from '../grants/TermsFields.tsx'
import { agentName } from '../identities/agent-names.ts'
import { REQUEST_EXPIRY_CHOICES } from './access-request.ts'
import { LoginChoice } from './LoginChoice.tsx'
import type { useAccessRequest } from './use-access-request.ts'

type RequestTermsProps = Pick<
  ReturnType<typeof useAccessRequest>,
  'request' | 'logins' | 'login' | 'asksForLogin' | 'draft' | 'change'
>

/** What a yes allows, in one line, and behind it the form that changes it. */
export function RequestTerms({ request, logins, login, asksForLogin, draft, change }: RequestTermsProps) {
  const toggleId = useId()
  // Ties the note under the hosts field to its input for screen readers. useId gives each card its
  // own, since a list may show several of these forms at once.
  const hostsHintId = useId()
  // The draft holds typed text. An empty field gives 0 and letters give NaN, and neither is above
  // 0, so the line leaves the count out while termsProblem refuses the draft. “5” gives “, up to 5
  // times” and “1” gives “, up to 1 time”.
  const maxUses = Number(draft.maxUses)
  return (
    <details className="terms">
      <summary>
        <span>
          Each time after you approve, for {expiryLabel(draft.expires)}
          {maxUses > 0 && `, up to ${maxUses} ${maxUses === 1 ? 'time' : 'times'}`}
        </span>
        <b>Change</b>
        <Icon name="down" />
      </summary>
      <div className="form">
        {!asksForLogin && (
          <LoginChoice logins={logins} value={draft.loginId} onPick={(loginId) => change({ loginId })} />
        )}
        <div className="field">
          <span className="label" id={toggleId}>
            What can it do?
          </span>
          <button className="chip" type="button" aria-pressed="true" aria-label="Allow use" disabled>
            ✓ {PERMISSION_LABELS.use} <small>{PERMISSION_DESCRIPTIONS.use}</small>
          </button>
        </div>
        <div className="field-row">
          <ExpiryField form={draft} change={change} choices={REQUEST_EXPIRY_CHOICES} />
          <UsesField form={draft} change={change} />
        </div>
        <PurposeField form={draft} change={change} />
        <Field
          label="Only send to"
          placeholder="e.g. login.example.com, *.example.com"
          isMono
          aria-describedby={hostsHintId}
          value={draft.hostsText}
          onType={(hostsText) => change({ hostsText })}
        >
          <p className="note" id={hostsHintId}>
            Tavra fills only a site on this list. A “*.” entry covers the subdomains of the name after it, not the name
            itself. Leave it blank to allow the login’s own site only.
          </p>
        </Field>
        <div className="group">
          <SpendFields form={draft} change={change} />
          <AskEachTime agentId={request.agentId} asksAlways form={draft} change={change} />
        </div>
        {/* Only agents that run at their provider ask for access. Those ask before each use, whatever the grant says. */}
        <TermsPreview
          form={draft}
          agentId={agentName(request.agentId)}
          targetLabel={login?.title}
          operations={['USE']}
        />
      </div>
    </details>
  )
}

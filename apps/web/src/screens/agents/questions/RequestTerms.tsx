import { PERMISSION_DESCRIPTIONS, PERMISSION_LABELS } from '@orvane-tavra/tavra-ui'
import { describeAccess } from '@orvane-tavra/web-core/agent-console'
import { useId } from 'react'
import { Field } from '../../../ui/Field.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { Labelled } from '../../../ui/Labelled.tsx'
import { AskEachTime } from '../grants/AskEachTime.tsx'
import { SpendFields } from '../grants/SpendFields.tsx'
import { REQUEST_EXPIRY_CHOICES } from './access-request.ts'
import { LoginChoice } from './LoginChoice.tsx'
import type { useAccessRequest } from './use-access-request.ts'

type RequestTermsProps = Pick<
  ReturnType<typeof useAccessRequest>,
  'request' | 'logins' | 'login' | 'asksForLogin' | 'draft' | 'change'
>

/** What a yes allows, in one line, and behind it the form that changes it. */
export function RequestTerms({ request, logins, login, asksForLogin, draft, change }: RequestTermsProps) {
  const expiryId = useId()
  const toggleId = useId()
  const hostsHintId = useId()
  const expiresLabel = REQUEST_EXPIRY_CHOICES.find(([hours]) => hours === draft.expires)?.[1] ?? ''
  const maxUses = Number(draft.maxUses)
  // Only agents that run at their provider ask for access. Those ask before each use, whatever the grant says.
  const preview = describeAccess({
    agentId: request.agentId,
    targetLabel: login?.title,
    operations: ['USE'],
    expiresLabel,
    maxUses,
  })
  return (
    <details className="terms">
      <summary>
        <span>
          Each time after you approve, for {expiresLabel}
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
          <Labelled id={expiryId} label="Grant expiry">
            <select
              id={expiryId}
              className="input"
              value={draft.expires}
              onChange={(event) => change({ expires: event.target.value })}
            >
              {REQUEST_EXPIRY_CHOICES.map(([hours, label]) => (
                <option key={hours} value={hours}>
                  {label}
                </option>
              ))}
            </select>
          </Labelled>
          <Field
            label="Maximum uses"
            type="number"
            min={1}
            max={10_000}
            value={draft.maxUses}
            onType={(maxUses) => change({ maxUses })}
          />
        </div>
        <Field
          label="Purpose"
          maxLength={200}
          required
          value={draft.purpose}
          onType={(purpose) => change({ purpose })}
        />
        <Field
          label="Only send to"
          placeholder="e.g. login.example.com, *.example.com"
          isMono
          autoComplete="off"
          autoCapitalize="none"
          spellCheck={false}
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
          <AskEachTime agentId={request.agentId} asksAlways approvalMode={draft.approvalMode} change={change} />
        </div>
        <div className="well">
          <p className="eyebrow">PREVIEW</p>
          <p>{preview.can}</p>
          {preview.cannot && <p className="quiet">{preview.cannot}</p>}
        </div>
      </div>
    </details>
  )
}

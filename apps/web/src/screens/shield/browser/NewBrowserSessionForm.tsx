/*
 * Collects a draft for a new browser session, checks it at each render and sends it to the
 * gateway. The fields write into one draft through `change`, and the submit button stays disabled
 * while `browserSessionProblem` finds something wrong. After a start the draft is emptied, a
 * notice says that the ticket is copied, and `onDone` lets the parent read the sessions again.
 */
import { memo, useId, useMemo, useState } from 'react'
import { Field } from '../../../ui/Field.tsx'
import { Labelled } from '../../../ui/Labelled.tsx'
import { CopiedTicket } from '../pieces/CopiedTicket.tsx'
import { LinesField } from '../pieces/LinesField.tsx'
import type { ViewProps } from '../shell/view-props.ts'
import { ActionRulesFieldset } from './ActionRulesFieldset.tsx'
import {
  type BrowserDraft,
  browserSessionProblem,
  browserSessionRequest,
  EMPTY_BROWSER_DRAFT,
  SESSION_LENGTHS,
} from './browser-draft.ts'
import { type LoginChoices, loginChoices } from './login-choices.ts'

interface NewBrowserSessionFormProps extends Pick<ViewProps, 'gateway' | 'run' | 'items'> {
  /** Called once a session has started. */
  onDone: () => void
}

/** Lets the owner start a session for an agent elsewhere. */
export function NewBrowserSessionForm({ gateway, run, items, onDone }: NewBrowserSessionFormProps) {
  const [draft, setDraft] = useState(EMPTY_BROWSER_DRAFT)
  const [isStarting, setStarting] = useState(false)
  const [isCopied, setCopied] = useState(false)
  const id = useId()
  // The same map is kept while `items` is the same, which is what lets the memoised `LoginNames`
  // skip its render while the owner types.
  const logins = useMemo(() => loginChoices(items), [items])
  // Derived from the draft and not stored, so it can't lag behind the fields. It keeps the button
  // disabled from the start, but the sentence shows only once something is in the sites field.
  const problem = browserSessionProblem(draft, logins)

  function change(changes: Partial<BrowserDraft>) {
    // Merges into the latest draft, so two changes made before the next render both count.
    setDraft((last) => ({ ...last, ...changes }))
    // The notice is about the ticket made before, so it goes as soon as the owner begins on
    // another.
    setCopied(false)
  }

  /** Takes seconds: a browser has to start, and the relay to answer. */
  async function start() {
    // Comes before the wait, so that the disabled button stops the second press of a double click
    // and a submit by Enter.
    setStarting(true)
    await run(async () => {
      // The steps after this one run only if it succeeds. When it fails, the draft stays as typed
      // and no notice appears.
      await gateway.createBrowserSession!(browserSessionRequest(draft, logins))
      setDraft(EMPTY_BROWSER_DRAFT)
      setCopied(true)
      onDone()
    })
    // Outside the action given to `run`, so the button comes back after a failure that `run` has
    // dealt with, and the owner can try again.
    setStarting(false)
  }

  return (
    <form
      className="card form"
      onSubmit={(event) => {
        // Without this the browser would send the form itself and load the page again.
        event.preventDefault()
        void start()
      }}
    >
      <h3>New browser session</h3>
      <div className="field-row">
        <LinesField
          label="Sites your agent may visit (one per line)"
          rows={2}
          placeholder="shop.example"
          value={draft.sites}
          onType={(sites) => change({ sites })}
        />
        <Field
          label="What is this for? (optional, kept in the activity)"
          maxLength={200}
          placeholder="Check my order status"
          isProse
          value={draft.purpose}
          onType={(purpose) => change({ purpose })}
        />
      </div>
      <div className="field-row">
        <Field
          label="Saved login to sign in with (optional)"
          list={`${id}logins`}
          placeholder="Its name in your vault"
          value={draft.login}
          onType={(login) => change({ login })}
        />
        <LoginNames id={`${id}logins`} logins={logins} />
        <Labelled id={`${id}ends`} label="Session ends after">
          <select
            id={`${id}ends`}
            className="input"
            value={draft.minutes}
            onChange={(event) => change({ minutes: Number(event.target.value) })}
          >
            {SESSION_LENGTHS.map(({ minutes, label }) => (
              <option key={minutes} value={minutes}>
                {label}
              </option>
            ))}
          </select>
        </Labelled>
      </div>
      <ActionRulesFieldset rules={draft.rules} onChange={(rules) => change({ rules })} />
      <div className="line">
        <p className="note" role="status">
          {draft.sites && problem}
        </p>
        <button type="submit" className="button button-main" disabled={isStarting || problem !== ''}>
          {isStarting ? 'Starting the session…' : 'Start session and copy ticket'}
        </button>
      </div>
      {isCopied && <CopiedTicket next="Give it to your agent now." />}
    </form>
  )
}

/** Thousands of logins aren't gone through again for each letter that is typed. */
const LoginNames = memo(function LoginNames({ id, logins }: { id: string; logins: LoginChoices }) {
  // A datalist only suggests, and the field still takes any text. That is why the name is checked
  // against the same map before a start. The map's keys are unique, so they can serve as React
  // keys.
  return (
    <datalist id={id}>
      {[...logins.keys()].map((name) => (
        <option key={name} value={name} />
      ))}
    </datalist>
  )
})

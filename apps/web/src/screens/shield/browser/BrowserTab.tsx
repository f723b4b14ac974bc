/*
 * Shows the owner what agents do in the browser and takes her answers. `useAgentBrowser` holds the
 * polled state, and `BrowserTab` passes its result down to the sections. Answering and ending go
 * through that hook, which marks itself busy, runs the call and reads again. The form for a new
 * session calls the gateway itself and only asks for a fresh read when it is done. Requests and
 * activity appear only when there are some, while the sessions section has a text for an empty
 * list.
 */
import type { BrowserRequest } from '@orvane-tavra/desktop-bridge'
import { useId } from 'react'
import { useTimeToLook } from '../../../ui/use-time-to-look.ts'
import { WithAddresses } from '../../../ui/WithAddresses.tsx'
import { ShieldHead } from '../pieces/ShieldHead.tsx'
import { ShieldNote } from '../pieces/ShieldNote.tsx'
import { ShieldTag } from '../pieces/ShieldTag.tsx'
import type { ViewProps } from '../shell/view-props.ts'
import { decisionRow, sessionRow } from './browser-rows.ts'
import { NewBrowserSessionForm } from './NewBrowserSessionForm.tsx'
import { type AgentBrowser, useAgentBrowser } from './use-agent-browser.ts'

type BrowserTabProps = Pick<ViewProps, 'gateway' | 'run' | 'now' | 'items'>

/** Agents elsewhere work in a browser on this computer, in which Tavra signs in for them. */
export function BrowserTab({ gateway, run, now, items }: BrowserTabProps) {
  // Called once here and shared, since a second call would poll on its own and have its own
  // `isBusy`, and the sections would no longer lock together.
  const browser = useAgentBrowser({ gateway, run })
  return (
    <>
      <ShieldHead
        title="Browser"
        subtitle="Tavra opens the site in its own private browser on this PC, signs in for your agent and checks every click before it happens. Your agent never gets the password, the one-time code or the signed-in session. Anything Tavra isn't sure about, it asks you first. Locking Tavra, Stop all agents, expiry and End close the session at once."
      />
      {browser.requests.length > 0 && <Requests browser={browser} />}
      <NewBrowserSessionForm gateway={gateway} run={run} items={items} onDone={() => void browser.read()} />
      <Sessions browser={browser} now={now} />
      {browser.activity.length > 0 && <Activity browser={browser} />}
      <ShieldNote>
        What Tavra can't promise: some sites change things when a page is simply loaded (a link that deletes or
        cancels). Tavra watches addresses that look like changes, and asks you before opening one, but it can't always
        tell them apart from a plain read. Keep the sites few. Tavra also blocks every request to a site you haven't
        listed, and any change a page tries to make by itself, so a site that loads parts from another address may look
        incomplete until you add that address. Typing on a site after your agent read from a different one asks you
        first.
      </ShieldNote>
      <ShieldNote>
        The activity shows the site, the kind of action and the result. It never records page text, form values or
        anything secret.
      </ShieldNote>
    </>
  )
}

function Requests({ browser }: { browser: AgentBrowser }) {
  const id = useId()
  // The ids in the order shown, from which each line gets a key made of its own id and those above
  // it. With "pay" and "post" the keys are "pay" and "pay,post". Once "pay" is gone, the other
  // line's key is "post", so React mounts it anew and its time to look starts again. A request
  // added at the end leaves the keys above it alone, and so their waits too.
  const ids = browser.requests.map((request) => request.id)
  return (
    <section className="group" aria-labelledby={id}>
      <h3 id={id}>Waiting for you</h3>
      <ul className="card card-lines card-focused">
        {browser.requests.map((request, place) => (
          // One that moves up because another has gone takes no press that was meant for that one.
          <RequestLine key={ids.slice(0, place + 1).join()} request={request} browser={browser} />
        ))}
      </ul>
    </section>
  )
}

/**
 * The kind decides both the wording and the answer that is sent: an approval gives "approved" or
 * "declined", any other kind "done" or "declined".
 */
function RequestLine({ request: { id, kind, text }, browser }: { request: BrowserRequest; browser: AgentBrowser }) {
  // Counted for each mounted line by itself, so it depends on the keys that `Requests` gives. With
  // the bare id as key, a line that moves up would keep its finished wait.
  const hadTimeToLook = useTimeToLook()
  const isApproval = kind === 'approve_action'
  const textId = useId()
  // Several lines can have buttons with the same name, so each button is described by the text of
  // its request. `as const` keeps `type` the literal that a button accepts, where a plain object
  // would widen it to a string.
  const button = { type: 'button', className: 'button', 'aria-describedby': textId } as const
  // `isBusy` belongs to the whole tab: while one answer or End is under way, the other lines are
  // locked as well, until the read that follows has come back.
  const isDisabled = browser.isBusy || !hadTimeToLook
  return (
    <li className="line">
      <p id={textId}>
        <WithAddresses text={text} />
      </p>
      <div className="actions">
        <button {...button} disabled={isDisabled} onClick={() => void browser.answer(id, 'declined')}>
          {isApproval ? 'Decline' : "Can't do it"}
        </button>
        <button
          {...button}
          disabled={isDisabled}
          onClick={() => void browser.answer(id, isApproval ? 'approved' : 'done')}
        >
          {isApproval ? 'Approve' : 'Done'}
        </button>
      </div>
    </li>
  )
}

function Sessions({ browser: { sessions, isBusy, end }, now }: { browser: AgentBrowser; now: number }) {
  // Also the case before the first read has answered, as the hook starts out with empty lists.
  if (sessions.length === 0) {
    return (
      <p>
        <b>No browser sessions running</b>
        <br />
        <span className="quiet">
          Start one above and give the ticket to your agent. End closes it, and Stop all agents ends it at once.
        </span>
      </p>
    )
  }
  return (
    <ul className="card card-lines">
      {sessions.map((session) => {
        // Works out the texts for one session. `site` is used twice, as the heading and in the
        // button's label, so that a screen reader hears "End shop.example" and not a row of equal
        // "End" buttons.
        const { site, hosts, timeLeft, tone, stateLabel } = sessionRow(session, now)
        return (
          <li key={session.id} className="line">
            <span className="row-text">
              <span>
                <b>
                  <WithAddresses text={site} />
                </b>{' '}
                · <WithAddresses text={hosts} />
              </span>
              <small>{timeLeft}</small>
            </span>
            <span className="actions">
              <ShieldTag tone={tone}>{stateLabel}</ShieldTag>
              <button
                type="button"
                className="button button-danger"
                aria-label={`End ${site}`}
                disabled={isBusy}
                onClick={() => void end(session.id)}
              >
                End
              </button>
            </span>
          </li>
        )
      })}
    </ul>
  )
}

/**
 * Rows stay in the order the gateway gives. They are keyed by place, so when a decision is added
 * at the top, React rewrites the rows' contents and doesn't move them. `decisionRow` is handed
 * straight to `map`, which also passes the index and the array; a second parameter added to it
 * would receive the index.
 */
function Activity({ browser: { activity } }: { browser: AgentBrowser }) {
  return (
    <table className="card calls calls-browser" aria-label="Browser activity">
      <thead>
        <tr>
          <th>Time</th>
          <th>Site</th>
          <th>Action</th>
          <th>Result</th>
        </tr>
      </thead>
      <tbody>
        {activity.map(decisionRow).map(({ time, site, action, result, tone }, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: several decisions can be made in the same millisecond
          <tr key={place}>
            <td>
              <code>{time}</code>
            </td>
            <td>
              <WithAddresses text={site} />
            </td>
            <td>{action}</td>
            <td>
              <ShieldTag tone={tone}>{result}</ShieldTag>
            </td>
          </tr>
        ))}
      </tbody>
    </table>
  )
}

/*
 * Lists the connected apps, each with its spending, warnings, end and the buttons that fit the
 * state of its ticket. The view first decides from `data` whether there is a list, an empty one or
 * none known, then hands each ticket to a row. A row takes its texts and state from `appRowView`
 * and turns the state into buttons with `buttonsFor`. Revoking and disconnecting go to the gateway
 * through `run`, while the other buttons only lead to another view. Nothing is kept here, so what
 * is shown follows the props.
 */
import type { ShieldTicket } from '@orvane-tavra/desktop-bridge'
import { LockedBanner } from '../pieces/LockedBanner.tsx'
import { ShieldHead } from '../pieces/ShieldHead.tsx'
import { ShieldNote } from '../pieces/ShieldNote.tsx'
import { ShieldTag } from '../pieces/ShieldTag.tsx'
import { ShieldTile } from '../pieces/ShieldTile.tsx'
import { SkipsShield } from '../pieces/SkipsShield.tsx'
import type { TicketState } from '../pieces/ticket-state.ts'
import { UnlockFirst } from '../pieces/UnlockFirst.tsx'
import type { ViewProps } from '../shell/view-props.ts'
import { appRowView } from './app-row.ts'
import { NoApps } from './NoApps.tsx'

type ConnectedAppsProps = Pick<ViewProps, 'data' | 'now' | 'go' | 'run' | 'gateway' | 'openTicket' | 'unlock'>

export function ConnectedAppsView({ data, now, go, run, gateway, openTicket, unlock }: ConnectedAppsProps) {
  // Null and an empty list differ: null means that the apps aren't known and asks to unlock, while
  // an empty list says that none is connected. When locked with a known list, the banner and the
  // rows show together.
  const { apps } = data
  // A missing status counts as not locked, so the banner needs a lock that is certain.
  const locked = data.status?.locked === true
  const connect = () => go('connect')
  return (
    <>
      <section className="group">
        <ShieldHead
          title="Connected apps"
          subtitle="Each app rides on its own ticket. Revoking one stops it straight away."
          actions={
            <button type="button" className="button" onClick={connect}>
              Connect an AI app
            </button>
          }
        />
        {apps && locked && (
          <LockedBanner unlock={unlock}>
            That ended every app's access, and its calls are refused. Unlock to use AI, then renew each app.
          </LockedBanner>
        )}
        {!apps && <UnlockFirst title="Unlock Tavra to see your apps" unlock={unlock} />}
        {apps?.length === 0 && <NoApps onConnect={connect} />}
        {apps && apps.length > 0 && (
          <ul className="card card-lines">
            {apps.map((ticket) => (
              <AppRow
                key={ticket.id}
                ticket={ticket}
                locked={locked}
                now={now}
                onOpen={() => openTicket(ticket.id)}
                onConnect={connect}
                onRevoke={() => void run(() => gateway.revoke(ticket.id))}
                onDisconnect={() => void run(() => gateway.disconnect(ticket.id))}
              />
            ))}
          </ul>
        )}
      </section>
      <ShieldNote />
    </>
  )
}

/**
 * A row only reports what was pressed. The parent ties each callback to the ticket's id, so the
 * row needs no gateway.
 */
interface AppRowProps {
  ticket: ShieldTicket
  /**
   * Goes to `appRowView` together with `now`, since the ticket alone doesn't tell whether a lock
   * has ended its access.
   */
  locked: boolean
  now: number
  onOpen: () => void
  onConnect: () => void
  onRevoke: () => void
  onDisconnect: () => void
}

/**
 * The four callbacks are gathered in `actions` and go on whole to `buttonsFor`. As the same labels
 * return in other rows, the accessible name adds the app: "Revoke" becomes "Revoke OpenCode".
 */
function AppRow({ ticket, locked, now, ...actions }: AppRowProps) {
  const { name, providers, state, tag, tone, ends, meter, spark } = appRowView(ticket, { locked, now })
  return (
    <li className="rider">
      <ShieldTile name={name} />
      <span className="row-text">
        <b>{name}</b>
        <small>{providers}</small>
      </span>
      <div className={`spend spend-${meter.level}`}>
        <span>
          <b>{meter.spent}</b> {meter.of}
        </span>{' '}
        <span>{meter.pct}%</span>
        <progress className="bar" max={100} value={meter.pct} aria-label={meter.label} />
      </div>
      {spark && (
        <svg className="spark" viewBox="0 0 240 28" preserveAspectRatio="none" aria-hidden="true">
          <path d={spark.area} />
          <path d={spark.line} />
        </svg>
      )}
      {ticket.warnings && ticket.warnings.length > 0 && <SkipsShield name={name} warnings={ticket.warnings} />}
      <span className="note">{ends}</span>
      <ShieldTag tone={tone}>{tag}</ShieldTag>
      <div className="actions">
        {buttonsFor(state, actions).map(([label, onPress]) => (
          <button key={label} type="button" className="button" aria-label={`${label} ${name}`} onClick={onPress}>
            {label}
          </button>
        ))}
      </div>
    </li>
  )
}

/**
 * Just the callbacks, so choosing buttons can't depend on anything of the ticket but its state.
 */
type Actions = Pick<AppRowProps, 'onOpen' | 'onConnect' | 'onRevoke' | 'onDisconnect'>

/**
 * The labels also serve as React keys, so no two buttons of one state may share one.
 */
function buttonsFor(state: TicketState, { onOpen, onConnect, onRevoke, onDisconnect }: Actions) {
  // Lists only the states that differ from the usual pair of buttons. For `limit`, raising the cap
  // opens the ticket, because the cap is changed there.
  const buttons: Partial<Record<TicketState, [label: string, onPress: () => void][]>> = {
    limit: [
      ['Raise cap', onOpen],
      ['Revoke', onRevoke],
    ],
    // The ticket has the button that renews it.
    expired: [
      ['Renew', onOpen],
      ['Disconnect', onDisconnect],
    ],
    revoked: [['Reconnect', onConnect]],
  }
  // A state without an entry above lands here, so a newly added one gets these two buttons until
  // it is given its own.
  return (
    buttons[state] ?? [
      ['Ticket', onOpen],
      ['Revoke', onRevoke],
    ]
  )
}

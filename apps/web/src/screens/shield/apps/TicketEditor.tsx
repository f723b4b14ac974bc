/*
 * Shows the ticket of one app and lets its rules be changed. `useTicketEditor` holds the ticket,
 * the draft and what is running, and `ticketMode` boils the ticket, the lock and the time down to
 * one mode that steers the banners, the buttons and the stamp. Edits go into the draft, which the
 * rules and the card both show, and reach the gateway only on saving. Revoking and the ticks for
 * where data may go don't wait for that.
 */
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import type { FeedbackLine } from '../../../ui/use-feedback.ts'
import { shieldAppName } from '../pieces/apps-and-providers.ts'
import { ShieldHead } from '../pieces/ShieldHead.tsx'
import { ShieldNote } from '../pieces/ShieldNote.tsx'
import { UnlockFirst } from '../pieces/UnlockFirst.tsx'
import type { ViewProps } from '../shell/view-props.ts'
import { FlowPolicyBox } from './FlowPolicyBox.tsx'
import { NoApps } from './NoApps.tsx'
import { TicketCard } from './TicketCard.tsx'
import { TicketRules } from './TicketRules.tsx'
import { ticketButtons } from './ticket-buttons.ts'
import { ticketMode, whenEnded } from './ticket-mode.ts'
import { ticketSummary } from './ticket-summary.ts'
import { useFlowPolicy } from './use-flow-policy.ts'
import { type TicketEditorOptions, useTicketEditor } from './use-ticket-editor.ts'

/**
 * The editor's options are part of the props, so they can be passed on whole to the hook.
 */
type TicketEditorProps = TicketEditorOptions & Pick<ViewProps, 'report' | 'go' | 'vaultKeys' | 'unlock'>

/** What one app may use through Shield, and what that comes to. */
export function TicketEditor(props: TicketEditorProps) {
  const { data, now, gateway, run, report, go, vaultKeys, unlock, setTicketId } = props
  const editor = useTicketEditor(props)
  const ticket = editor?.ticket
  // Stays undefined without a ticket. A lock counts as `expired` here, so an app whose ticket
  // hasn't reached its end still gets the banner and the button to renew.
  const mode = ticket && ticketMode(ticket, { locked: data.status?.locked === true, now })
  // Called before the early return and thus also without a ticket, as React needs the same hooks
  // in the same order on each render. A ticket that isn't active has no live policy, and the box
  // is then left out.
  const flow = useFlowPolicy({ ticket, isLive: mode === 'active', gateway, run, report })
  // Built up here because both the empty page and the full one show it.
  const back = (
    <button type="button" className="link-quiet" onClick={() => go('apps')}>
      Connected apps
    </button>
  )
  // With a known list, no ticket means that no app is connected. Without one, the tickets can't be
  // known until the vault is unlocked, so the page must not claim that there are none.
  if (!ticket || !mode) {
    return (
      <>
        <ShieldHead title="Tickets" back={back} />
        {data.apps ? (
          <NoApps onConnect={() => go('connect')} />
        ) : (
          <UnlockFirst title="Unlock Tavra to see your tickets" unlock={unlock} />
        )}
      </>
    )
  }

  // The markup below counts on a ticket being found only in a known list, which is why it reads
  // `data.apps` without checking again.
  const { draft, busy } = editor
  const name = shieldAppName(ticket.app)
  // Mode and running work together decide what both buttons say and whether they can be pressed,
  // so the markup needs no conditions of its own for that.
  const { save, renew } = ticketButtons(mode, busy)
  // A success is news only while the ticket is active, and a failure only while it is still
  // expired. After a renewal and then a lock, the mode is `expired` again and the success
  // disappears. Without any result the test below can hold too, but `Result` then draws nothing.
  const renewal = editor.resultOf('renew')
  // A lock or a revoke may have ended the access again since.
  const isRenewalNews = renewal?.kind === 'ok' ? mode === 'active' : mode === 'expired'
  // The choice of app appears from two tickets on. The two outcomes stand apart: that of renewing
  // under the banners, that of saving beside its button. A revoked ticket has its rules disabled
  // and no button to revoke it again.
  return (
    <>
      <ShieldHead
        title={`${name}'s ticket`}
        back={back}
        actions={
          data.apps!.length > 1 && (
            <ChoiceGroup
              label="App"
              options={data.apps!.map(({ id, app }) => ({ value: id, label: shieldAppName(app) }))}
              value={ticket.id}
              // A renewal ends at the ticket that it has made.
              isDisabled={busy === 'renew'}
              onPick={setTicketId}
            />
          )
        }
      />
      {mode === 'expired' && (
        <p className="banner banner-warn">
          <span>
            <b>
              {name}'s access ended {whenEnded(ticket, now)}.
            </b>{' '}
            Its calls are refused until you renew it.
          </span>
          <button
            type="button"
            className="button button-main"
            disabled={renew.disabled}
            onClick={() => void editor.renew()}
          >
            {renew.label}
          </button>
        </p>
      )}
      {mode === 'revoked' && (
        <p className="banner banner-warn">
          <span>
            <b>{name} is revoked.</b> Its tavra token no longer works, so it can't reach any provider. Reconnect it to
            issue a new ticket.
          </span>
          <button type="button" className="button button-main" onClick={() => go('connect')}>
            Reconnect {name}
          </button>
        </p>
      )}
      {isRenewalNews && <Result line={renewal} />}
      <div className="issue">
        <div className="group">
          <TicketRules
            name={name}
            draft={draft}
            vaultKeys={vaultKeys}
            isDisabled={mode === 'revoked'}
            onChange={editor.change}
          />
          {flow && <FlowPolicyBox flow={flow} />}
        </div>
        <div className="group">
          <TicketCard
            name={name}
            ticketNo={ticket.ticketNo}
            mode={mode}
            summary={ticketSummary(ticket, draft, mode, now)}
          />
          <button
            type="button"
            className={mode === 'active' ? 'button button-main' : 'button'}
            disabled={save.disabled}
            onClick={() => void editor.save()}
          >
            {save.label}
          </button>
          {save.hint && <p className="note">{save.hint}</p>}
          <Result line={editor.resultOf('save')} />
          {mode !== 'revoked' && (
            <>
              <button type="button" className="button" onClick={() => void run(() => gateway.revoke(ticket.id))}>
                Revoke {name}
              </button>
              <p className="note">
                Revoking stops {name} at once. Its old tavra token stays in its settings file, but it no longer works.
              </p>
            </>
          )}
        </div>
      </div>
      <ShieldNote>
        tavra checks this ticket on every call. It controls your keys, not the AI itself: a hijacked app can spend up to
        its cap, but it can never take the key.
      </ShieldNote>
    </>
  )
}

/** How saving or renewing has ended. */
function Result({ line }: { line: FeedbackLine | null }) {
  // Lets callers pass on what `resultOf` gives without checking it.
  if (!line) return null
  // The roles differ in urgency: screen readers read out a `status` when they are idle, but an
  // `alert` right away.
  return line.kind === 'ok' ? (
    <p className="feedback" role="status">
      {line.text}
    </p>
  ) : (
    <p className="error" role="alert">
      {line.text}
    </p>
  )
}

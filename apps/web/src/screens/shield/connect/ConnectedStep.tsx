/*
 * Shows what came of connecting an app, and the way on from there. It keeps no state of its own:
 * the flow passes in the ticket, the warnings, the time and both callbacks. Any warning swaps the
 * success heading and the start instructions for SkipsShield, while the ticket's tags, the notes
 * and the two buttons stay in either case.
 */
import type { ConnectedApp, ShieldWarning } from '@orvane-tavra/desktop-bridge'
import { useId } from 'react'
import { focusOnArrival } from '../../../lib/focus-on-arrival.ts'
import { capText, DAY_MS, pluralCount } from '../pieces/amounts.ts'
import type { ShieldApp } from '../pieces/apps-and-providers.ts'
import { ShieldMark } from '../pieces/ShieldMark.tsx'
import { ShieldTag } from '../pieces/ShieldTag.tsx'
import { SkipsShield } from '../pieces/SkipsShield.tsx'

interface ConnectedStepProps {
  app: ShieldApp
  ticket: ConnectedApp['ticket']
  /**
   * These may come from the newer list of apps, while the ticket is the one that the connection
   * answered with. An empty list means success.
   */
  warnings: readonly ShieldWarning[]
  isAccessOn: boolean
  now: number
  onOpenTicket: () => void
  onStartAgain: () => void
}

export function ConnectedStep(props: ConnectedStepProps) {
  const { app, ticket, warnings, isAccessOn, now, onOpenTicket, onStartAgain } = props
  // Both branches put this id on their own title and only one of them is rendered, so the section
  // keeps its label with or without warnings.
  const titleId = useId()
  const { name, start } = app
  return (
    <section className="card hero" aria-labelledby={titleId}>
      <div>
        {warnings.length > 0 ? (
          <div id={titleId}>
            <SkipsShield name={name} warnings={warnings} />
          </div>
        ) : (
          <>
            <h3 className="display" id={titleId} tabIndex={-1} ref={focusOnArrival}>
              {name} is connected.
            </h3>
            {start && (
              <>
                <p className="quiet">Start {name} like this and its AI calls go through tavra:</p>
                <pre className="well">
                  <code>{start}</code>
                </pre>
              </>
            )}
            <p className="quiet">
              {!start && `Start ${name} again if it's running. Its next AI call goes through tavra. `}Until you change
              it, it starts on a safe ticket:
            </p>
          </>
        )}
        <p className="actions">
          {ticketTags(ticket, now).map((tag) => (
            <ShieldTag key={tag}>{tag}</ShieldTag>
          ))}
        </p>
        {!isAccessOn && <p className="note">AI access is off: its calls are refused until you turn it back on.</p>}
        <p className="note">Locking tavra ends the ticket too. Renew it in Apps after you unlock.</p>
        <div className="actions">
          <button type="button" className="button button-main" onClick={onOpenTicket}>
            Issue {name}'s ticket
          </button>
          <button type="button" className="button" onClick={onStartAgain}>
            Connect another app
          </button>
        </div>
      </div>
      <span className="shield-window">
        <ShieldMark width={104} />
      </span>
    </section>
  )
}

/**
 * The step uses these strings as React keys too, so no two tags of a ticket may read the same.
 */
function ticketTags({ rules, dailyCap, expiresAt }: ConnectedApp['ticket'], now: number): string[] {
  // Rounds to whole days and shows no less than one: 6.6 days left count as 7, and five hours
  // round to 0 and are raised to 1.
  const daysLeft = Math.max(1, Math.round((Date.parse(expiresAt) - now) / DAY_MS))
  // A single provider with a rule other than 'ask' drops the first tag, since the sentence would
  // no longer hold for each of them.
  return [
    ...(Object.values(rules).every((rule) => rule === 'ask') ? ['ASK BEFORE EACH PROVIDER'] : []),
    `${capText(dailyCap).toUpperCase()} A DAY`,
    `ENDS IN ${pluralCount(daysLeft, 'day').toUpperCase()}`,
  ]
}

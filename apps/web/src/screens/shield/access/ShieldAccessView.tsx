/*
 * Shows whether AI apps may use the owner's keys, and lets the owner change it. accessSummary
 * turns the snapshot into the state and its texts; the switch and the button in the warning share
 * one toggle, which asks the gateway for the opposite. The view keeps no copy of that state, so it
 * changes only when new data comes in. While the state is unknown, the switch is disabled and no
 * warning is drawn.
 */
import { useState } from 'react'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import { accessSummary, KEEP_OFF_CHOICES } from '../pieces/access-summary.ts'
import { shieldAppName } from '../pieces/apps-and-providers.ts'
import { ShieldNote } from '../pieces/ShieldNote.tsx'
import type { ViewProps } from '../shell/view-props.ts'

/** The switch that stops every AI app from using the owner's keys. */
export function ShieldAccessView({ data, gateway, run }: Pick<ViewProps, 'data' | 'gateway' | 'run'>) {
  const { on, isKnown, word, line } = accessSummary(data)
  // The snapshot only gives the first value. A later one with another accessKeepOff doesn't change
  // what is picked here.
  const [keepOff, setKeepOff] = useState(data.status?.accessKeepOff ?? 'manual')
  // The duration goes along in both directions, also when access is turned back on.
  const toggle = () => void run(() => gateway.setAccess(!on, { keepOff }))
  return (
    <>
      <section className="card line">
        <div>
          <h2 id="ai-access">AI access</h2>
          <p className="quiet">{line}</p>
        </div>
        <span className="master-end">
          <code>{word}</code>
          <button
            type="button"
            className={isKnown ? 'switch switch-large' : 'switch switch-large switch-unknown'}
            role="switch"
            aria-checked={on}
            aria-labelledby="ai-access"
            disabled={!isKnown}
            onClick={toggle}
          />
        </span>
      </section>
      {on && (
        <>
          <section className="card">
            <h3>If you turn it off</h3>
            <ul className="points">
              <li>Every AI call through tavra is refused at once, from every app.</li>
              <li>Nothing is deleted. Your keys, apps and their rules stay as they are.</li>
              <li>Apps are told AI access is off in tavra, so they don't keep retrying.</li>
            </ul>
          </section>
          <section className="card">
            <h3>When you turn it off, keep it off</h3>
            <ChoiceGroup label="Keep it off" options={KEEP_OFF_CHOICES} value={keepOff} onPick={setKeepOff} />
            <p className="note">Whatever you choose, it ends when you quit tavra.</p>
          </section>
        </>
      )}
      {!on && isKnown && (
        <p className="banner banner-warn">
          <OffWarning data={data} />
          <button type="button" className="button button-main" onClick={toggle}>
            Turn AI access back on
          </button>
        </p>
      )}
      <ShieldNote>
        This switch controls whether tavra hands out your keys, not the AI itself. Turning it off stops every app
        spending on your keys straight away.
      </ShieldNote>
    </>
  )
}

/**
 * Drawn only while access is known to be off.
 */
function OffWarning({ data }: Pick<ViewProps, 'data'>) {
  const { offFor, refused } = accessSummary(data)
  // Both null and an empty list have to end in "your apps". An empty list joins to an empty text,
  // which ?? would let through, so this needs ||.
  const names = data.apps?.map(({ app }) => shieldAppName(app)).join(', ') || 'your apps'
  // A lock stops all apps too, without the owner having turned anything off.
  const isOnlyLocked = data.status?.locked && !data.status.accessKeepOff
  // The two sentences are chosen separately. If the owner chose an hour and tavra is locked as
  // well, isOnlyLocked is false and the first names the hour, while the second still says that the
  // apps have to be renewed.
  return (
    <span>
      <b>AI access is off {isOnlyLocked ? 'while tavra is locked' : `${offFor}, or until you quit tavra`}.</b> Calls
      from {names} are refused.{' '}
      {data.status?.locked
        ? 'Each connected app has to be renewed after you unlock.'
        : `${refused} refused since you turned it off.`}
    </span>
  )
}

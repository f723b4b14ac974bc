/*
 * Lets the owner press the AI app to connect, out of those marked as connectable. The choice is
 * held by the parent: a press reports the app's id, and the id that comes back as chosen marks the
 * button. What was detected on the computer decides the line under each name and the tag beside
 * it.
 */
import type { ShieldSnapshot } from '../model/shield-snapshot.ts'
import { SHIELD_APPS, type ShieldApp } from '../pieces/apps-and-providers.ts'
import { ShieldTag } from '../pieces/ShieldTag.tsx'
import { ShieldTile } from '../pieces/ShieldTile.tsx'

interface AppStepProps {
  /** The id of an app. */
  chosen: string
  /**
   * Looked up by app id. An app without an entry is one whose presence isn't known.
   */
  detected: ShieldSnapshot['detected']
  onChoose: (id: string) => void
  onCancel: () => void
}

export function AppStep({ chosen, detected, onChoose, onCancel }: AppStepProps) {
  // A recommended app keeps that tag even when it was found, so each button has one tag at most.
  // The check mark is hidden from screen readers, as aria-pressed already tells them.
  return (
    <>
      <section className="group">
        <fieldset className="choices" aria-label="AI apps">
          {SHIELD_APPS.filter(({ connectable }) => connectable).map((app) => (
            <button
              key={app.id}
              type="button"
              className="chip choice"
              aria-pressed={app.id === chosen}
              onClick={() => onChoose(app.id)}
            >
              <ShieldTile name={app.name} />
              <span className="row-text">
                <b>{app.name}</b>
                <small>{whereabouts(app, detected)}</small>
              </span>
              {app.recommended ? (
                <ShieldTag tone="accent">RECOMMENDED</ShieldTag>
              ) : (
                detected[app.id] === 'found' && <ShieldTag tone="ok">FOUND</ShieldTag>
              )}
              {app.id === chosen && <b aria-hidden="true">✓</b>}
            </button>
          ))}
        </fieldset>
        <p className="note">Press the app that you use.</p>
      </section>
      <div className="actions">
        <button type="button" className="button" onClick={onCancel}>
          Cancel
        </button>
      </div>
    </>
  )
}

/**
 * Being found outranks being recommended, so a recommended app shows its place once that is known.
 */
function whereabouts({ id, name, where, recommended }: ShieldApp, detected: ShieldSnapshot['detected']): string {
  if (detected[id] === 'found') return where
  if (recommended) return 'Works best with Shield.'
  // Any entry other than found means that the search came up empty, and no entry means that
  // there's no result yet.
  return detected[id] ? 'Not found on this computer.' : `tavra looks for ${name} once Shield is on.`
}

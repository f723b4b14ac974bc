/*
 * Renders the page that introduces Shield: the promise, a diagram of the way a call takes, the
 * numbered steps and two buttons. It keeps no state. The main button goes to the `connect` view
 * through `go`, so Back leads here again, and the other one hands over to the caller's `onNotNow`.
 */
import { CONNECTABLE_APP_NAMES } from '../pieces/apps-and-providers.ts'
import { ShieldMark } from '../pieces/ShieldMark.tsx'
import { ShieldNote } from '../pieces/ShieldNote.tsx'
import type { ViewProps } from '../shell/view-props.ts'

/**
 * Numbered by position when rendered, so moving an entry renumbers the rest. Each `title` is also
 * the React key, so no two steps may share one. The app names are put into the text once, when the
 * module loads.
 */
const STEPS = [
  {
    title: 'Connect an AI app',
    text: `Pick ${CONNECTABLE_APP_NAMES}. tavra writes the settings in for you.`,
  },
  { title: 'Set its rules', text: 'Choose its providers, a daily spending cap and when access ends.' },
  { title: 'Stay in charge', text: 'Approve new requests, check every call, revoke any time.' },
]

/** What Shield does, for an owner who has no app connected yet. */
export function ShieldIntroView({ data, go, onNotNow }: Pick<ViewProps, 'data' | 'go' | 'onNotNow'>) {
  // `data.available` is all that is read of the snapshot, and the main button is disabled while it
  // is false. The diagram has the role `img`, so screen readers get its `aria-label` in place of
  // the texts inside: a change to the boxes needs the same change in the label.
  return (
    <>
      <section className="card hero" aria-labelledby="shield-promise">
        <div>
          <h2 className="display" id="shield-promise">
            Let AI apps use your API keys without ever holding them.
          </h2>
          <p className="quiet">
            Shield sits between your AI apps and the AI providers. An app sends its call to tavra, tavra adds your key
            and sends it on. The key stays in your vault the whole time.
          </p>
        </div>
        <span className="shield-window">
          <ShieldMark label="Shield: a shield made of pixels in sherbet colours, holding the tavra mark" />
        </span>
      </section>
      <div
        className="key-road"
        role="img"
        aria-label="Diagram: your AI app talks to tavra with a tavra token. tavra talks to the AI provider with your key. The key never reaches the app."
      >
        <div>
          <span className="eyebrow">Your AI app</span>
          <b>OpenCode</b>
          <small>Holds a tavra token. No key.</small>
        </div>
        <span>tavra token</span>
        <div className="here">
          <span className="eyebrow">tavra</span>
          <b>Shield</b>
          <small>Checks the app's rules, then adds your key.</small>
        </div>
        <span>your key</span>
        <div>
          <span className="eyebrow">AI provider</span>
          <b>Anthropic</b>
          <small>Sees your key, just as it does today.</small>
        </div>
      </div>
      <ol className="columns">
        {STEPS.map(({ title, text }, index) => (
          <li key={title}>
            <span className="eyebrow">{index + 1}</span>
            <b>{title}</b>
            <span className="note">{text}</span>
          </li>
        ))}
      </ol>
      <div className="actions">
        <button type="button" className="button button-main" disabled={!data.available} onClick={() => go('connect')}>
          Turn on Shield
        </button>
        <button type="button" className="button" onClick={onNotNow}>
          Not now
        </button>
      </div>
      <ShieldNote />
    </>
  )
}

/*
 * Lets the owner choose the key for an app and shows what connecting will write before anything is
 * written. The choices live in useConnectApp, and this step reads them from the flow and hands
 * changes back to it. A new provider in the picker makes the flow fetch another preview and work
 * out again which providers the new ticket leaves out. Connecting ends the step, because the flow
 * moves on as soon as it has an answer.
 */
import { focusOnArrival } from '../../../lib/focus-on-arrival.ts'
import { LongText } from '../../../ui/LongText.tsx'
import { KeyPicker } from '../keys/KeyPicker.tsx'
import { joinNames } from '../pieces/amounts.ts'
import type { useConnectApp } from './use-connect-app.ts'

/** The key that an app uses, and what connecting it changes on the computer. */
export function KeyStep({ flow }: { flow: ReturnType<typeof useConnectApp> }) {
  // The preview is null until the desktop app has answered, and then the path known for the app
  // stands in for the file's name. With a ticket that allows OpenAI and Anthropic and a new one
  // for OpenAI, lost holds Anthropic's name, and the last point of the list tells the owner.
  const { app, picker, preview, lost } = flow
  // An app with a start command gets a file of its own, and the text about disconnecting gives way
  // to that command. Without a copy path there is no checkbox, yet the flow still passes its
  // backup flag, which begins as true.
  const { name, start, copy } = app
  // Back is disabled while connecting, because an answer that came after going back would still
  // open the last step. The main button isn't disabled by that, and connect itself ignores a
  // second press.
  return (
    <>
      <section className="card form">
        <h3 tabIndex={-1} ref={focusOnArrival}>
          {picker.offered.length > 1
            ? `The key ${name} uses through Shield`
            : `${name} needs an ${picker.provider.name} key`}
        </h3>
        <KeyPicker picker={picker} isDisabled={flow.busy} />
      </section>
      <section className="card">
        <header>
          <h3>tavra will add this to {name}</h3>
          <code className="note">{preview?.file ?? app.file}</code>
        </header>
        {preview ? (
          // biome-ignore lint/a11y/noNoninteractiveTabindex: long lines are scrolled by keyboard too
          <pre className="well" tabIndex={0}>
            <code>
              <LongText text={preview.text} />
            </code>
          </pre>
        ) : (
          <p className="quiet">tavra shows the exact settings here once Shield is available.</p>
        )}
        {copy && (
          <label className="option">
            <input type="checkbox" checked={flow.backup} onChange={(event) => flow.setBackup(event.target.checked)} />
            <span>
              Keep a copy of your own settings beside them, in <code>{copy}</code>
            </span>
          </label>
        )}
      </section>
      <section className="card">
        <h3>What changes</h3>
        <ul className="points">
          <li>{name} sends its AI calls to tavra on this computer instead of straight to the provider.</li>
          <li>
            It gets a tavra token, not your key. The token only works through tavra, and only within the ticket you
            issue next.
          </li>
          <li>
            {start
              ? `tavra writes its own file, so your ${name} config.toml isn't touched. Start ${name} with ${start} to use Shield.`
              : `Disconnecting revokes the ticket and removes it from Shield. The ${name} settings file keeps its Shield entry, which no longer works.${copy ? ' Take it out there, or put the copy back.' : ''}`}
          </li>
          {lost.length > 0 && (
            <li>
              The new ticket allows only {picker.provider.name}. To keep {joinNames(lost)}, allow{' '}
              {lost.length > 1 ? 'them' : 'it'} there afterwards.
            </li>
          )}
        </ul>
      </section>
      <div className="line page-end">
        <span />
        <div className="actions">
          <button type="button" className="button" disabled={flow.busy} onClick={flow.startAgain}>
            Back
          </button>
          <button
            type="button"
            className="button button-main"
            disabled={!flow.canConnect}
            aria-busy={flow.busy}
            onClick={() => void flow.connect()}
          >
            {flow.busy ? 'Connecting…' : `Connect ${name}`}
          </button>
        </div>
      </div>
    </>
  )
}

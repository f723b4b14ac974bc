/*
 * Shows whether an app is held to chosen providers and, once strict is on, a box to tick for each
 * of them. It keeps no state of its own: changes go to `flow`, and the boxes show what `flow`
 * says.
 */
import type { useFlowPolicy } from './use-flow-policy.ts'

/**
 * The hook's result without its empty case, so the caller has to check for that first.
 */
type Flow = NonNullable<ReturnType<typeof useFlowPolicy>>

/** Each tick is saved at once. */
export function FlowPolicyBox({ flow }: { flow: Flow }) {
  // While a save runs, the boxes are all disabled, so no second change can start from here
  // meanwhile.
  const { strict, providers, summary, isSaving } = flow
  return (
    <section className="card">
      <h3>Where its data can go</h3>
      <div>
        <label className="option">
          <input
            type="checkbox"
            checked={strict}
            disabled={isSaving}
            onChange={(event) => flow.setStrict(event.target.checked)}
          />
          Strict
        </label>
        {strict &&
          providers.map(({ id, name, ticked }) => (
            <label key={id} className="option option-under">
              <input
                type="checkbox"
                checked={ticked}
                disabled={isSaving}
                onChange={(event) => flow.tick(id, event.target.checked)}
              />
              {name}
            </label>
          ))}
      </div>
      <p className="note">
        Strict: Tavra only sends this app's calls straight to the providers you tick. Routers like OpenRouter that pass
        calls on to unknown providers are blocked.
      </p>
      {summary && <p role="status">{summary}</p>}
    </section>
  )
}

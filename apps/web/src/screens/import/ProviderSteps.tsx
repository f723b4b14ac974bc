import { useState } from 'react'
import { importProviders } from './import-providers.ts'
import { ProviderLogo } from './ProviderLogo.tsx'

/** Tells how to get an export out of the manager that the person picks. */
export function ProviderSteps() {
  const [selectedId, setSelectedId] = useState('')
  const selected = importProviders.find(({ id }) => id === selectedId)
  return (
    <>
      <fieldset className="chips" aria-label="Choose a password manager">
        {importProviders.map((provider) => (
          <button
            key={provider.id}
            type="button"
            className="chip"
            aria-pressed={provider.id === selectedId}
            onClick={() => setSelectedId(provider.id)}
          >
            <ProviderLogo provider={provider} />
            {provider.name}
          </button>
        ))}
      </fieldset>
      {selected && (
        <section className="card" aria-labelledby="export-steps">
          <h2 id="export-steps">Export from {selected.name}</h2>
          <ol className="export-steps">
            {selected.steps.map((step) => (
              <li key={step}>{step}</li>
            ))}
          </ol>
        </section>
      )}
    </>
  )
}

import { useState } from 'react'
import { Icon } from '../../ui/Icon.tsx'
import { hasImportFlag, setImportFlag } from './import-flags.ts'
import { ProviderRow } from './ProviderRow.tsx'
import './import.css'

/** Suggests an import above the list, until the person has imported something or closes the card. */
export function ImportCard({ onImport }: { onImport: () => void }) {
  const [isClosed, setIsClosed] = useState(false)
  if (isClosed || hasImportFlag('cardDismissed') || hasImportFlag('done')) return null

  function close() {
    setImportFlag('cardDismissed')
    setIsClosed(true)
  }

  return (
    <section className="card import-card" aria-labelledby="import-card-title">
      <header className="dialog-head">
        <h2 id="import-card-title">Bring your passwords</h2>
        <button
          type="button"
          className="button button-quiet button-icon"
          aria-label="Close import suggestion"
          onClick={close}
        >
          <Icon name="close" />
        </button>
        <p className="note">Move them in from Google, Apple, Proton and more. They're encrypted on this device.</p>
      </header>
      <div className="line">
        <ProviderRow onImport={onImport} />
        <button type="button" className="button" onClick={onImport}>
          Import
        </button>
      </div>
    </section>
  )
}

import { importProviders } from './import-providers.ts'
import { ProviderLogo } from './ProviderLogo.tsx'
import './import.css'

const LABEL = 'Import from Google, Apple, Proton Pass, 1Password or Bitwarden'

/** The logos of the password managers to import from. With `onImport`, the whole row is a button. */
export function ProviderRow({ onImport }: { onImport?: () => void }) {
  const logos = importProviders
    .filter(({ icon }) => icon)
    .map((provider) => (
      <span key={provider.id} title={provider.name}>
        <ProviderLogo provider={provider} />
      </span>
    ))
  if (!onImport) {
    return (
      <span className="provider-row" role="img" aria-label={LABEL}>
        {logos}
      </span>
    )
  }
  return (
    <button type="button" className="provider-row" aria-label={LABEL} onClick={onImport}>
      {logos}
    </button>
  )
}

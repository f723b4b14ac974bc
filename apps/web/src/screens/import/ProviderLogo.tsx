import type { ImportProvider } from './import-providers.ts'

/** A logo in one of these colours couldn't be seen on a dark background, so it takes the colour of the text. */
const NEARLY_BLACK = ['000000', '191919', '1a1a1a']

export function ProviderLogo({ provider: { icon } }: { provider: ImportProvider }) {
  if (!icon) return <span aria-hidden="true">↑</span>
  const hasOwnColour = !NEARLY_BLACK.includes(icon.hex.toLowerCase())
  return (
    <svg viewBox="0 0 24 24" width="20" height="20" aria-hidden="true">
      <path fill={hasOwnColour ? `#${icon.hex}` : 'currentColor'} d={icon.path} />
    </svg>
  )
}

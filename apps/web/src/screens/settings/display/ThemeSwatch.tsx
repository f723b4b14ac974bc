import type { ThemeChoice } from '../../../lib/display-preferences.ts'

/** Canvas, sheet and ink of each theme. A swatch keeps its colours whichever theme the page has. */
const PALETTES = {
  light: ['#f2f2f5', '#ffffff', '#1d1b22'],
  dark: ['#1a191e', '#232228', '#f3f2f6'],
} as const

/** A small drawing of the vault in a theme. For "system", half of it is light and half dark. */
export function ThemeSwatch({ theme }: { theme: ThemeChoice }) {
  return (
    <svg viewBox="0 0 96 56" aria-hidden="true">
      <TinyVault theme={theme === 'dark' ? 'dark' : 'light'} />
      {theme === 'system' && (
        <svg x="48" width="49" height="57" viewBox="48 0 49 57" aria-hidden="true">
          <TinyVault theme="dark" />
        </svg>
      )}
    </svg>
  )
}

function TinyVault({ theme }: { theme: keyof typeof PALETTES }) {
  const [canvas, sheet, ink] = PALETTES[theme]
  return (
    <>
      <path fill={canvas} d="M0 0h97v57H0z" />
      <path fill={sheet} d="M16 12h64v44H16z" />
      <path fill={ink} d="M34 21h34v4H34zM34 35h22v4H34z" />
      <path fill="#f7cf3f" d="M22 19h8v8h-8z" />
    </>
  )
}

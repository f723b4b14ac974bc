/*
 * Draws a card with the theme, the dock position and an import button, all controlled by the
 * parent's preferences. It offers the same values as the shared lists but under accessible names
 * of its own.
 */
import type { DisplayPreferences } from '../../../lib/display-preferences.ts'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { DOCK_POSITIONS, THEMES } from './choices.ts'

interface QuickSettingsProps {
  preferences: DisplayPreferences
  onImport: () => void
}

/**
 * The name comes after the spread and so replaces the shared one: for 'dark', "Dark theme" becomes
 * "Quick dark theme". That tells the two controls apart when both are on the page.
 */
const QUICK_THEMES = THEMES.map((theme) => ({ ...theme, name: `Quick ${theme.value} theme` }))
/**
 * The shared positions have no name, so this adds one: 'left' gives "Move dock left".
 */
const QUICK_POSITIONS = DOCK_POSITIONS.map((position) => ({ ...position, name: `Move dock ${position.value}` }))

/** The settings that people change most often, shown above every section. */
export function QuickSettings({ preferences, onImport }: QuickSettingsProps) {
  const { themeChoice, setTheme, dockPosition, setDockPosition } = preferences
  return (
    <section className="card card-lines" aria-label="Quick settings">
      <div className="line">
        <span>Theme</span>
        <ChoiceGroup label="Theme" options={QUICK_THEMES} value={themeChoice} onPick={setTheme} />
      </div>
      <div className="line">
        <span>Dock position</span>
        <ChoiceGroup label="Dock position" options={QUICK_POSITIONS} value={dockPosition} onPick={setDockPosition} />
      </div>
      <button type="button" className="line" onClick={onImport}>
        <span>Import passwords</span>
        <Icon name="more" />
      </button>
    </section>
  )
}

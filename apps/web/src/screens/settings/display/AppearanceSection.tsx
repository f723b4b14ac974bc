/*
 * Draws the theme tiles, the dock position and the calm mode switch. Values and setters both come
 * from the preferences passed in, so a change shows once the parent renders with new ones.
 */
import type { DisplayPreferences } from '../../../lib/display-preferences.ts'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import { DOCK_POSITIONS, THEMES } from './choices.ts'
import { Switch } from './Switch.tsx'
import { ThemeSwatch } from './ThemeSwatch.tsx'

/**
 * Built once when the module loads, as nothing here depends on props. Each label becomes a swatch
 * with a text under the same accessible name. For 'system' the text is "System" in place of the
 * longer label "Match system".
 */
const THEME_TILES = THEMES.map(({ value, label, name }) => ({
  value,
  name,
  label: (
    <>
      <ThemeSwatch theme={value} />
      {value === 'system' ? 'System' : label}
    </>
  ),
}))

export function AppearanceSection({ preferences }: { preferences: DisplayPreferences }) {
  const { themeChoice, setTheme, dockPosition, setDockPosition, calm, toggleCalm } = preferences
  return (
    <>
      <div className="theme-tiles">
        <ChoiceGroup label="Theme" options={THEME_TILES} value={themeChoice} onPick={setTheme} look="chips" />
      </div>
      <div className="card card-lines">
        <div className="line">
          <div>
            <b>Dock position</b>
            <p className="note">Saved on this device</p>
          </div>
          <ChoiceGroup label="Dock position" options={DOCK_POSITIONS} value={dockPosition} onPick={setDockPosition} />
        </div>
      </div>
      <div className="card">
        <header>
          <h2>Calm mode</h2>
          <p className="note">Shows fewer labels and badges, and simpler list rows.</p>
        </header>
        <div className="line">
          <span>{calm ? 'Calm mode on' : 'Calm mode off'}</span>
          <Switch label="Calm mode" isOn={calm} onToggle={toggleCalm} />
        </div>
      </div>
    </>
  )
}

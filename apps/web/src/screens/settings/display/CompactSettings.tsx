/*
 * Draws theme, dock position and an import button in a single card under its own heading. The
 * choices come straight from the shared lists, and a pick goes to the setters in preferences, so
 * the component keeps no state.
 */
import type { DisplayPreferences } from '../../../lib/display-preferences.ts'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { DOCK_POSITIONS, THEMES } from './choices.ts'

export interface CompactSettingsProps {
  preferences: DisplayPreferences
  /**
   * Handed to the button as its click handler. What the import does, and where it leads, is up to
   * the parent.
   */
  onImport: () => void
}

/** Short settings for people who only want to change how the vault looks. */
export function CompactSettings({ preferences, onImport }: CompactSettingsProps) {
  const { themeChoice, setTheme, dockPosition, setDockPosition } = preferences
  return (
    <section className="group" aria-label="Settings">
      <h1>Settings</h1>
      <div className="card card-lines">
        <div className="line">
          <span>Theme</span>
          <ChoiceGroup label="Theme" options={THEMES} value={themeChoice} onPick={setTheme} />
        </div>
        <div className="line">
          <span>Dock position</span>
          <ChoiceGroup label="Dock position" options={DOCK_POSITIONS} value={dockPosition} onPick={setDockPosition} />
        </div>
        <button type="button" className="line" onClick={onImport}>
          <span>Import from another password manager</span>
          <Icon name="more" />
        </button>
      </div>
    </section>
  )
}

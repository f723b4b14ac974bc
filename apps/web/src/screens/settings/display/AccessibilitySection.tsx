/*
 * Draws the text size choice and a row of on/off display preferences. It holds no state of its
 * own: a pick or toggle goes to setPreference, and the controls change when the parent passes new
 * preferences. The switches come from a table, so a new row there needs no new markup.
 */
import type { DisplayPreferences } from '../../../lib/display-preferences.ts'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import { Switch } from './Switch.tsx'

const TEXT_SIZES = [
  { value: 'default', label: 'Default', name: 'Default text size' },
  { value: 'large', label: 'Large', name: 'Large text' },
  { value: 'larger', label: 'Larger', name: 'Larger text' },
] as const

/**
 * The name is the key of the preference as well as the React key, and "on" is the value stored for
 * a switch that is on. All four store 'off' otherwise.
 */
const SWITCHES = [
  { name: 'contrast', on: 'more', title: 'Increase contrast', note: 'Darker text and stronger borders' },
  { name: 'motion', on: 'reduce', title: 'Reduce motion', note: 'Turns off animation and moving effects' },
  {
    name: 'focus',
    on: 'always',
    title: 'Always show focus outline',
    note: 'Shows a ring around the selected control, even when you use a mouse',
  },
  {
    name: 'underline',
    on: 'on',
    title: 'Underline links',
    note: 'Makes links easier to spot without relying on colour',
  },
] as const

export function AccessibilitySection({ preferences }: { preferences: DisplayPreferences }) {
  const { textSize, setPreference } = preferences
  return (
    <section className="card card-lines" aria-label="Accessibility">
      <div className="line">
        <div>
          <b>Text size</b>
          <p className="note">Makes all text and controls bigger</p>
        </div>
        <ChoiceGroup
          label="Text size"
          options={TEXT_SIZES}
          value={textSize}
          onPick={(size) => setPreference('textSize', size)}
        />
      </div>
      {SWITCHES.map(({ name, on, title, note }) => {
        // Only the row's own value counts as on. For contrast, 'more' shows the switch as on and a
        // toggle writes 'off'; from 'off', a toggle writes 'more'.
        const isOn = preferences[name] === on
        return (
          <div key={name} className="line">
            <div>
              <b>{title}</b>
              <p className="note">{note}</p>
            </div>
            <Switch label={title} isOn={isOn} onToggle={() => setPreference(name, isOn ? 'off' : on)} />
          </div>
        )
      })}
    </section>
  )
}

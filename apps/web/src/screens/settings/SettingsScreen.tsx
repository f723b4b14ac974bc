/*
 * Shows the settings either in a compact form or as a menu with one open section. The open
 * section's name lives in state and is copied to session storage, so the same tab returns to it. A
 * press in the menu leads to show, but while recovery codes are on screen a question comes first,
 * and the section changes only if the person chooses to leave.
 */
import { type ComponentType, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { readStored, writeStored } from '../../lib/browser-storage.ts'
import { LeaveQuestion, RECOVERY_CODES_SHOWN } from '../../ui/LeaveQuestion.tsx'
import { AboutSection } from './AboutSection.tsx'
import { AccountSection, type AccountSectionProps } from './account/AccountSection.tsx'
import { AdvancedSection, type AdvancedSectionProps } from './advanced/AdvancedSection.tsx'
import { BackupSection, type BackupSectionProps } from './backup/BackupSection.tsx'
import { DevicesSection, type DevicesSectionProps } from './devices/DevicesSection.tsx'
import { AccessibilitySection } from './display/AccessibilitySection.tsx'
import { AppearanceSection } from './display/AppearanceSection.tsx'
import { CompactSettings, type CompactSettingsProps } from './display/CompactSettings.tsx'
import { QuickSettings } from './display/QuickSettings.tsx'
import './settings.css'

export interface AllSettingsProps
  extends CompactSettingsProps,
    AccountSectionProps,
    DevicesSectionProps,
    BackupSectionProps,
    AdvancedSectionProps {
  /** The open section shows recovery codes, which can't be shown again. */
  isUnsaved?: boolean
}

/**
 * The compact flag tells the two shapes apart, so the full screen can't be used without its
 * required props.
 */
type SettingsScreenProps = ({ compact: true } & CompactSettingsProps) | ({ compact?: false } & AllSettingsProps)

/**
 * A key is the menu text, the lookup name and the stored value at once. After a renaming, tabs
 * that stored the old name open Account.
 */
const SECTIONS = new Map<string, ComponentType<AllSettingsProps>>([
  ['Account', AccountSection],
  ['Devices', DevicesSection],
  ['Backup', BackupSection],
  ['Advanced', AdvancedSection],
  ['Appearance', AppearanceSection],
  ['Accessibility', AccessibilitySection],
  ['About', AboutSection],
])
/** In the order in which they are listed. */
export const SETTINGS_SECTIONS = [...SECTIONS.keys()]

const OPEN_SECTION_KEY = 'ot.settings.section'

export function SettingsScreen(props: SettingsScreenProps) {
  return props.compact ? <CompactSettings {...props} /> : <AllSettings {...props} />
}

function AllSettings(props: AllSettingsProps) {
  const [open, setOpen] = useState(() => readStored('session', OPEN_SECTION_KEY) ?? '')
  // The section that waits for the answer to the question, or null while none is asked.
  const [leavingFor, setLeavingFor] = useState<string | null>(null)
  // Storage may hold any text. Falling back to a known name here is what makes the non-null lookup
  // below hold.
  const openName = SECTIONS.has(open) ? open : 'Account'
  const Section = SECTIONS.get(openName)!
  const body = useRef<HTMLDivElement>(null)

  function show(name: string) {
    // Draws the new section before the scrolling below. Otherwise the position would be worked out
    // while the old section still stood there.
    flushSync(() => {
      setOpen(name)
      setLeavingFor(null)
    })
    writeStored('session', OPEN_SECTION_KEY, name)
    // With little room the section would begin below what is on screen.
    body.current!.firstElementChild!.scrollIntoView({ block: 'nearest' })
  }

  return (
    <div className="sections">
      <nav aria-label="Settings sections">
        <h1>Settings</h1>
        {SETTINGS_SECTIONS.map((name) => (
          <button
            key={name}
            type="button"
            className="menu-row"
            aria-label={`${name} section`}
            aria-current={name === openName ? 'true' : undefined}
            onClick={() => (props.isUnsaved && name !== openName ? setLeavingFor(name) : show(name))}
          >
            {name}
          </button>
        ))}
      </nav>
      <div ref={body} className="stack settings">
        <QuickSettings {...props} />
        <Section {...props} />
      </div>
      {leavingFor && (
        <LeaveQuestion {...RECOVERY_CODES_SHOWN} onStay={() => setLeavingFor(null)} onLeave={() => show(leavingFor)} />
      )}
    </div>
  )
}

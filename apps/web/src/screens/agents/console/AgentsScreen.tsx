// Before the styles of the sections, which change some of these rules.
import '../../../questions.css'
import '../agents.css'
import { useEffect, useState } from 'react'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import { ShieldScreen, type ShieldScreenProps } from '../../shield/shell/ShieldScreen.tsx'
import type { HalfProps } from './AgentsNav.tsx'
import { LoginsHalf, type LoginsHalfProps } from './LoginsHalf.tsx'
import { UnsavedQuestion } from './UnsavedQuestion.tsx'
import { SECTION_EVENT } from './use-console-place.ts'

interface AgentsScreenProps extends Pick<HalfProps, 'onUnsavedChange'> {
  /** What only the half about logins needs. */
  logins: Omit<LoginsHalfProps, keyof HalfProps | 'onOpenShield'>
  /** What only Shield needs. */
  shield: Pick<ShieldScreenProps, 'gateway' | 'items' | 'keyFlows'>
}

const HALVES = [
  { value: 'logins', label: 'Logins' },
  { value: 'shield', label: 'Shield' },
] as const

interface Place {
  half: (typeof HALVES)[number]['value']
  /** The owner has come to Shield by a button among the logins, and may go back there. */
  isVisit?: boolean
}

/**
 * The agents panel: who may use the vault's logins, or Shield, which looks after keys for AI. Each half reads what it shows by
 * itself, once it is there.
 */
export function AgentsScreen({ logins, shield, onUnsavedChange }: AgentsScreenProps) {
  const [{ half, isVisit }, setPlace] = useState<Place>({ half: 'logins' })
  const [isSwitched, setSwitched] = useState(false)
  const [isUnsaved, setUnsaved] = useState(false)
  const [leavingFor, setLeavingFor] = useState<Place | null>(null)

  // The sections that other parts of the app open are those of the logins.
  useEffect(() => {
    const showLogins = () => setPlace({ half: 'logins' })
    window.addEventListener(SECTION_EVENT, showLogins)
    return () => window.removeEventListener(SECTION_EVENT, showLogins)
  }, [])

  function show(place: Place) {
    setPlace(place)
    setSwitched(true)
    setLeavingFor(null)
  }
  const go = (place: Place) => (isUnsaved ? setLeavingFor(place) : show(place))
  const showLogins = () => go({ half: 'logins' })

  const halfSwitch = (
    // Each half draws the switch anew, and the keyboard stays in it.
    <div ref={isSwitched ? focusChosen : undefined}>
      <ChoiceGroup label="Agents" options={HALVES} value={half} onPick={(half) => go({ half })} />
    </div>
  )
  return (
    <>
      {half === 'logins' ? (
        <LoginsHalf
          {...logins}
          halfSwitch={halfSwitch}
          onOpenShield={shield.gateway.available ? () => go({ half: 'shield', isVisit: true }) : undefined}
          onUnsavedChange={(news) => {
            setUnsaved(news)
            onUnsavedChange?.(news)
          }}
        />
      ) : (
        <ShieldScreen
          {...shield}
          switcher={halfSwitch}
          onNotNow={showLogins}
          onBack={isVisit ? showLogins : undefined}
        />
      )}
      {leavingFor && <UnsavedQuestion onStay={() => setLeavingFor(null)} onLeave={() => show(leavingFor)} />}
    </>
  )
}

function focusChosen(element: HTMLElement | null) {
  element?.querySelector<HTMLElement>(':checked')?.focus()
}

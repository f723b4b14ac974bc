// Before the styles of the sections, which change some of these rules.
import '../../../questions.css'
import '../agents.css'
import { type ReactNode, useEffect, useState } from 'react'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import { AgentsNav, type HalfProps } from './AgentsNav.tsx'
import { LoginsHalf, type LoginsHalfProps } from './LoginsHalf.tsx'
import { UnsavedQuestion } from './UnsavedQuestion.tsx'
import { SECTION_EVENT } from './use-console-place.ts'

interface AgentsScreenProps extends Pick<HalfProps, 'onUnsavedChange'> {
  /** What only the half about logins needs. */
  logins: Omit<LoginsHalfProps, keyof HalfProps>
}

/** The halves of the panel. Each reads what it shows by itself, once it is there. */
const HALVES = [
  { value: 'logins', label: 'Logins', draw: (half, { logins }) => <LoginsHalf {...half} {...logins} /> },
  { value: 'shield', label: 'Shield', draw: (half) => <ShieldToCome {...half} /> },
] as const satisfies readonly {
  value: string
  label: string
  draw: (half: HalfProps, own: Pick<AgentsScreenProps, 'logins'>) => ReactNode
}[]

type HalfId = (typeof HALVES)[number]['value']

/** The agents panel: who may use the vault's logins, or Shield, which looks after keys for AI. */
export function AgentsScreen({ onUnsavedChange, ...own }: AgentsScreenProps) {
  const [shown, setShown] = useState<HalfId>('logins')
  const [isSwitched, setSwitched] = useState(false)
  const [isUnsaved, setUnsaved] = useState(false)
  const [leavingFor, setLeavingFor] = useState<HalfId | null>(null)

  // The sections that other parts of the app open are those of the logins.
  useEffect(() => {
    const showLogins = () => setShown('logins')
    window.addEventListener(SECTION_EVENT, showLogins)
    return () => window.removeEventListener(SECTION_EVENT, showLogins)
  }, [])

  function show(chosen: HalfId) {
    setShown(chosen)
    setSwitched(true)
    setLeavingFor(null)
  }

  const halfSwitch = (
    // Each half draws the switch anew, and the keyboard stays in it.
    <div ref={isSwitched ? focusChosen : undefined}>
      <ChoiceGroup
        label="Agents"
        options={HALVES}
        value={shown}
        onPick={(chosen) => (isUnsaved ? setLeavingFor(chosen) : show(chosen))}
      />
    </div>
  )
  const half: HalfProps = {
    halfSwitch,
    onUnsavedChange(news) {
      setUnsaved(news)
      onUnsavedChange?.(news)
    },
  }
  return (
    <>
      {HALVES.find(({ value }) => value === shown)!.draw(half, own)}
      {leavingFor && <UnsavedQuestion onStay={() => setLeavingFor(null)} onLeave={() => show(leavingFor)} />}
    </>
  )
}

function ShieldToCome({ halfSwitch }: Pick<HalfProps, 'halfSwitch'>) {
  return (
    <div className="sections">
      <AgentsNav halfSwitch={halfSwitch} />
      <div className="stack agents">
        <p className="quiet">Shield is coming shortly.</p>
      </div>
    </div>
  )
}

function focusChosen(element: HTMLElement | null) {
  element?.querySelector<HTMLElement>(':checked')?.focus()
}

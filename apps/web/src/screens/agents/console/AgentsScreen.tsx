import { type ComponentType, useEffect, useState } from 'react'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import { AgentsNav } from './AgentsNav.tsx'
import { AgentsScreen, type AgentsScreenProps } from './LoginsHalf.tsx'
import { UnsavedQuestion } from './UnsavedQuestion.tsx'
import { TAB_EVENT } from './use-console-place.ts'
import '../../../questions.css'
import '../agents.css'

/** The halves of the panel. Each reads what it shows by itself, once it is there. */
const SECTIONS = [
  { value: 'logins', label: 'Logins', Section: AgentsScreen },
  { value: 'shield', label: 'Shield', Section: ShieldToCome },
] as const satisfies readonly { value: string; label: string; Section: ComponentType<AgentsScreenProps> }[]

type SectionId = (typeof SECTIONS)[number]['value']

/** The agents panel: who may use the vault's logins, or Shield, which looks after keys for AI. */
export function AgentsSection({ onUnsavedChange, ...props }: Omit<AgentsScreenProps, 'sectionSwitch'>) {
  const [shown, setShown] = useState<SectionId>('logins')
  const [isSwitched, setSwitched] = useState(false)
  const [isUnsaved, setUnsaved] = useState(false)
  const [leavingFor, setLeavingFor] = useState<SectionId | null>(null)

  // The tabs that other parts of the app open are those of the logins.
  useEffect(() => {
    const showLogins = () => setShown('logins')
    window.addEventListener(TAB_EVENT, showLogins)
    return () => window.removeEventListener(TAB_EVENT, showLogins)
  }, [])

  function show(chosen: SectionId) {
    setShown(chosen)
    setSwitched(true)
    setLeavingFor(null)
  }

  const sectionSwitch = (
    // Each section draws the switch anew, and the keyboard stays in it.
    <div ref={isSwitched ? focusChosen : undefined}>
      <ChoiceGroup
        label="Agents"
        options={SECTIONS}
        value={shown}
        onPick={(chosen) => (isUnsaved ? setLeavingFor(chosen) : show(chosen))}
      />
    </div>
  )
  const { Section } = SECTIONS.find(({ value }) => value === shown)!
  return (
    <>
      <Section
        {...props}
        sectionSwitch={sectionSwitch}
        onUnsavedChange={(news) => {
          setUnsaved(news)
          onUnsavedChange?.(news)
        }}
      />
      {leavingFor && <UnsavedQuestion onStay={() => setLeavingFor(null)} onLeave={() => show(leavingFor)} />}
    </>
  )
}

function ShieldToCome({ sectionSwitch }: Pick<AgentsScreenProps, 'sectionSwitch'>) {
  return (
    <div className="sections">
      <AgentsNav sectionSwitch={sectionSwitch} />
      <div className="stack agents">
        <p className="quiet">Shield is coming shortly.</p>
      </div>
    </div>
  )
}

function focusChosen(element: HTMLElement | null) {
  element?.querySelector<HTMLElement>(':checked')?.focus()
}

/*
 * Holds which section is on view, the logins or Shield, and builds the switch that both of them
 * draw. The logins report whether anything is unsaved, and while something is, a pick in the
 * switch raises a question instead of changing the section. A tab event from elsewhere brings the
 * logins back without asking.
 */
import { useEffect, useState } from 'react'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import { AgentsNav } from './AgentsNav.tsx'
import { AgentsScreen, type AgentsScreenProps } from './AgentsScreen.tsx'
import { UnsavedQuestion } from './UnsavedQuestion.tsx'
import { TAB_EVENT } from './use-console-place.ts'
import '../../../questions.css'
import '../agents.css'

const SECTIONS = [
  { value: 'logins', label: 'Logins' },
  { value: 'shield', label: 'Shield' },
] as const

type Section = (typeof SECTIONS)[number]['value']

/** The agents panel: who may use the vault's logins, or Shield, which looks after keys for AI. */
export function AgentsSection({ onUnsavedChange, ...props }: Omit<AgentsScreenProps, 'sectionSwitch'>) {
  const [section, setSection] = useState<Section>('logins')
  // False until the first switch, so that the panel doesn't grab the focus when it first appears.
  const [isSwitched, setSwitched] = useState(false)
  const [isUnsaved, setUnsaved] = useState(false)
  // Needs no target, as the question is drawn only beside the logins and leaving them leads to
  // Shield.
  const [isLeaving, setLeaving] = useState(false)

  // The tabs that other parts of the app open are those of the logins.
  useEffect(() => {
    const showLogins = () => setSection('logins')
    window.addEventListener(TAB_EVENT, showLogins)
    return () => window.removeEventListener(TAB_EVENT, showLogins)
  }, [])

  function show(chosen: Section) {
    setSection(chosen)
    setSwitched(true)
    setLeaving(false)
  }

  const sectionSwitch = (
    // Each section draws the switch anew, and the keyboard stays in it.
    <div ref={isSwitched ? focusChosen : undefined}>
      <ChoiceGroup
        label="Agents"
        options={SECTIONS}
        value={section}
        onPick={(chosen) => (isUnsaved ? setLeaving(true) : show(chosen))}
      />
    </div>
  )
  if (section === 'shield') {
    return (
      <div className="sections">
        <AgentsNav sectionSwitch={sectionSwitch} />
        <div className="stack agents">
          <p className="quiet">Shield is coming shortly.</p>
        </div>
      </div>
    )
  }
  return (
    <>
      <AgentsScreen
        {...props}
        sectionSwitch={sectionSwitch}
        onUnsavedChange={(news) => {
          setUnsaved(news)
          onUnsavedChange?.(news)
        }}
      />
      {isLeaving && <UnsavedQuestion onStay={() => setLeaving(false)} onLeave={() => show('shield')} />}
    </>
  )
}

/**
 * Kept outside the component so that the ref stays the same function: React then calls it when the
 * switch appears, and with null when it goes, not at every render.
 */
function focusChosen(element: HTMLElement | null) {
  element?.querySelector<HTMLElement>(':checked')?.focus()
}

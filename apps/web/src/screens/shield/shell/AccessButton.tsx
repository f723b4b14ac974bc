import { Icon } from '../../../ui/Icon.tsx'
import type { AccessWord } from '../pieces/access-summary.ts'

interface AccessLampProps {
  /** Null until anything is known. */
  word: AccessWord | null
}

/** A small picture of the switch. There is none where the page doesn't know how it stands. */
function AccessLamp({ word }: AccessLampProps) {
  return (
    <span>
      {(word === 'On' || word === 'Off') && <i className={word === 'On' ? 'lamp lamp-on' : 'lamp'} />}
      {word}
    </span>
  )
}

/** Leads to the switch that stops every AI app, and shows how it stands. */
export function AccessButton({ word, isOpen, onOpen }: AccessLampProps & { isOpen: boolean; onOpen: () => void }) {
  return (
    <button type="button" className="button access" aria-current={isOpen ? 'page' : undefined} onClick={onOpen}>
      AI access <AccessLamp word={word} />
      <Icon name="arrow" />
    </button>
  )
}

/** Before Shield is turned on there is nothing to switch. */
export function AccessLabel({ word }: AccessLampProps) {
  return (
    <p className="access">
      AI access <AccessLamp word={word} />
    </p>
  )
}

interface AccessLampProps {
  /** Whether AI apps may use keys. Null until that is known. */
  isOn: boolean | null
}

function AccessLamp({ isOn }: AccessLampProps) {
  if (isOn === null) return null
  return (
    <span>
      <i className={isOn ? 'lamp lamp-on' : 'lamp'} />
      {isOn ? 'On' : 'Off'}
    </span>
  )
}

/** Leads to the switch that stops every AI app, and shows how it stands. */
export function AccessButton({ isOn, isOpen, onOpen }: AccessLampProps & { isOpen: boolean; onOpen: () => void }) {
  return (
    <button type="button" className="button access" aria-current={isOpen ? 'page' : undefined} onClick={onOpen}>
      AI access <AccessLamp isOn={isOn} />
    </button>
  )
}

/** Before Shield is turned on there is nothing to switch. */
export function AccessLabel() {
  return (
    <p className="access">
      AI access <AccessLamp isOn={false} />
    </p>
  )
}

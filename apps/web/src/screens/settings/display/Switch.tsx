/**
 * Draws a button with the switch role; the parent holds the state and changes it in onToggle.
 */
interface SwitchProps {
  label: string
  isOn: boolean
  onToggle: () => void
}

export function Switch({ label, isOn, onToggle }: SwitchProps) {
  return (
    <button type="button" className="switch" role="switch" aria-checked={isOn} aria-label={label} onClick={onToggle} />
  )
}

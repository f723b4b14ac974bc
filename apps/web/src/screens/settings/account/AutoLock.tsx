import { useState } from 'react'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'

/** The desktop app accepts exactly these times. */
const AUTO_LOCK_CHOICES = [
  { value: 60, label: '1 min' },
  { value: 300, label: '5 min' },
  { value: 900, label: '15 min' },
  { value: 3600, label: '1 hour' },
  { value: 14_400, label: '4 hours' },
  { value: 28_800, label: '8 hours' },
]

interface AutoLockProps {
  seconds: number
  /** Never fails: the caller shows what went wrong. */
  onPick: (seconds: number) => Promise<void>
}

export function AutoLock({ seconds, onPick }: AutoLockProps) {
  // Shown until the desktop app has answered. If it refuses the choice, the time that still applies is shown again.
  const [picked, setPicked] = useState<number | null>(null)

  async function pick(next: number) {
    setPicked(next)
    await onPick(next)
    setPicked(null)
  }

  return (
    <div className="line">
      <span>Auto-lock</span>
      <ChoiceGroup label="Auto-lock after" options={AUTO_LOCK_CHOICES} value={picked ?? seconds} onPick={pick} />
    </div>
  )
}

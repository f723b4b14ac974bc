import { IDLE_CHOICES } from '@orvane-tavra/desktop-bridge'
import { useState } from 'react'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'

const AUTO_LOCK_CHOICES = IDLE_CHOICES.map((value) => ({ value, label: inWords(value / 60) }))

function inWords(minutes: number): string {
  if (minutes < 60) return `${minutes} min`
  return minutes === 60 ? '1 hour' : `${minutes / 60} hours`
}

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

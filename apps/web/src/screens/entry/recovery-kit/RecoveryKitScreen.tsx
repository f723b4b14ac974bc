import { useState } from 'react'
import { LeaveQuestion } from '../../../ui/LeaveQuestion.tsx'
import { useHeldPage } from '../../../ui/use-held-page.ts'
import { ConfirmKeyStep } from './ConfirmKeyStep.tsx'
import { GROUPS_TO_CONFIRM } from './key-groups.ts'
import { SaveKeyStep } from './SaveKeyStep.tsx'
import { VaultReadyStep } from './VaultReadyStep.tsx'

interface RecoveryKitScreenProps {
  /** The new Recovery Key as text. */
  code: string
  /** The person has shown that they kept the key. */
  onConfirmed?: () => void
  onDone: () => Promise<unknown>
  onBack?: () => void
  /** The person goes on without having confirmed the key. Called only where there is no `onBack`. */
  onLeave?: () => void
  error?: string
  /** The vault is new: the kit continues its numbered steps. */
  firstRun?: boolean
  /** The vault is on this computer alone. */
  isLocal?: boolean
  /** The vault has items already, as after a reset. */
  hasItems?: boolean
  /** Leaves out the last step, because something else is waiting for the vault to open. */
  skipReady?: boolean
}

/** Shows a new Recovery Key, and goes on only after the person has typed back some of its groups. */
export function RecoveryKitScreen({
  code,
  onConfirmed,
  onDone,
  onBack,
  onLeave,
  error,
  firstRun = false,
  isLocal = false,
  hasItems = false,
  skipReady = false,
}: RecoveryKitScreenProps) {
  const [step, setStep] = useState<'save' | 'confirm' | 'ready'>('save')
  const [typed, setTyped] = useState(() => GROUPS_TO_CONFIRM.map(() => ''))
  const [isLeaving, setLeaving] = useState(false)
  const numbered = (number: number) => (firstRun ? number : undefined)

  const backTo = { save: onBack ?? (() => setLeaving(true)), confirm: () => setStep('save'), ready: null }
  useHeldPage(backTo[step])

  if (step === 'save') {
    return (
      <>
        <SaveKeyStep step={numbered(2)} code={code} onBack={onBack} onSaved={() => setStep('confirm')} />
        {isLeaving && (
          <LeaveQuestion
            title="Leave your recovery key?"
            description="It will not be shown again, and older ones no longer work. Save it first."
            stay="Stay here"
            leave="Leave"
            onStay={() => setLeaving(false)}
            onLeave={() => {
              setLeaving(false)
              onLeave?.()
            }}
          />
        )}
      </>
    )
  }
  if (step === 'confirm') {
    return (
      <ConfirmKeyStep
        step={numbered(3)}
        code={code}
        typed={typed}
        onType={setTyped}
        onBack={backTo.confirm}
        onConfirmed={() => {
          onConfirmed?.()
          if (skipReady) return onDone()
          setStep('ready')
          return undefined
        }}
        error={error}
      />
    )
  }
  return <VaultReadyStep isLocal={isLocal} hasItems={hasItems} step={numbered(4)} onDone={onDone} error={error} />
}

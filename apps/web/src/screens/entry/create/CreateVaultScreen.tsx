import { useState } from 'react'
import { useHeldPage } from '../../../ui/use-held-page.ts'
import { NewPasswordStep, type NewPasswordStepProps } from './NewPasswordStep.tsx'
import { WelcomeStep } from './WelcomeStep.tsx'

interface CreateVaultScreenProps extends Omit<NewPasswordStepProps, 'onBack'> {
  initialStep?: 'welcome' | 'create'
  onExisting?: () => void
  /** Leads back to the Recovery Key of a vault that was just made. Without that way, Back would lose the key. */
  onReturn?: () => void
}

/** The first screens of a new vault: a welcome, then its password. */
export function CreateVaultScreen(props: CreateVaultScreenProps) {
  const { initialStep = 'welcome', onExisting, onReturn = null, ...password } = props
  const [step, setStep] = useState(initialStep)
  useHeldPage(onReturn)
  if (step === 'welcome') return <WelcomeStep onCreate={() => setStep('create')} onExisting={onExisting} />
  return <NewPasswordStep {...password} onBack={() => setStep('welcome')} />
}

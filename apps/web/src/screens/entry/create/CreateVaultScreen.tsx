import { useState } from 'react'
import { NewPasswordStep, type NewPasswordStepProps } from './NewPasswordStep.tsx'
import { WelcomeStep } from './WelcomeStep.tsx'

interface CreateVaultScreenProps extends Omit<NewPasswordStepProps, 'onBack'> {
  initialStep?: 'welcome' | 'create'
  onExisting?: () => void
}

/** The first screens of a new vault: a welcome, then its password. */
export function CreateVaultScreen({ initialStep = 'welcome', onExisting, ...password }: CreateVaultScreenProps) {
  const [step, setStep] = useState(initialStep)
  if (step === 'welcome') return <WelcomeStep onCreate={() => setStep('create')} onExisting={onExisting} />
  return <NewPasswordStep {...password} onBack={() => setStep('welcome')} />
}

import { useState } from 'react'
import { desktopBridge } from '../../../lib/desktop-bridge.ts'
import { EmailStep } from './EmailStep.tsx'
import { type NewAccount, SignUpDetailsStep } from './SignUpDetailsStep.tsx'

interface SignUpScreenProps {
  /** Returns true when the code was sent. */
  onSendCode: (email: string) => Promise<boolean>
  onSubmit: (account: NewAccount) => Promise<unknown>
  onCancel: () => void
  /** Reads the code that a development server kept instead of mailing it. */
  onShowDevCode?: (email: string) => Promise<string | null | undefined>
  error?: string
}

/** An e-mail address, then the code that was sent there and the vault password. */
export function SignUpScreen({ onSendCode, onSubmit, onCancel, onShowDevCode, error }: SignUpScreenProps) {
  const [email, setEmail] = useState('')
  const [codeSent, setCodeSent] = useState(false)
  const inDesktop = desktopBridge() !== null

  async function sendCode() {
    if (await onSendCode(email)) setCodeSent(true)
  }

  if (!codeSent) {
    return (
      <EmailStep
        inDesktop={inDesktop}
        email={email}
        onType={setEmail}
        onSend={sendCode}
        onBack={onCancel}
        error={error}
      />
    )
  }
  return (
    <SignUpDetailsStep
      inDesktop={inDesktop}
      email={email}
      onSubmit={onSubmit}
      onBack={() => setCodeSent(false)}
      onShowDevCode={onShowDevCode}
      error={error}
    />
  )
}

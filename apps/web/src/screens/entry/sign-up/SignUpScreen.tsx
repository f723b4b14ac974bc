import { useState } from 'react'
import { LeaveQuestion } from '../../../ui/LeaveQuestion.tsx'
import { useHeldPage } from '../../../ui/use-held-page.ts'
import { EmailStep } from './EmailStep.tsx'
import { type NewAccount, SignUpDetailsStep, type TypedDetails } from './SignUpDetailsStep.tsx'

interface SignUpScreenProps {
  /** Returns true when the code was sent. */
  onSendCode: (email: string) => Promise<boolean>
  onSubmit: (account: NewAccount) => Promise<unknown>
  onCancel: () => void
  /** Given for a vault on this computer. Its server mails nothing, and this reads the code that it has kept. */
  onShowDevCode?: (email: string) => Promise<string | null | undefined>
  /** The vault's server runs on the person's own machine, which most often mails nothing. */
  isOwnMachine?: boolean
  /** Something was typed, so the last error no longer holds. */
  onEdit?: () => void
  error?: string
}

/** An e-mail address, then the code that was sent there and the vault password. */
export function SignUpScreen(props: SignUpScreenProps) {
  const { onSendCode, onSubmit, onCancel, onShowDevCode, isOwnMachine, onEdit, error } = props
  const [email, setEmail] = useState('')
  const [codeSent, setCodeSent] = useState(false)
  const [details, setDetails] = useState<TypedDetails>({ code: '', password: '', confirmation: '' })
  const [isLeaving, setLeaving] = useState(false)

  async function sendCode() {
    if (await onSendCode(email)) setCodeSent(true)
  }

  /** What was typed stays, for when the person comes forward again. */
  function backToEmail() {
    setCodeSent(false)
    onEdit?.()
  }
  const askToLeave = () => setLeaving(true)
  useHeldPage(email ? (codeSent ? backToEmail : askToLeave) : null)

  if (!codeSent) {
    return (
      <>
        <EmailStep
          isLocal={onShowDevCode !== undefined}
          email={email}
          onType={(text) => {
            setEmail(text)
            onEdit?.()
          }}
          onSend={sendCode}
          onBack={email ? askToLeave : onCancel}
          error={error}
        />
        {isLeaving && (
          <LeaveQuestion
            title="Leave without an account?"
            description="What you typed will be lost."
            stay="Stay here"
            leave="Leave"
            onStay={() => setLeaving(false)}
            onLeave={onCancel}
          />
        )}
      </>
    )
  }
  return (
    <SignUpDetailsStep
      email={email}
      typed={details}
      onType={(change) => {
        setDetails({ ...details, ...change })
        onEdit?.()
      }}
      onSubmit={onSubmit}
      onBack={backToEmail}
      onShowDevCode={onShowDevCode}
      isOwnMachine={isOwnMachine}
      error={error}
    />
  )
}

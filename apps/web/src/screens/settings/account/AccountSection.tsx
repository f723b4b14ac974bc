/*
 * Lays out the account part of the settings: who is signed in, the vault security rows, the
 * sharing code and the two-step card. The password form and the recovery key button share one
 * `useFeedback`, so while a password change is running the recovery key button is disabled too,
 * and the outcome appears in the single Feedback at the end. SharingCode keeps a feedback of its
 * own, and the two-step card comes in ready-made.
 */
import type { ReactNode } from 'react'
import { Feedback } from '../../../ui/Feedback.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { useFeedback } from '../../../ui/use-feedback.ts'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { AutoLock } from './AutoLock.tsx'
import { ChangePassword, type PasswordChange } from './ChangePassword.tsx'
import { SharingCode } from './SharingCode.tsx'

export interface AccountSectionProps extends PasswordChange {
  userId: string
  email?: string
  /** Missing until the person's own sharing identity is known. */
  sharingCode?: string
  /** Given only where the server has accounts. */
  twoStep?: ReactNode
  autoLockSeconds?: number
  onReplaceRecoveryKey: () => Promise<unknown>
  /** Given only inside the desktop window: in a browser, the vault doesn't lock by itself. */
  onSetAutoLockSeconds?: (seconds: number) => Promise<unknown>
}

const NEW_RECOVERY_KEY_QUESTION = 'Create a new recovery key? The current one stops working straight away.'

export function AccountSection(props: AccountSectionProps) {
  // 300 seconds, five minutes, stands in when no time is given. It reaches the screen only
  // together with `onSetAutoLockSeconds`, because the row isn't drawn without it.
  const { userId, email, sharingCode, twoStep, autoLockSeconds = 300, onSetAutoLockSeconds } = props
  const { feedback, busy, run } = useFeedback()
  const keptFocus = useKeptFocus<HTMLDivElement>()
  // `||` rather than `??`, so an empty email also falls back to the user ID.
  const name = email || userId

  function replaceRecoveryKey() {
    // Cancelling the question leaves the current key alone. `run` is handed the function, not a
    // started promise, so the work begins inside it.
    if (window.confirm(NEW_RECOVERY_KEY_QUESTION)) void run(props.onReplaceRecoveryKey)
  }

  return (
    <>
      <section className="card" aria-label="Account">
        <div className="who">
          <span className="tile tile-letter" aria-hidden="true">
            {(name.match(/./u)?.[0] ?? '?').toUpperCase()}
          </span>
          <b>{name}</b>
        </div>
      </section>

      <section className="group" aria-label="Vault security">
        <h2>Vault security</h2>
        <div className="card card-lines" {...keptFocus}>
          <ChangePassword busy={busy} run={run} onChangePassword={props.onChangePassword} />
          <button type="button" className="line" disabled={busy} onClick={replaceRecoveryKey}>
            <span>Create new recovery key</span>
            <Icon name="more" />
          </button>
          {onSetAutoLockSeconds && (
            <AutoLock seconds={autoLockSeconds} onPick={(seconds) => run(() => onSetAutoLockSeconds(seconds))} />
          )}
        </div>
      </section>

      {sharingCode && <SharingCode code={sharingCode} />}
      {twoStep}
      <Feedback feedback={feedback} />
    </>
  )
}

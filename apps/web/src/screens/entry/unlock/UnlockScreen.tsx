/*
 * Shows the unlock form and leaves its behaviour to `useUnlock`, which gets the actions and
 * returns the password, the state of both ways to unlock, the remaining wait and the message to
 * show. While a wait runs, the submit button is disabled but the passkey button is not. The
 * message is given in two forms, since a countdown read aloud each second would be a nuisance.
 */
import { lockedOutWait, UNLOCK_ERRORS } from '@orvane-tavra/tavra-ui'
import { useId } from 'react'
import { focusOnArrival } from '../../../lib/focus-on-arrival.ts'
import { Field } from '../../../ui/Field.tsx'
import { AccountName, DEVICE_VAULT } from '../pieces/AccountName.tsx'
import { AuthCard } from '../pieces/AuthCard.tsx'
import { BrandLockup } from '../pieces/BrandLockup.tsx'
import { ScreenLink } from '../pieces/ScreenLink.tsx'
import { PasskeyButton } from './PasskeyButton.tsx'
import { type UnlockActions, useUnlock } from './use-unlock.ts'

/**
 * Adds what is only shown or linked to the actions of the hook, so `onSubmit`, `onPasskey` and
 * `error` reach the screen through `UnlockActions`.
 */
interface UnlockScreenProps extends UnlockActions {
  /** Why the person is asked for the password, where they may not expect it. */
  reason?: string
  onRecover: () => void
  onCreate?: () => void
  /** Given only inside the desktop window, where the person may have chosen the wrong server. */
  onChooseServer?: () => void
  /**
   * Missing or empty, it gives way to the general name in `DEVICE_VAULT`.
   */
  accountLabel?: string
  /** Shown when the person asks for a passkey and the vault has none. */
  passkeyHelp?: string
}

export function UnlockScreen(props: UnlockScreenProps) {
  // Whatever isn't named here goes on to `useUnlock`, so a new prop that is only for display
  // should be taken out here as well. `onPasskey` stays among the actions, and the screen reads it
  // there: where it is given, the password doesn't take the focus on arrival.
  const { reason, onRecover, onCreate, onChooseServer, accountLabel, passkeyHelp, ...actions } = props
  // `wait` counts seconds and is above zero only while the form is closed. The unseen status
  // rounds it up to tens, so 23 becomes 30 and 20 stays 20, and screen readers hear a new text
  // only every ten seconds.
  const { password, type, unlocking, passkey, wait, message } = useUnlock(actions)
  // Ties the password field to its message. The box with this id stays on the page even when it is
  // empty, so the field's description always points to something that exists.
  const messageId = useId()

  return (
    <AuthCard narrow>
      <BrandLockup />
      <header className="centred">
        <h1>Welcome back</h1>
        {reason && <p>{reason}</p>}
        <p className="quiet">{accountLabel || DEVICE_VAULT}</p>
      </header>
      <form className="form" onSubmit={unlocking.run}>
        <AccountName email={accountLabel} />
        <Field
          label="Password"
          aria-label="Vault password"
          type="password"
          name="password"
          autoComplete="current-password"
          placeholder="Vault password"
          aria-invalid={Boolean(message)}
          aria-describedby={messageId}
          ref={actions.onPasskey ? undefined : focusOnArrival}
          value={password}
          onType={type}
        />
        <div className="form-messages" id={messageId}>
          {message && (
            // Screen readers say this label once, not the seconds that count down.
            <p className="error" role="alert" aria-label={wait > 0 ? UNLOCK_ERRORS.lockedOut : undefined}>
              <span aria-hidden={wait > 0}>{message}</span>
            </p>
          )}
        </div>
        <p className="unseen" role="status">
          {wait > 0 && lockedOutWait(Math.ceil(wait / 10) * 10)}
        </p>
        <button
          type="submit"
          className="button button-main"
          aria-label="Unlock vault"
          aria-busy={unlocking.busy}
          disabled={wait > 0}
        >
          {unlocking.busy && <i className="spinner" />}
          {unlocking.busy ? 'Opening encrypted vault…' : 'Unlock'}
        </button>
      </form>
      <PasskeyButton
        hasPasskey={Boolean(actions.onPasskey)}
        busy={passkey.busy}
        onPress={passkey.run}
        help={passkeyHelp}
      />
      <footer className="centred">
        <ScreenLink onOpen={onRecover}>Forgot your password? Use your recovery key</ScreenLink>
        {onCreate && (
          <button type="button" className="button button-quiet" onClick={onCreate}>
            Create a new vault instead
          </button>
        )}
        {onChooseServer && <ScreenLink onOpen={onChooseServer}>Choose another server</ScreenLink>}
      </footer>
    </AuthCard>
  )
}

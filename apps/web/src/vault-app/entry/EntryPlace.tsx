/** The views before the open vault, each with its data and the flows behind its buttons. */
import { passkeysSupported } from '@orvane-tavra/web-core'
import type { ItemRecord } from '@orvane-tavra/web-core/records'
import { CONSENT_PATH, readPendingConsent } from '../../lib/pending-consent.ts'
import {
  CreateVaultScreen,
  isMissingServer,
  RecoverScreen,
  RecoveryKitScreen,
  ServerChoiceScreen,
  SignInScreen,
  SignUpScreen,
  StatusScreen,
  TwoStepSignInScreen,
  UnlockScreen,
} from '../../screens/entry/index.ts'
import { rememberConfirmed } from '../account/unconfirmed-recovery-key.ts'
import { type App, update } from '../app.ts'
import { closeVault } from '../lock-vault.ts'
import { changeServer } from '../settings/desktop-settings.ts'
import { type AppState, isLocalVault, type Place } from '../state.ts'
import { runFlow } from '../steps.ts'
import { bootVaultApp } from './boot-vault-app.ts'
import { type EntryFlows, loadEntryFlows } from './load-entry-flows.ts'

const PASSKEY_HELP =
  'No passkey on this vault yet. Unlock with your password, then add one from Security in the profile menu.'

/** Otherwise somebody who was sent here by an AI app wonders why the vault wants a password. */
const CONNECTING = 'An AI app wants to connect to your vault. You decide on the next page.'

/**
 * Draws the one screen that `state.place` names. Buttons either set another place or run a flow
 * that changes the app's state, and the next state decides what is drawn. Failures come back as
 * `error`, which the screens get as a prop.
 */
export function EntryPlace({ app, state }: { app: App; state: AppState }) {
  const { place, error, mode, serverChoice } = state
  // Returns a handler and touches nothing but the place and the error, so work in progress and an
  // open session stay as they are. The error is cleared because it belongs to the screen that the
  // person leaves.
  const goTo = (next: Place) => () => update(app, { place: next, error: '' })
  /** Also cancels what the screen has started, such as a sign-in, unless the person must still see new secrets. */
  const leaveFor = (next: Place) => () => {
    if (!state.newSecrets) closeVault(app)
    update(app, { place: next, error: '' })
  }
  /** Runs a flow, most often with code that has arrived while the person typed. */
  const run = <T,>(flow: (flows: EntryFlows) => Promise<T>) =>
    runFlow(app, async (step) => flow(await step(loadEntryFlows())))
  // A browser page has no other server to choose, so the screens get no handler there. In the
  // desktop window the handler also cancels a sign-in that has begun.
  const chooseServer = app.desktop ? leaveFor({ view: 'server-choice' }) : undefined
  const clearError = () => update(app, { error: '' })
  // Either sign is enough: the address is the consent page now, or a consent request was put aside
  // earlier and still waits.
  const isConnecting = location.pathname === CONSENT_PATH || readPendingConsent() !== null
  const reason = isConnecting ? CONNECTING : undefined

  switch (place.view) {
    case 'loading':
      return <StatusScreen title="Orvane Tavra" subtitle="Opening encrypted vault state…" />

    case 'error': {
      // Needs no handling of a rejection here: `bootVaultApp` catches its failures and turns them
      // into this same view with a new error.
      const actions: { label: string; run: () => void }[] = [{ label: 'Try again', run: () => void bootVaultApp(app) }]
      // A dead or mistyped address must not lock anybody out.
      if (app.desktop) actions.push({ label: 'Choose another server', run: goTo({ view: 'server-choice' }) })
      // `||` rather than `??`, because the error can be an empty string: `whyRefused` falls back
      // to one when a failure has no words of its own.
      const subtitle = error || 'Unable to reach the local sync service.'
      return <StatusScreen title="Orvane Tavra" subtitle={subtitle} actions={actions} />
    }

    case 'server-choice':
      return (
        <ServerChoiceScreen
          initialChoice={isMissingServer(serverChoice?.url ?? '') ? null : serverChoice}
          onSubmit={(choice) => changeServer(app, choice)}
          error={error}
        />
      )

    case 'signin':
      return (
        <SignInScreen
          reason={reason}
          onSubmit={(credentials) => run((flows) => flows.submitSignIn(app, credentials))}
          onCreate={leaveFor({ view: 'signup' })}
          onRecover={leaveFor({ view: 'recover' })}
          onChooseServer={chooseServer}
          error={error}
        />
      )

    // Cancelling goes through `leaveFor` and not `goTo`, since the password step has already
    // started a sign-in that must not go on behind the next screen.
    case 'two-step-signin':
      return (
        <TwoStepSignInScreen
          onSubmit={(code) => run((flows) => flows.submitTwoStepCode(app, code))}
          onCancel={leaveFor({ view: 'signin' })}
          error={error}
        />
      )

    case 'signup':
      return (
        <SignUpScreen
          onSendCode={async (email) => (await run((flows) => flows.sendSignupCode(app, email))) ?? false}
          onSubmit={(account) => run((flows) => flows.completeSignup(app, account))}
          onCancel={leaveFor({ view: 'signin' })}
          onShowDevCode={
            isLocalVault(state) ? async (email) => (await loadEntryFlows()).readDevCode(app, email) : undefined
          }
          isOwnMachine={URL.parse(serverChoice?.url ?? location.href)?.hostname === 'localhost'}
          onEdit={clearError}
          error={error}
        />
      )

    // `kit` tells two cases apart. Without it there is no vault yet, and the password makes one.
    // With it the person came back from the Recovery Key, so the vault exists and only its
    // password changes; `createNewVault` would throw because a key bundle is there. The `key`
    // makes React build the screen anew when the step changes, so that `initialStep` takes effect
    // again.
    case 'setup': {
      const { step, kit } = place
      return (
        <CreateVaultScreen
          key={step}
          initialStep={step}
          onSubmit={(password) =>
            run((flows) => (kit ? flows.editOnboardingPassword : flows.createNewVault)(app, password))
          }
          // A vault that was just made has a Recovery Key that the person must save first.
          onExisting={kit ? undefined : leaveFor({ view: 'locked' })}
          onReturn={kit && goTo({ view: 'recovery-kit', kit })}
          onEdit={clearError}
          error={error}
        />
      )
    }

    case 'locked': {
      // Needs both a passkey in the key bundle and a browser that supports them. A missing bundle
      // or an empty list gives false, and the screen then gets no passkey handler.
      const hasPasskey = Boolean(state.remote.keyBundle?.passkeys?.length) && passkeysSupported()
      return (
        <UnlockScreen
          reason={reason}
          accountLabel={state.account?.email}
          onSubmit={async (password) => (await run((flows) => flows.unlockWithPassword(app, password))) ?? 'not-tried'}
          onPasskey={hasPasskey ? () => run((flows) => flows.unlockWithPasskey(app)) : undefined}
          passkeyHelp={PASSKEY_HELP}
          onRecover={leaveFor({ view: 'recover' })}
          onCreate={leaveFor({ view: 'setup', step: 'welcome' })}
          onChooseServer={chooseServer}
          onEdit={clearError}
          error={error}
        />
      )
    }

    // With accounts, nobody is signed in yet, so the email has to say whose vault it is, and
    // cancelling leads to the sign-in. Without accounts, the vault is the one behind the unlock
    // screen, and cancelling leads back there.
    case 'recover':
      return mode === 'accounts' ? (
        <RecoverScreen
          withEmail
          onSubmit={(recoveryKey, newPassword, email) =>
            run((flows) => flows.signInWithRecoveryKey(app, email, recoveryKey, newPassword))
          }
          onCancel={leaveFor({ view: 'signin' })}
          onEdit={clearError}
          error={error}
        />
      ) : (
        <RecoverScreen
          onSubmit={(recoveryKey, newPassword) =>
            run((flows) => flows.resetLocalVaultWithRecoveryKey(app, recoveryKey, newPassword))
          }
          onCancel={leaveFor({ view: 'locked' })}
          onEdit={clearError}
          error={error}
        />
      )

    // The vault already exists on the server at this point. Leaving and finishing run the same
    // flow, which loads the vault once more before it shows it. Going back to the password is
    // offered only while the kit still holds the new vault's password, which
    // `editOnboardingPassword` needs as the old one.
    case 'recovery-kit': {
      const { kit } = place
      // The items may not be opened yet. What the app keeps for itself doesn't count.
      const isItem = ({ deleted, vaultId }: ItemRecord) => !deleted && !vaultId.startsWith('__')
      return (
        <RecoveryKitScreen
          code={kit.recoveryKey}
          firstRun={kit.newVaultPassword !== undefined}
          isLocal={isLocalVault(state)}
          hasItems={[...state.remote.items.values()].some(isItem)}
          skipReady={isConnecting}
          onBack={kit.newVaultPassword ? goTo({ view: 'setup', step: 'create', kit }) : undefined}
          onLeave={() => run((flows) => flows.finishRecoveryKit(app))}
          onConfirmed={() => {
            // Remembered before the note is written, so that the confirmation doesn't depend on
            // that flow's success.
            rememberConfirmed(kit.keyBundle)
            void run((flows) => flows.writeRecoveryKeyNote(app))
          }}
          onDone={() => run((flows) => flows.finishRecoveryKit(app))}
          error={error}
        />
      )
    }

    // Other views, such as `unlocked`, aren't drawn here.
    default:
      return null
  }
}

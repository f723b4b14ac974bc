/*
 * Shows the consent page as one card per stage and leaves reading, deciding and sending to
 * `useConsent`. The outer component first settles whether the page is framed; only outside a frame
 * does it mount the inner one, whose hook starts the calls. The stage then picks the card: loading
 * leads to the question or to an unknown client, and an answer leads to the finished card. A final
 * refusal ends in the invalid card from either of them.
 */
import '../../questions.css'
import type { ReactNode } from 'react'
import { goToPath } from '../../lib/path.ts'
import { AuthCard } from '../entry/pieces/AuthCard.tsx'
import { BrandLockup } from '../entry/pieces/BrandLockup.tsx'
import { StepTitle } from '../entry/pieces/StepTitle.tsx'
import { ConnectQuestion } from './ConnectQuestion.tsx'
import { shortClientName, shownClientName } from './client-name.ts'
import type { ConsentCalls } from './consent-calls.ts'
import { type ConsentOptions, useConsent } from './use-consent.ts'

interface ConsentPageProps extends ConsentOptions {
  calls: ConsentCalls
  /** Another site shows this page inside its own, and could lay anything over the buttons. */
  isFramed?: boolean
}

/** Asks the owner whether an AI client may connect to their vault. */
export function ConsentPage({ isFramed = window !== window.top, ...props }: ConsentPageProps) {
  // The hook lives in `Consent`, not here, so inside a frame no call is made and there is no
  // button to press.
  if (!isFramed) return <Consent {...props} />
  return (
    <ConsentCard title="Connection blocked">
      <p>Orvane Tavra cannot approve connections inside another page.</p>
    </ConsentCard>
  )
}

/** Each view is a card of its own, so that its heading takes the focus from the button that led there. */
function Consent({ calls, ...options }: Omit<ConsentPageProps, 'isFramed'>) {
  const consent = useConsent(calls, options)
  const { stage, busy, error, cancel } = consent

  switch (stage.view) {
    case 'loading':
      return (
        <ConsentCard key="loading" name={QUESTION} title="Connect MCP client">
          <p role="status">Checking…</p>
        </ConsentCard>
      )

    // Refusing works without knowing the client, since it sends only the request. Trying again
    // goes back to the loading stage.
    case 'unknown-client':
      return (
        <ConsentCard key="unknown-client" name={QUESTION} title="Connect MCP client">
          <p className="error" role="alert">
            {error}
          </p>
          <div className="answers">
            <button
              type="button"
              className="button"
              disabled={busy !== null}
              aria-busy={busy !== null}
              onClick={cancel}
            >
              Cancel
            </button>
            <button type="button" className="button" disabled={busy !== null} onClick={consent.tryAgain}>
              Try again
            </button>
          </div>
        </ConsentCard>
      )

    case 'question': {
      const { client } = stage.question
      // Cleaned before it is shortened, so that the limit counts only characters that are shown.
      const name = shownClientName(client.clientName)
      // With `dir="auto"` the name gets its own text direction and can't reorder the words around
      // it.
      const shortName = <q dir="auto">{shortClientName(name)}</q>
      return (
        <ConsentCard key="question" name={QUESTION} title={<>Connect {shortName}</>}>
          <ConnectQuestion {...consent} question={stage.question} name={name} shortName={shortName} />
        </ConsentCard>
      )
    }

    case 'finished': {
      // Anything but an approval is a refusal here, since a decision has just these two values.
      const isConnected = stage.decision === 'approve'
      return (
        <ConsentCard
          key="finished"
          name="Connection finished"
          title={isConnected ? 'Connected' : 'Connection cancelled'}
        >
          <p role="status">{isConnected ? 'Connected' : 'Cancelled'}. You can close this tab.</p>
        </ConsentCard>
      )
    }

    case 'invalid':
      return (
        <ConsentCard key="invalid" name="Connection request invalid" title="Can't connect">
          {error && (
            <p className="error" role="alert">
              {error}
            </p>
          )}
          <button type="button" className="button button-main" onClick={() => goToPath('/')}>
            Back to vault
          </button>
        </ConsentCard>
      )
  }
}

/**
 * Stands below its users, which is fine because they read it while rendering, after the module has
 * run.
 */
const QUESTION = 'Allow this connection?'

interface ConsentCardProps {
  title: ReactNode
  /** The card's accessible name, where the title isn't that. */
  name?: string
  children: ReactNode
}

/**
 * The default name suits only titles that are plain text. An element as title would become
 * "[object Object]", so the question card has to pass a name.
 */
function ConsentCard({ title, name = String(title), children }: ConsentCardProps) {
  return (
    <AuthCard aria-label={name}>
      <div className="stack consent">
        <BrandLockup />
        <StepTitle>{title}</StepTitle>
        {children}
      </div>
    </AuthCard>
  )
}

import { textOf } from '@orvane-tavra/web-core'
import { useId } from 'react'
import { flushSync } from 'react-dom'
import { Labelled } from '../../../ui/Labelled.tsx'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { changeSetup, type EditorState, setSecretKey } from '../editor-state.ts'
import { SecretInput } from '../fields/SecretInput.tsx'
import type { Change } from '../use-item-editor.ts'
import { LiveTotpCode } from './LiveTotpCode.tsx'
import { enterSetup, OneTimeCodeSetup } from './OneTimeCodeSetup.tsx'

const SECRET_KEY = { key: 'totpSecret', label: 'Secret key', mono: true } as const

interface OneTimeCodeSectionProps {
  state: EditorState
  /** The editor was opened to set up the one-time code, so the person starts here. */
  isStart?: boolean
  change: Change
}

/** A login's one-time code: its secret, the code that it makes now, and how to bring in another one. */
export function OneTimeCodeSection({ state, isStart, change }: OneTimeCodeSectionProps) {
  const { payload, codeFirst, setup, hasSecretKey } = state
  const id = useId()
  const secret = textOf(payload.totpSecret)
  const keptFocus = useKeptFocus<HTMLElement>()

  /** Opens the setup and scrolls to it. It may already be open below what is on screen. */
  function openSetup() {
    flushSync(() => change(changeSetup, secret ? { open: true } : { open: true, method: 'paste' }))
    const panel = keptFocus.ref.current?.querySelector('.editor-setup')
    // During a save the setup stays closed.
    if (panel) enterSetup(panel)
  }

  const setupButton = (
    <button type="button" className="button" onClick={openSetup}>
      {secret ? 'Edit one-time code' : 'Add one-time code'}
    </button>
  )

  return (
    <section className="form" aria-label="One-time code (2FA)" {...keptFocus}>
      {codeFirst ? (
        <h2 className="eyebrow">ONE-TIME CODE</h2>
      ) : (
        <div className="line editor-code-head">
          <div>
            <h2>One-time code (2FA)</h2>
            <p className="note">Add the 6-digit code a site asks for after your password.</p>
          </div>
          {setupButton}
        </div>
      )}
      {hasSecretKey && (
        <Labelled id={id} label="Secret key">
          <SecretInput id={id} field={SECRET_KEY} value={secret} onChange={(key) => change(setSecretKey, key)} />
        </Labelled>
      )}
      <LiveTotpCode secret={secret} title={textOf(payload.title)} />
      {codeFirst && (hasSecretKey || !setup.open) && <div className="actions">{setupButton}</div>}
      {setup.open && <OneTimeCodeSetup setup={setup} isStart={isStart} codeFirst={codeFirst} change={change} />}
    </section>
  )
}

/*
 * Shows the panel that takes a one-time code's secret from a picture, a link or a typed key. The
 * method, text and error live in the editor's state: they come in as `setup`, and every action
 * goes back through `change` with a move from `editor-state.ts`. A scan reports its result as soon
 * as it ends, whereas typed text waits for the button that applies it. Picking a method empties
 * the text and the error; typing clears the error alone.
 */
import { useEffect, useId, useRef } from 'react'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import { Labelled } from '../../../ui/Labelled.tsx'
import { TextBox } from '../../../ui/TextInput.tsx'
import {
  applyTotpInput,
  changeSetup,
  closeSetup,
  type EditorState,
  endScan,
  type SetupMethod,
} from '../editor-state.ts'
import { Problem } from '../fields/Problem.tsx'
import type { Change } from '../use-item-editor.ts'
import { ScanQrImage } from './ScanQrImage.tsx'

const METHODS: readonly { value: SetupMethod; label: string }[] = [
  { value: 'scan', label: 'Scan QR image' },
  { value: 'paste', label: 'Paste otpauth link' },
  { value: 'type', label: 'Type secret key' },
]

interface OneTimeCodeSetupProps {
  setup: EditorState['setup']
  isStart?: boolean
  codeFirst: boolean
  change: Change
}

/** Scrolls the whole setup into view and gives its field the focus. */
export function enterSetup(panel: Element) {
  panel.scrollIntoView({ block: 'nearest' })
  // Pasting and typing have a textarea; scanning has a fieldset that can take the focus because of
  // its `tabIndex`.
  panel.querySelector<HTMLElement>('textarea, fieldset')?.focus()
}

/** Three ways to bring in the secret of a login's one-time codes. */
export function OneTimeCodeSetup({ setup, isStart, codeFirst, change }: OneTimeCodeSetupProps) {
  const id = useId()
  const panel = useRef<HTMLDivElement>(null)
  const { method, text } = setup
  // A failed scan keeps its own sentence, since advice about Base32 characters would not help with
  // a picture.
  const isKeyWrong = setup.error && method !== 'scan'
  const error =
    isKeyWrong && codeFirst ? 'That secret key is invalid. Check the Base32 characters and try again.' : setup.error

  useEffect(() => {
    // The panel is rendered unconditionally, so its ref is set by the time an effect runs.
    if (isStart) enterSetup(panel.current!)
  }, [isStart])

  // The person may have pressed Save at the end of the form, where the error message is out of sight.
  useEffect(() => {
    // Depends on the whole `setup` and not on the sentence alone: a second failure with the same
    // words still scrolls, as long as it brings a new `setup` object.
    if (setup.error) panel.current?.scrollIntoView({ block: 'nearest' })
  }, [setup])

  return (
    <div ref={panel} className="card editor-setup">
      <p className="note">
        When you turn on two-step sign-in at the site, it shows a QR code and a key. Bring in either.
      </p>
      <div>
        <ChoiceGroup
          label="Add one-time code by"
          options={METHODS}
          value={method}
          onPick={(next) => change(changeSetup, { method: next, text: '', error: '' })}
        />
      </div>
      {method === 'scan' ? (
        <ScanQrImage onEnd={(result) => change(endScan, result)} />
      ) : (
        <Labelled id={id} label={method === 'paste' ? 'otpauth:// link' : 'Secret key'}>
          <TextBox id={id} rows={3} value={text} onType={(next) => change(changeSetup, { text: next, error: '' })} />
        </Labelled>
      )}
      <Problem role="alert">{error}</Problem>
      <div className="actions">
        {method !== 'scan' && (
          <button type="button" className="button" onClick={() => change(applyTotpInput, text)}>
            Validate and show code
          </button>
        )}
        <button type="button" className="button button-quiet" onClick={() => change(closeSetup)}>
          Done
        </button>
      </div>
    </div>
  )
}

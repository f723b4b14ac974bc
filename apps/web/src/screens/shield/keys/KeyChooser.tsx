/*
 * Wraps the key picker in a form that saves the choice for one provider. The picker's state lives
 * here, so it is gone when the form closes, and a new form starts from the defaults. Saving goes
 * through run, and the form closes from inside it after the save has succeeded.
 */
import { useState } from 'react'
import { focusOnArrival } from '../../../lib/focus-on-arrival.ts'
import { SHIELD_PROVIDERS } from '../pieces/apps-and-providers.ts'
import type { ViewProps } from '../shell/view-props.ts'
import { KeyPicker } from './KeyPicker.tsx'
import { useKeyPicker } from './use-key-picker.ts'

interface KeyChooserProps extends Pick<ViewProps, 'data' | 'items' | 'run' | 'keyFlows'> {
  /** The id of the provider to begin with. */
  opensOn: string
  onClose: () => void
}

/** Chooses the key that Shield uses for a provider. What was chosen or pasted goes with it. */
export function KeyChooser({ opensOn, data, items, run, keyFlows, onClose }: KeyChooserProps) {
  const { available, providerKeys } = data
  // Without key flows nothing can be pasted, and the save button stays disabled as well.
  const canPaste = keyFlows !== undefined
  const picker = useKeyPicker({ offered: SHIELD_PROVIDERS, opensOn, items, providerKeys, canPaste })
  const [isSaving, setSaving] = useState(false)
  const { provider, choice } = picker
  const label = choice.source === 'paste' ? 'Save and use this key' : 'Use this key'

  async function save() {
    // The button stays enabled while saving, so this is what keeps a second press from saving
    // twice.
    if (!keyFlows || isSaving) return
    setSaving(true)
    await run(async () => {
      await keyFlows.applyKeyChoice(provider, choice)
      // A rejected save never gets here, so the form stays open with the pasted key still in it.
      onClose()
    })
    setSaving(false)
  }

  return (
    <section className="card card-focused form">
      <h3 tabIndex={-1} ref={focusOnArrival}>
        Choose the key Shield uses for {provider.name}
      </h3>
      <KeyPicker picker={picker} isDisabled={isSaving} />
      <div className="actions">
        <button
          type="button"
          className="button button-main"
          disabled={!keyFlows || !available || !picker.isReady}
          aria-busy={isSaving}
          onClick={() => void save()}
        >
          {isSaving ? 'Saving…' : label}
        </button>
        <button type="button" className="button" onClick={onClose}>
          Cancel
        </button>
      </div>
    </section>
  )
}

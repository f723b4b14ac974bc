/*
 * Renders the controls for choosing a key, shared by the form of the keys view and the step that
 * connects an app. It holds no choice itself: the picker object brings the current provider and
 * choice, and each control sends a changed copy back through it. The source of the choice decides
 * which half is shown, a field for a pasted key or a list of the vault's keys.
 */
import { useId } from 'react'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import { Field } from '../../../ui/Field.tsx'
import type { ShieldVaultKey } from '../pieces/vault-keys.ts'
import type { KeyPicker as Picker } from './use-key-picker.ts'

/**
 * The values are those of choice.source, so picking one can be written into the choice as it is.
 */
const SOURCES = [
  { value: 'vault', label: 'Pick from your vault' },
  { value: 'paste', label: 'Paste a new key' },
] as const

interface KeyPickerProps {
  picker: Picker
  /** While the choice is carried out, another one would be lost. */
  isDisabled: boolean
}

/** Chooses the key for a provider, and the provider where there are several. */
export function KeyPicker({ picker, isDisabled }: KeyPickerProps) {
  // With one provider on offer, or with no way to paste, the matching group is left out, since it
  // would hold a single real option.
  const { offered, provider, choice, canPaste } = picker
  // A disabled fieldset disables the form controls inside it, those of the child components
  // included, so none of them needs the flag. Switching the source copies the rest of the choice,
  // so a typed key and a picked one are both passed along.
  return (
    <fieldset className="form" disabled={isDisabled} aria-label="Key">
      <div className="actions">
        {offered.length > 1 && (
          <ChoiceGroup
            label="Provider"
            options={offered.map(({ id, name }) => ({ value: id, label: name }))}
            value={provider.id}
            onPick={picker.setProvider}
          />
        )}
        {canPaste && (
          <ChoiceGroup
            label="Where the key comes from"
            options={SOURCES}
            value={choice.source}
            onPick={(source) => picker.setChoice({ ...choice, source })}
          />
        )}
      </div>
      {choice.source === 'paste' ? <PastedKey picker={picker} /> : <VaultKeys picker={picker} />}
    </fieldset>
  )
}

/**
 * The secret goes into the choice just as it was typed. Blanks around it are removed later, when a
 * vault item is made of it.
 */
function PastedKey({ picker: { provider, choice, setChoice } }: { picker: Picker }) {
  const hintId = useId()
  return (
    <Field
      label={`${provider.name} API key`}
      type="password"
      value={choice.secret}
      onType={(secret) => setChoice({ ...choice, secret })}
      aria-describedby={hintId}
    >
      <p className="note" id={hintId}>
        tavra saves it to your vault, encrypted on this device, and Shield uses it from there.
      </p>
    </Field>
  )
}

function VaultKeys({ picker: { provider, candidates, choice, setChoice, canPaste } }: { picker: Picker }) {
  // Radios with the same name exclude each other, so the name has to be unique to this list.
  const group = useId()
  // A key is offered by its endpoint, so one saved without the right endpoint doesn't show up
  // here. The hint therefore names the origin of the provider's address, without its path.
  if (candidates.length === 0) {
    return (
      <>
        <p className="quiet">
          No {provider.name} key in your vault yet.{canPaste && ' Paste a new key to add one.'}
        </p>
        <p className="note">If you saved one there, set its endpoint to {new URL(provider.address).origin}.</p>
      </>
    )
  }
  return (
    <div className="vault-keys" role="radiogroup" aria-label={`${provider.name} keys in your vault`}>
      {candidates.map((key) => (
        <label key={key.id} className="option">
          <input
            type="radio"
            name={group}
            checked={key.id === choice.pick}
            onChange={() => setChoice({ ...choice, pick: key.id })}
          />
          <span className="row-text">
            <b>{key.title}</b>
            <small>{savedText(key)}</small>
          </span>
          {key.tail && <code>{key.tail}</code>}
        </label>
      ))}
    </div>
  )
}

/**
 * Gives the day before the month and no year, such as 5 March, in the time zone of the browser.
 */
const DAY_AND_MONTH = new Intl.DateTimeFormat('en-AU', { day: 'numeric', month: 'long' })

/**
 * An item without a saved date gets the shorter text instead of an invalid date.
 */
const savedText = ({ savedAt }: ShieldVaultKey) =>
  savedAt ? `API key in your vault · saved ${DAY_AND_MONTH.format(new Date(savedAt))}` : 'API key in your vault'

/*
 * Renders the panel that asks for a confirmation before sharing deletes previous secrets. The
 * wording comes from aboutVault or aboutItem, depending on what is shared, and only a vault gets
 * the list of its items. The tick is kept by the caller, which passes it in as isConfirmed and
 * hears of changes through onConfirm.
 */
import { type DecryptedItem, previousSecrets, titleOf } from '@orvane-tavra/web-core'
import { itemSubtitle } from '../../../lib/item-texts.ts'

interface PreviousSecretsProps {
  /** The whole vault is shared, so the person has to see which items are meant. */
  isVault: boolean
  /**
   * Must hold at least one item when isVault is false, since the first one is then used without a
   * check.
   */
  items: readonly DecryptedItem[]
  isConfirmed: boolean
  /** How far the deletion has come. */
  progress: string
  onConfirm: (isConfirmed: boolean) => void
}

/** Asks whether the new passwords work. The previous ones are never shared, and go with the share. */
export function PreviousSecrets({ isVault, items, isConfirmed, progress, onConfirm }: PreviousSecretsProps) {
  const { title, explanation, confirmation } = isVault ? aboutVault(items) : aboutItem(items[0]!)
  return (
    <section className="well" aria-label="Previous values">
      <b>{title}</b>
      <p className="note">{explanation}</p>
      {isVault && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a long list is scrolled by keyboard too
        <ul className="kept-items" aria-label="Items with previous values" tabIndex={0}>
          {items.map(({ record, payload }) => (
            <li key={record.id}>
              {titleOf(payload)} <span className="note">{itemSubtitle(payload)}</span>
            </li>
          ))}
        </ul>
      )}
      <label className="option">
        <input type="checkbox" checked={isConfirmed} onChange={(event) => onConfirm(event.target.checked)} />
        {confirmation}
      </label>
      {progress && <p className="note">{progress}</p>}
    </section>
  )
}

/**
 * Words the question for a single item from its type and its number of previous secrets. A login
 * with 1 gives "its previous password", an API secret with 3 gives "3 previous secrets". Types
 * other than login share the wording for secrets.
 */
function aboutItem({ payload }: DecryptedItem) {
  const [what, use] = payload.type === 'login' ? ['password', 'sign in with it'] : ['secret', 'use it']
  const { length } = previousSecrets(payload)
  const isOne = length === 1
  return {
    title: `This item still keeps ${isOne ? `its previous ${what}` : `${length} previous ${what}s`}`,
    explanation: `${isOne ? 'It is never shared: sharing deletes it' : 'They are never shared: sharing deletes them'} for good. If you aren't sure that the new one works, ${use} first.`,
    confirmation: `I've used the new ${what} and it works`,
  }
}

/**
 * Counts the items and not their previous values: two logins that keep 1 and 2 old passwords are
 * announced as "2 items".
 */
function aboutVault(items: readonly DecryptedItem[]) {
  const isOne = items.length === 1
  return {
    title: isOne
      ? '1 item still keeps a previous password or secret'
      : `${items.length} items still keep previous passwords or secrets`,
    explanation:
      "They are never shared: sharing deletes them for good. If you aren't sure that a new one works, use it first. To settle a single item, open it and press “Confirm it works”.",
    confirmation: isOne ? "I've used the new one and it works" : "I've used the new ones and they all work",
  }
}

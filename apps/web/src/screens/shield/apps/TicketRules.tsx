/*
 * Shows a ticket draft as three cards: a rule button for each provider, the daily cap, and when
 * access ends. Nothing is stored here: what is shown comes from the draft, and a click goes out
 * through onChange as a partial change that holds only the field that was touched. The parent has
 * to merge that change and pass a new draft down before the cards show it.
 */
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import { capText } from '../pieces/amounts.ts'
import { ShieldTile } from '../pieces/ShieldTile.tsx'
import type { VaultKeys } from '../pieces/vault-keys.ts'
import { capPresets, END_CHOICES, nextRule, type TicketChanges, type TicketDraft } from './ticket-changes.ts'
import { providerLines } from './ticket-summary.ts'

interface TicketRulesProps {
  /** The app's name. */
  name: string
  /**
   * The ticket with the unsaved changes already laid over it, so the cards show pending choices
   * rather than stored ones.
   */
  draft: TicketDraft
  /**
   * Used only for the small line under a provider's name, which tells the key that its calls would
   * use or that there is none.
   */
  vaultKeys: VaultKeys
  isDisabled: boolean
  /**
   * A rule change carries one provider's entry, so it has to be merged into the earlier rules, as
   * withMore does; replacing the record would lose the others. A cap change is whole and keeps its
   * kind.
   */
  onChange: (changes: TicketChanges) => void
}

/** Which providers an app may use, how much in a day, and until when. */
export function TicketRules({ name, draft, vaultKeys, isDisabled, onChange }: TicketRulesProps) {
  // `end` may be 'never', which END_CHOICES has no entry for, so the last card passes null
  // instead.
  const { dailyCap, end } = draft
  // Within the provider list `name` is the provider's and hides the app's, which the notes of the
  // two later cards use.
  return (
    <>
      <section className="card">
        <header>
          <h3>Providers</h3>
          <p className="note">Allowed goes straight through. Never blocks it. Click a rule to change it.</p>
        </header>
        <div className="card-lines">
          {providerLines(draft, vaultKeys).map(({ id, name, rule, key, fails }) => (
            <div key={id} className="line ticket-rule">
              <ShieldTile name={name} size="small" />
              <span className="row-text">
                <b>{name}</b>
                <small className={fails ? 'fails' : undefined}>{key}</small>
              </span>
              <button
                type="button"
                className="button rule-button"
                aria-label={`${name} rule: ${rule}. Click to change`}
                disabled={isDisabled}
                onClick={() => onChange({ rules: { [id]: nextRule(rule) } })}
              >
                <i className={rule === 'allowed' ? 'pixel pixel-lit' : 'pixel'} />
                {rule.toUpperCase()}
              </button>
            </div>
          ))}
        </div>
      </section>
      <section className="card">
        <header>
          <h3>Daily spending cap</h3>
          <p className="note">Calls stop when {name} reaches this. It resets at midnight UTC.</p>
        </header>
        <ChoiceGroup
          label="Daily spending cap"
          options={capPresets(dailyCap).map((amount) => ({ value: amount, label: capText({ ...dailyCap, amount }) }))}
          value={dailyCap.amount}
          isDisabled={isDisabled}
          onPick={(amount) => onChange({ dailyCap: { ...dailyCap, amount } })}
        />
      </section>
      <section className="card">
        <header>
          <h3>Access ends</h3>
          <p className="note">
            After this, {name}'s calls are refused until you renew. Locking tavra ends its access too.
          </p>
        </header>
        <ChoiceGroup
          label="Access ends"
          options={END_CHOICES}
          value={end === 'never' ? null : end}
          isDisabled={isDisabled}
          canPickAgain
          onPick={(expiresIn) => onChange({ expiresIn })}
        />
      </section>
    </>
  )
}

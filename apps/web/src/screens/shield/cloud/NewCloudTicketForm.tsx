/*
 * Draws the form for a new cloud ticket and the notice that follows once the ticket is copied. All
 * state lives in the ticket object of useNewCloudTicket: each field shows a value of the draft and
 * reports a change to it, and the hook answers with the new draft and its first problem.
 * Submitting calls make, after which the form empties and can fold, and the notice is scrolled
 * into view.
 */
import { useId, useLayoutEffect, useRef } from 'react'
import { Field } from '../../../ui/Field.tsx'
import { Labelled } from '../../../ui/Labelled.tsx'
import { SHIELD_PROVIDERS, type ShieldProvider } from '../pieces/apps-and-providers.ts'
import { CopiedTicket } from '../pieces/CopiedTicket.tsx'
import { LinesField } from '../pieces/LinesField.tsx'
import { CloudLimits } from './CloudLimits.tsx'
import { LENGTHS, MODEL_EXAMPLES } from './cloud-draft.ts'
import type { NewCloudTicket } from './use-new-cloud-ticket.ts'

/** Lets the owner make a ticket for an agent elsewhere. */
export function NewCloudTicketForm({ ticket }: { ticket: NewCloudTicket }) {
  // While no ticket is live, canFold is false and isOpen is true, so the heading is plain text
  // instead of a button that could do nothing.
  const { isOpen, canFold, isCopied, toggle } = ticket
  const copied = useRef<HTMLParagraphElement>(null)

  // The form is long, and folds away once the ticket is live.
  // biome-ignore lint/correctness/useExhaustiveDependencies: its height decides where this stands
  useLayoutEffect(() => {
    // Runs before the browser paints, so the owner doesn't see the notice in its old place first.
    // It has to run again when isOpen changes: the notice may appear while the form is still open,
    // and moves once the new ticket shows up as live and the form folds. Without a notice the ref
    // is null and nothing scrolls.
    copied.current?.scrollIntoView({ block: 'center' })
  }, [isCopied, isOpen])

  return (
    <section className="card form">
      <h3>
        {canFold ? (
          <button type="button" className="fold" aria-expanded={isOpen} onClick={toggle}>
            New cloud ticket
          </button>
        ) : (
          'New cloud ticket'
        )}
      </h3>
      {isOpen && <TicketForm ticket={ticket} />}
      {isCopied && <CopiedTicket ref={copied} next="Paste it into your cloud agent now." />}
      {isOpen && (
        <p className="note">
          Idle lock, sleep and “Lock now” in the tray or the menu pause cloud tickets, and unlocking resumes them.
          Pressing Lock in this window, signing out, quitting or restarting tavra, switching account, Stop all agents or
          revoking ends them.
        </p>
      )}
    </section>
  )
}

/**
 * Keeps no state of its own. Folding removes it from the page, and what was typed survives because
 * the draft is held further up.
 */
function TicketForm({ ticket: { draft, problem, isMaking, change, make } }: { ticket: NewCloudTicket }) {
  // Makes the ids that tie the two labels to their selects unique on the page. Inside the list of
  // providers, id means that of the provider instead.
  const id = useId()
  // The amounts are text as typed. They are turned into numbers for the summary of limits only
  // when there is no problem, so it never has to show a half-typed amount.
  const { label, provider, models, daily, total, days, confirmed } = draft
  // Choosing a provider also clears the confirmation, so it has to be ticked anew after a switch
  // away from OpenRouter and back. The problem is shown only once a name is typed, which spares
  // the owner a complaint on an untouched form, but the button is disabled by it from the start.
  // That button is the gate: make sends the draft without checking it again, and a disabled submit
  // button stops the Enter key too.
  return (
    <form
      className="form"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault()
        void make()
      }}
    >
      <div className="field-row">
        <Field
          label="Name"
          maxLength={60}
          placeholder="Claude bench run"
          value={label}
          onType={(label) => change({ label })}
        />
        <Labelled id={`${id}provider`} label="Provider">
          <select
            id={`${id}provider`}
            className="input"
            value={provider}
            onChange={(event) => change({ provider: event.target.value as ShieldProvider['id'], confirmed: false })}
          >
            {SHIELD_PROVIDERS.map(({ id, name }) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
          </select>
        </Labelled>
      </div>
      <LinesField
        label="Models the agent may use (exact ids, one per line)"
        rows={3}
        placeholder={MODEL_EXAMPLES[provider]}
        value={models}
        onType={(models) => change({ models })}
      />
      <div className="field-row">
        <Field label="Daily limit (US$)" inputMode="decimal" value={daily} onType={(daily) => change({ daily })} />
        <Field
          label="Total limit (US$, never resets)"
          inputMode="decimal"
          value={total}
          onType={(total) => change({ total })}
        />
        <Labelled id={`${id}days`} label="Ends after">
          <select
            id={`${id}days`}
            className="input"
            value={days}
            onChange={(event) => change({ days: event.target.value })}
          >
            {Object.entries(LENGTHS).map(([days, label]) => (
              <option key={days} value={days}>
                {label}
              </option>
            ))}
          </select>
        </Labelled>
      </div>
      {!problem && (
        <p className="well">
          <CloudLimits provider={provider} daily={Number(daily)} total={Number(total)} />
        </p>
      )}
      {provider === 'openrouter' && (
        <div className="group">
          <p className="note">
            Use a dedicated OpenRouter key whose own credit limit is at or below the total limit, never resets and
            counts bring-your-own-key spend. tavra checks this before it issues the ticket and before every request.
          </p>
          <label className="option">
            <input
              type="checkbox"
              checked={confirmed}
              onChange={(event) => change({ confirmed: event.target.checked })}
            />
            <span>
              My OpenRouter account has no paid defaults (like web search) switched on.{' '}
              <small className="note">
                If your OpenRouter account has paid defaults switched on, OpenRouter can add their cost to a request
                after tavra has approved it, so one request may go over your daily limit. Your total limit still holds,
                because OpenRouter enforces it.
              </small>
            </span>
          </label>
        </div>
      )}
      <div className="line">
        <p className="note" role="status">
          {label && problem}
        </p>
        <button type="submit" className="button button-main" disabled={isMaking || problem !== ''}>
          {isMaking ? 'Making your ticket…' : 'Make ticket and copy it'}
        </button>
      </div>
    </form>
  )
}

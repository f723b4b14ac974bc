/*
 * Checks the labels, hints and disabled states that ticketButtons gives for a mode and the action
 * under way.
 */
import { expect, it } from 'vitest'
import { ticketButtons } from './ticket-buttons.ts'

it('lets a ticket that has ended be renewed, and then saved', () => {
  expect(ticketButtons('expired', null)).toMatchObject({
    save: { disabled: true, hint: 'Access has ended. Renew it first, then update the ticket.' },
    renew: { label: 'Renew for 7 days', disabled: false },
  })
  expect(ticketButtons('active', null).save).toEqual({ label: 'Update ticket', disabled: false, hint: null })
  // A revoked ticket can't be saved either, but the hint about renewing is kept for an expired
  // one.
  expect(ticketButtons('revoked', null).save).toEqual({ label: 'Update ticket', disabled: true, hint: null })
  expect(ticketButtons('active', 'save').save).toMatchObject({ label: 'Saving…', disabled: true })
  expect(ticketButtons('expired', 'renew').renew).toEqual({ label: 'Renewing…', disabled: true })
})

/*
 * Runs the cloud view of the shield screen in a real browser: making a ticket, failing to,
 * revoking, and what shows while Tavra is locked. `openCloud` puts the tickets both into the first
 * snapshot and behind the gateway's `apps`, so a test can push a ticket into its own array and
 * wait for it to appear. `fillIn` types the least that the form needs before a ticket can be made.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import type { CloudTicket, CopiedTicket } from '@orvane-tavra/desktop-bridge'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { ShieldGateway } from '../model/shield-gateway.ts'
import type { ShieldSnapshot } from '../model/shield-snapshot.ts'
import { ShieldScreen } from '../shell/ShieldScreen.tsx'
import { aCloudTicket, aGateway, aSnapshot, NOW } from '../test/shield-records.ts'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByLabelText(name)
/**
 * Built on the usual snapshot's status, so tests about a lock only have to add `locked`.
 */
const ON = { ...aSnapshot().status!, cloudTickets: true }
const COPIED: CopiedTicket = { id: 'new', copied: true, expiresAt: '2026-03-09T04:00:00.000Z' }

async function openCloud(
  tickets: CloudTicket[],
  gateway: Partial<ShieldGateway> = {},
  changes: Partial<ShieldSnapshot> = {},
) {
  const data = aSnapshot({ status: ON, apps: tickets, ...changes })
  // `apps` answers with the very array that the test holds. The test's own methods are spread
  // last, so they replace the ones given here.
  const offered = aGateway(data, { createCloudTicket: async () => COPIED, apps: async () => tickets, ...gateway })
  await render(<ShieldScreen gateway={offered} items={[]} now={NOW} initialData={data} initialView="cloud" />)
}

/**
 * Choosing OpenAI matters: the form starts with OpenRouter, which has a checkbox to confirm, and
 * these tests don't tick it.
 */
async function fillIn() {
  await field('Name').fill('Night build')
  await field('Provider').selectOptions('OpenAI')
  await page.getByLabelText(/^Models/).fill('gpt-5')
}

it('makes one ticket at a double click, says that it is copied, and then shows it with "Revoke"', async () => {
  const tickets: CloudTicket[] = []
  // Left open until the test resolves it, so that the button can be seen in its waiting state.
  const answer = Promise.withResolvers<CopiedTicket>()
  const createCloudTicket = vi.fn(() => answer.promise)
  await openCloud(tickets, { createCloudTicket })
  await expect.element(page.getByText('No cloud tickets yet')).toBeVisible()
  // Nothing is filled in yet, so there is nothing to make a ticket from.
  await expect.element(button('Make ticket and copy it')).toBeDisabled()
  await fillIn()
  // The wording for providers other than OpenRouter, with the amounts the form starts with, since
  // `fillIn` leaves those alone.
  await expect.element(page.getByText('Up to $1.00 a day, $20.00 in total.')).toBeVisible()
  await button('Make ticket and copy it').dblClick()
  await expect.element(button('Making your ticket…')).toBeDisabled()

  // Pushed before the answer is given, so that the ticket is already there when the list is read
  // after it.
  tickets.push(aCloudTicket({ id: 'new', label: 'Night build' }))
  answer.resolve(COPIED)
  await expect.element(button('Revoke Night build')).toBeInViewport()
  await expect.element(page.getByText('Copied.')).toBeInViewport()
  expect(createCloudTicket).toHaveBeenCalledOnce()
  // With a live ticket in the list, the form has folded itself away behind this button.
  await expect.element(button('New cloud ticket')).toHaveAttribute('aria-expanded', 'false')
  // The pressed button is gone with the folded form, and a browser then drops the focus to the
  // body. Keyboard users would lose their place, so the focus must have been moved elsewhere.
  expect(document.activeElement).not.toBe(document.body)

  await button('New cloud ticket').click()
  // Opened again, the form has a blank name but keeps the provider chosen last.
  await expect.element(field('Name')).toHaveValue('')
  await expect.element(field('Provider')).toHaveValue('openai')
  // Typing for the next ticket takes away the notice about the last one.
  await field('Name').fill('Another')
  await expect.element(page.getByText('Copied.')).not.toBeInTheDocument()
})

// The gateway's own message has to reach the owner word for word, and closing the alert must not
// touch the form.
it('leaves what was typed when no ticket could be made', async () => {
  const refusal = new Error("Tavra couldn't reach the relay, so no ticket was made.")
  await openCloud([], { createCloudTicket: () => Promise.reject(refusal) })
  await fillIn()
  await button('Make ticket and copy it').click()
  const alert = page.getByRole('alert')
  await expect.element(alert.getByText(refusal.message)).toBeVisible()
  await alert.getByRole('button').click()
  await expect.element(alert).not.toBeInTheDocument()
  await expect.element(field('Name')).toHaveValue('Night build')
})

it('folds nothing away that is being typed when a ticket becomes live', async () => {
  const tickets: CloudTicket[] = []
  await openCloud(tickets, { createCloudTicket: () => Promise.reject(new Error('Unlock Tavra first.')) })
  await fillIn()
  // Here the ticket comes from elsewhere, as making one is refused. The list is then no longer
  // empty, but unlike after a success the form has to stay open with its text.
  tickets.push(aCloudTicket())
  await button('Make ticket and copy it').click()
  await expect.element(button('Revoke Nightly summaries')).toBeVisible()
  await expect.element(field('Name')).toHaveValue('Night build')
})

// The confirmation is about OpenRouter alone. Going to Anthropic and back must not bring an old
// tick with it, so the box has to be empty again.
it('asks again whether OpenRouter adds costs when the provider changes', async () => {
  await openCloud([])
  const confirmation = page.getByRole('checkbox')
  await confirmation.click()
  await field('Provider').selectOptions('Anthropic')
  await expect.element(confirmation).not.toBeInTheDocument()
  await field('Provider').selectOptions('OpenRouter')
  await expect.element(confirmation).not.toBeChecked()
})

it('lets live tickets alone be revoked, and shows them first', async () => {
  const revoke = vi.fn(async () => true as const)
  // The ended ticket is passed first, so the order checked below can only come from the view's own
  // sorting.
  await openCloud([aCloudTicket({ id: 'old', label: 'Old build', relay: 'ended' }), aCloudTicket()], { revoke })
  const names = page.getByRole('article').getByRole('heading')
  await expect.element(names.first()).toHaveTextContent('Nightly summaries · openrouter')
  await expect.element(names.last()).toHaveTextContent('Old build · openrouter')
  // Two tickets but one button: the ended one offers nothing to revoke.
  expect(page.getByRole('button', { name: /^Revoke/ }).elements()).toHaveLength(1)
  await button('Revoke Nightly summaries').click()
  expect(revoke).toHaveBeenCalledExactlyOnceWith('ticket-away')
})

it('takes tickets that aren’t known while locked for no empty list', async () => {
  // `apps` is null when the tickets aren't known, which is different from an empty list.
  await openCloud([], {}, { status: { ...ON, locked: true }, apps: null })
  await expect.element(page.getByText('Unlock Tavra to see your cloud tickets')).toBeVisible()
  // Looks once, without waiting, so it has to follow the line that waits for the locked text.
  expect(page.getByText('No cloud tickets yet').elements()).toEqual([])
})

// Here the tickets are known although Tavra is locked. A live one is paused until the unlock; with
// only an ended one there is nothing to pause, so the sentence speaks of making a new ticket.
it.each([
  ['one that waits for the unlock', {}, /Your cloud tickets are paused until you unlock it\./],
  ['only one that has ended', { relay: 'ended', endedEarly: true } as const, /Unlock it to make a cloud ticket\./],
])('says what a lock means when there is %s', async (_about, changes, sentence) => {
  await openCloud([aCloudTicket(changes)], {}, { status: { ...ON, locked: true } })
  await expect.element(page.getByText(sentence)).toBeVisible()
})

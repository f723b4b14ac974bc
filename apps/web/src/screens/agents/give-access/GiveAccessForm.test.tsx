/*
 * Runs the real form and its hook in a browser, with only the server calls replaced. Console plays
 * the page around them: it opens the form, runs the save that the hook hands over, and writes the
 * result into an output element. Most tests fill in fields, press "Give access", and then read
 * both that output and the grant passed to putAgentGrant. What the form keeps between closing and
 * opening is checked as well, along with the item handed over through sessionStorage.
 */
import type { AccessGrant, AgentCredentialRecord } from '@orvane-tavra/agent-broker'
import { useState } from 'react'
import { beforeEach, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import type { AgentActions } from '../console/agent-data.ts'
import { ExposureContext } from '../exposure/ExposureLine.tsx'
import { agentCalls, anItem, aToken, LIBRARY, LIMITS, RAIL } from '../test/agent-records.ts'
import { GiveAccessForm } from './GiveAccessForm.tsx'
import { useGiveAccess } from './use-give-access.ts'

const API_KEY = anItem('key', { type: 'api_secret', title: 'Mail API' })
/**
 * A card can't be given to an agent; a test below asks for it and gets no target.
 */
const CARD = anItem('card', { type: 'card', title: 'Visa' })
/**
 * The order matters: without a personal vault the first item, RAIL, becomes the target.
 */
const ITEMS = [RAIL, CARD, LIBRARY, API_KEY]

const putAgentGrant = vi.fn<AgentCalls['putAgentGrant']>()
// Session storage outlives a test, and an item id left there would open the next form unasked. The
// reset also drops earlier calls, which saved() would otherwise return, and any rejection set by a
// test.
beforeEach(() => {
  sessionStorage.clear()
  putAgentGrant.mockReset().mockResolvedValue({})
})

/** The page around the form: it runs what the form saves, and shows how that ended. */
function Console({
  items = ITEMS,
  personalVault = { id: 'home' } as { id: string } | null,
  answers = {},
  activeTokens = [] as AgentCredentialRecord[],
}) {
  const [busy, setBusy] = useState('')
  const [outcome, setOutcome] = useState('')
  // A failed save becomes text instead of a rejection, so tests read success and failure from the
  // same element. `done` is called only after the work has succeeded.
  const run: AgentActions['run'] = async (key, work, done) => {
    setBusy(key)
    await work().then(
      (result) => setOutcome(done(result)),
      (error: Error) => setOutcome(`Failed: ${error.message}`),
    )
    // Reached after a failure too, so the form can be submitted again.
    setBusy('')
  }
  // The hook is called here and not inside the form, so what was entered outlives the form's
  // closing. `answers` comes last and can replace any call, including putAgentGrant.
  const giveAccess = useGiveAccess({
    items,
    personalVault,
    activeTokens,
    calls: agentCalls({ putAgentGrant, ...answers }),
    actions: { busy, run },
  })
  return (
    <ExposureContext value={{ grants: [], limits: LIMITS }}>
      <output>{outcome}</output>
      <button type="button" onClick={giveAccess.open}>
        Open
      </button>
      {giveAccess.isOpen && <GiveAccessForm giveAccess={giveAccess} />}
    </ExposureContext>
  )
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByLabelText(name, { exact: true })
/**
 * An output element has the role "status", and so has the "Saved as" note of the agent field. The
 * page's own comes first in the document.
 */
const outcome = page.getByRole('status').first()
/**
 * Reads the latest call each time it is used. Before the first save it is undefined, despite the
 * cast.
 */
const saved = () => putAgentGrant.mock.lastCall?.[0] as AccessGrant

it('takes no access without a cost, or the word that it has none', async () => {
  await render(<Console />)
  await button('Open').click()
  await expect.element(page.getByRole('heading', { name: 'Give access' })).toHaveFocus()
  // Typed with capitals, a space and a mark, to show that the id is normalised and the owner is
  // told so.
  await field('Agent').fill('Research Agent!')
  await expect.element(page.getByText('Saved as research-agent')).toBeVisible()
  await field('Purpose').fill('  Send   the newsletter ')
  const needsAmount = 'Enter a positive AUD amount with up to two decimal places, or tick Unmetered.'
  await expect.element(page.getByRole('alert')).toHaveTextContent(needsAmount)
  // While the amount is missing or wrong there is no cost to compute, so the worst case is left
  // out.
  await expect.element(page.getByText('Worst case')).not.toBeInTheDocument()
  await expect.element(button('Give access')).toBeDisabled()
  // The reason has to belong to the button itself, since a disabled button alone doesn't say what
  // is missing.
  await expect.element(button('Give access')).toHaveAccessibleDescription(needsAmount)

  await field('Unmetered').click()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  await expect.element(field('Spend amount per use (AUD)')).toBeDisabled()
  await expect.element(page.getByText('not metered')).toBeVisible()
  await field('Only send to').fill('api.example.com')
  await button('Give access').click()
  await expect.element(outcome).toHaveTextContent('Grant saved for research-agent.')
  // The grant is compared with itself here, so this line proves the single call and the null
  // second argument. The fields are checked next.
  expect(putAgentGrant).toHaveBeenCalledExactlyOnceWith(saved(), null)
  expect(saved()).toMatchObject({
    ownerUserId: 'maya',
    agentId: 'research-agent',
    target: { type: 'vault', id: 'home' },
    operations: ['USE'],
    purpose: 'Send the newsletter',
    maxUses: 20,
    approvalMode: 'per_use',
    unmetered: true,
    allowedHosts: ['api.example.com'],
  })
  // toMatchObject ignores extra properties, so the absence of an amount needs its own check.
  expect(saved()).not.toHaveProperty('spendPerUseCents')
  // The default term is 168 hours, or seven days. A precision of -4 allows a difference of just
  // under 5 seconds.
  expect(Date.parse(saved().expiresAt!) - Date.parse(saved().createdAt)).toBeCloseTo(168 * 3_600_000, -4)
})

it('gives a hosted agent the one site at which it may use the login', async () => {
  await render(<Console />)
  await button('Open').click()
  await button('ChatGPT').click()
  await expect.element(page.getByText(/^ChatGPT can’t see which logins you have/)).toBeVisible()
  // This host is typed while the vault is still the target. Choosing a login removes the field,
  // and the saved grant must carry the login's site and not elsewhere.example.
  await field('Only send to').fill('elsewhere.example')
  await field('Target item').selectOptions('Northline Rail')
  await expect.element(page.getByText(/^ChatGPT can’t see which logins you have/)).not.toBeInTheDocument()
  await expect.element(field('Only send to')).not.toBeInTheDocument()

  // This field takes dollars, so 12.5 is saved as 1250 cents, while the cap below takes cents. Its
  // 0 must be saved as 0 and not be mistaken for an empty field.
  await field('Spend amount per use (AUD)').fill('12.5')
  await field('Daily spend cap (AUD cents, optional)').fill('0')
  await expect.element(page.getByText(/Only sends to northline\.example\.$/)).toBeVisible()
  // This unticks the box, so "none" is saved as the approval mode. The preview still promises an
  // approval each time, because ChatGPT asks anyway.
  await field('Ask me before every use').click()
  await expect.element(page.getByText('ChatGPT asks every time anyway.')).toBeVisible()
  await expect.element(page.getByText(/^ChatGPT can use Northline Rail .+ each time after you approve/)).toBeVisible()
  await button('Give access').click()
  await expect.element(outcome).toHaveTextContent('Grant saved for ChatGPT.')
  expect(saved()).toMatchObject({
    agentId: 'chatgpt-orvane-tavra',
    target: { type: 'item', id: 'rail' },
    allowedHosts: ['northline.example'],
    spendPerUseCents: 1250,
    dailySpendLimitCents: 0,
    approvalMode: 'none',
  })

  // After a save the agent and the target stay for the next grant, whereas the purpose and the
  // amount must be entered anew.
  await button('Open').click()
  await expect.element(button('ChatGPT')).toHaveAttribute('aria-pressed', 'true')
  await expect.element(field('Target item')).toHaveDisplayValue('Northline Rail')
  await expect.element(field('Purpose')).toHaveValue('')
  await expect.element(field('Spend amount per use (AUD)')).toHaveValue('')
})

it('leaves the site of a login to the login where the agent is on this computer', async () => {
  await render(<Console />)
  await button('Open').click()
  await field('Agent').fill('research-agent')
  await field('Purpose').fill('Check the timetable')
  await field('Target item').selectOptions('Northline Rail')
  await field('Unmetered').click()
  await button('Give access').click()
  await expect.element(outcome).toHaveTextContent('Grant saved for research-agent.')
  // ChatGPT's grant for the same login names northline.example; this one must not carry the
  // property at all, not even as an empty list.
  expect(saved()).not.toHaveProperty('allowedHosts')
})

// The purpose is empty when ChatGPT is picked, so the suggestion goes in. "Book trains" isn't the
// suggestion for ChatGPT, so picking Gemini leaves it alone.
it('suggests a purpose, and never replaces one', async () => {
  await render(<Console />)
  await button('Open').click()
  await button('ChatGPT').click()
  await expect.element(field('Purpose')).toHaveValue('Sign in to websites for me in ChatGPT')
  await field('Purpose').fill('Book trains')
  await button('Gemini').click()
  await expect.element(field('Purpose')).toHaveValue('Book trains')
  // The server refuses every use for a longer one.
  await expect.element(field('Purpose')).toHaveAttribute('maxlength', '200')
})

// Three different obstacles: Codex can't connect at all, Claude could but has no active token
// here, and "a!" yields no usable id.
it.each([
  ['Codex', 'Codex can’t connect to Orvane Tavra yet, so it can’t be given access.'],
  ['Claude', 'Claude isn’t connected yet. Connect it first, then give it access.'],
  ['a!', 'Saved as …'],
])('gives no access to %s', async (typed, reason) => {
  await render(<Console />)
  await button('Open').click()
  // The purpose and the cost are settled first, so the agent is the only thing left that can keep
  // the button disabled.
  await field('Purpose').fill('Book trains')
  await field('Unmetered').click()
  await field('Agent').fill(typed)
  await expect.element(page.getByText(reason)).toBeVisible()
  await expect.element(button('Give access')).toBeDisabled()
})

it('opens for the item that its owner wants to share with an agent, once', async () => {
  // The id of the item is handed over under this key, and the form then opens without a click.
  sessionStorage.setItem('ot.agents.give', 'library')
  const { unmount } = await render(<Console />)
  await expect.element(field('Target item')).toHaveDisplayValue('Fremantle Library')
  await unmount()
  // Session storage survives the unmounting, so the form stays closed only because the first
  // opening has used up the entry.
  await render(<Console />)
  await expect.element(button('Open')).toBeVisible()
  await expect.element(page.getByRole('heading', { name: 'Give access' })).not.toBeInTheDocument()
})

// The form opens even so, but it falls back neither to the vault nor to the first item: a target
// that the owner didn't ask for must not be chosen silently.
it('waits for a choice where the item can’t be given to agents', async () => {
  sessionStorage.setItem('ot.agents.give', 'card')
  await render(<Console />)
  await button('Gemini').click()
  await field('Unmetered').click()
  await expect.element(field('Target item')).toHaveDisplayValue('Choose an item…')
  await expect.element(button('Give access')).toBeDisabled()
  await field('Target item').selectOptions('Fremantle Library')
  await expect.element(button('Give access')).toBeEnabled()
})

it('keeps the first item as the target when the list changes its order', async () => {
  const { rerender } = await render(<Console personalVault={null} />)
  await button('Open').click()
  await expect.element(field('Target item')).toHaveDisplayValue('Northline Rail')
  // LIBRARY now comes first. The target has to stick to the item and not to its position, or a
  // refreshed list could change what is being given away.
  await rerender(<Console personalVault={null} items={[LIBRARY, RAIL]} />)
  await expect.element(field('Target item')).toHaveDisplayValue('Northline Rail')
})

// The server's refusal is set up for both rows. That the first row shows a different message
// proves that an invalid grant is stopped before it is sent.
it.each([
  ['the grant would not be valid', '', 'maxUses must be a positive integer'],
  ['the server refuses it', '3', 'Too many grants.'],
])('stays as it is when %s', async (_about, maxUses, message) => {
  putAgentGrant.mockRejectedValue(new Error('Too many grants.'))
  await render(<Console />)
  await button('Open').click()
  await button('Gemini').click()
  await field('Unmetered').click()
  await field('Maximum uses').fill(maxUses)
  await button('Give access').click()
  await expect.element(outcome).toHaveTextContent(`Failed: ${message}`)
  await expect.element(field('Purpose')).toHaveValue('Sign in to websites for me in Gemini')
  // Cancelling after a failure doesn't clear the form either, so the suggested purpose is there
  // when it opens again.
  await button('Cancel').click()
  await button('Open').click()
  await expect.element(field('Purpose')).toHaveValue('Sign in to websites for me in Gemini')
})

it('says when a rule in the agent’s passport still refuses what it was given', async () => {
  // saved() is read when this is called and not when it is defined, so the answer carries the very
  // grant that was just put. The save itself succeeds; only the accessReason in this answer adds
  // the warning.
  const listAgentGrantsWithBindings = async () => ({
    records: [{ ...saved(), accessReason: 'passport_never' }],
    bindings: {},
  })
  await render(<Console answers={{ listAgentGrantsWithBindings }} />)
  await button('Open').click()
  await button('ChatGPT').click()
  await field('Target item').selectOptions('Northline Rail')
  await field('Unmetered').click()
  await button('Give access').click()
  await expect
    .element(outcome)
    .toHaveTextContent(
      'Grant saved for ChatGPT. But its passport says Never for this, so it can’t use it until you change that rule under Passports.',
    )
})

// The active token is what sets this apart from the refused Claude above: with it the chip appears
// and the button works. The login's site goes into the grant just as it does for ChatGPT.
it('gives access to Claude once it is connected, at the one site where it may use the login', async () => {
  await render(<Console activeTokens={[aToken({ agentId: 'claude-orvane-tavra' })]} />)
  await button('Open').click()
  await button('Claude').click()
  await field('Target item').selectOptions('Northline Rail')
  await field('Unmetered').click()
  await button('Give access').click()
  await expect.element(outcome).toHaveTextContent('Grant saved for Claude.')
  expect(saved()).toMatchObject({ agentId: 'claude-orvane-tavra', allowedHosts: ['northline.example'] })
})

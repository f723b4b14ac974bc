/*
 * Drives the ticket page within the whole Shield screen: renewing, saving, revoking and ticking
 * where data may go. `openEditor` puts a gateway over a list of tickets in memory, so a change
 * made by one call comes back with the next read. Several cases hold an answer back with a promise
 * that they settle themselves, which lets them place a click between a request and its answer.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import type { FlowPolicy, ShieldTicket } from '@orvane-tavra/desktop-bridge'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ShieldScreen } from '../shell/ShieldScreen.tsx'
import { aGateway, aSnapshot, aTicket, at, DAY, NOW } from '../test/shield-records.ts'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const title = (name: string) => page.getByRole('heading', { name: `${name}'s ticket` })
const LOCKED = { on: true, locked: true, accessOn: false }

const opencode = aTicket()
const codex = aTicket({ id: 'codex-1', app: 'codex', rules: { openai: 'allowed' } })
/**
 * Shares the id of `codex`, so a list takes one or the other: the gateway below finds tickets by
 * id.
 */
const ended = aTicket({ ...codex, expiresAt: at(-DAY) })

/** A desktop app whose tickets the calls really change. */
async function openEditor({
  tickets = [opencode, codex] as ShieldTicket[],
  status = aSnapshot().status!,
  flow = {},
} = {}) {
  // A copy, so the caller's list stays as it was. Tests get this array back and can change what
  // the gateway will answer next.
  const apps = [...tickets]
  // A spy, because some cases check for which tickets the policy was asked, or that it wasn't
  // asked at all.
  const flowPolicy = vi.fn(async (_id: string): Promise<FlowPolicy> => {
    return { strict: false, allowedProviders: [], revision: 0 }
  })
  const gateway = aGateway(undefined, {
    status: async () => status,
    // Gives a new array each time, so a later renewal can't change a list that the screen already
    // holds.
    apps: async () => [...apps],
    flowPolicy,
    // Renewing replaces the ticket instead of extending it: `codex-1` goes and `codex-1-renewed`
    // comes, so a screen that still looks for the old id finds nothing.
    async renew(id) {
      const index = apps.findIndex((ticket) => ticket.id === id)
      const ticket = { ...apps[index]!, id: `${id}-renewed`, expiresAt: at(7 * DAY) }
      // The host puts a new ticket at the end.
      apps.splice(index, 1)
      // With `ended` before `opencode`, the order turns round here. A screen that went by position
      // would then show the wrong app.
      apps.push(ticket)
      return { id: ticket.id, ticket }
    },
    // Unlike a renewal, this keeps the id and the place of the ticket and only marks it.
    async revoke(id) {
      const index = apps.findIndex((ticket) => ticket.id === id)
      apps[index] = { ...apps[index]!, revokedAt: at(0) }
      return true
    },
    ...flow,
  })
  const data = aSnapshot({ apps, status })
  await render(<ShieldScreen gateway={gateway} items={[]} now={NOW} initialData={data} initialView="ticket" />)
  return { gateway, flowPolicy, apps }
}

it('stays with an app whose ticket a renewal has replaced, and says that it was renewed', async () => {
  const { flowPolicy } = await openEditor({ tickets: [opencode, ended] })
  await page.getByText('Codex', { exact: true }).click()
  await expect.element(page.getByText("Codex's access ended 1 day ago.")).toBeVisible()
  // This choice only changes the draft. The renewal after it still runs for seven days, and the
  // thirty have to outlast the change of ticket id.
  await page.getByText('30 days').click()
  await button('Renew for 7 days').click()
  await expect.element(page.getByRole('status').filter({ hasText: 'Codex renewed for 7 days.' })).toBeVisible()
  await expect.element(title('Codex')).toBeVisible()
  // What was chosen before the renewal waits to be saved.
  await expect.element(page.getByText('In 30 days')).toBeVisible()
  await expect.element(button('Update ticket')).toBeEnabled()
  // Nobody can ask where the data of an app may go whose access has ended.
  await expect.poll(() => flowPolicy.mock.calls).toEqual([['ticket-opencode'], ['codex-1-renewed']])
  // No error may appear on the way, though the ticket that was shown has gone from the list.
  expect(page.getByRole('alert').elements()).toEqual([])

  await button('Revoke Codex').click()
  await expect.element(page.getByText('Codex is revoked.')).toBeVisible()
  // The news of the renewal has to go, as it would contradict the banner that says the app is
  // revoked.
  expect(page.getByText(/renewed for 7 days/).elements()).toEqual([])
})

it('shows the ticket that the owner has gone on to, whatever a renewal makes meanwhile', async () => {
  // `ended` comes first here, because the page opens at the first ticket and the test renews
  // without picking one.
  const { gateway } = await openEditor({ tickets: [ended, opencode] })
  const answer = Promise.withResolvers<void>()
  // Taken before the spy replaces it, so the delayed answer can still run the gateway's own
  // renewal.
  const { renew } = gateway
  vi.spyOn(gateway, 'renew').mockImplementationOnce((id) => answer.promise.then(() => renew(id)))
  await button('Renew for 7 days').click()
  await button('Connected apps').click()
  await button('Ticket OpenCode').click()
  await expect.element(title('OpenCode')).toBeVisible()
  answer.resolve()
  await button('Connected apps').click()
  // This button shows that the renewal has arrived, as an expired app offers "Renew" instead. Only
  // then does going back prove that the choice of ticket was left alone.
  await expect.element(button('Ticket Codex')).toBeVisible()
  await button('Back').click()
  await expect.element(title('OpenCode')).toBeVisible()
})

it('says no more that an app was renewed once a lock has ended its access again', async () => {
  // A copy of its own, because the test changes it later on.
  const status = { ...aSnapshot().status! }
  await openEditor({ tickets: [ended], status })
  await button('Renew for 7 days').click()
  const renewed = page.getByText(/renewed for 7 days/)
  await expect.element(renewed).toBeVisible()
  // Changed in place, since the gateway answers with this very object. A new one would never reach
  // the screen.
  Object.assign(status, LOCKED)
  // Makes the screen read its data again, so it learns of the lock without a click.
  document.dispatchEvent(new Event('visibilitychange'))
  await expect.element(page.getByText("Codex's access ended when tavra locked.")).toBeVisible()
  expect(renewed.elements()).toEqual([])
})

it('says that a lock has ended the access, asks for nothing else and offers to renew it', async () => {
  const { flowPolicy } = await openEditor({ status: LOCKED })
  await expect.element(page.getByText("OpenCode's access ended when tavra locked.")).toBeVisible()
  await expect.element(button('Update ticket')).toBeDisabled()
  await expect.element(button('Renew for 7 days')).toBeEnabled()
  // A lock makes the ticket count as expired, and the policy is only asked for while it is active.
  expect(flowPolicy).not.toHaveBeenCalled()
})

it('saves what was changed, and keeps what the owner changes while that runs', async () => {
  const saving = Promise.withResolvers<true>()
  const { gateway, apps } = await openEditor({ tickets: [opencode] })
  const updateTicket = vi.spyOn(gateway, 'updateTicket').mockResolvedValue(true)
  // Comes before the standing answer: the first save waits for `saving`, and the second is
  // answered at once.
  updateTicket.mockReturnValueOnce(saving.promise)
  const rule = (name: string, now: string) => button(`${name} rule: ${now}. Click to change`)
  await rule('OpenAI', 'never').click()
  await page.getByText('$10.00').click()
  await button('Update ticket').click()
  await expect.element(button('Saving…')).toBeDisabled()
  // Made while the first save is still out, so it belongs to the draft but not to what was sent.
  await rule('Anthropic', 'allowed').click()

  // What was sent is the draft as it stood at the press: three rules, though only OpenAI's was
  // changed, and Anthropic's still allowed.
  const rules = { openai: 'allowed', openrouter: 'never', anthropic: 'allowed' } as const
  const dailyCap = { kind: 'usd', amount: 10 } as const
  expect(updateTicket).toHaveBeenCalledExactlyOnceWith('ticket-opencode', { rules, dailyCap })
  // The stored ticket has to change before the answer comes, so that a read after the save finds
  // the new rules.
  apps[0] = { ...opencode, rules, dailyCap }
  saving.resolve(true)
  // The button works again because Anthropic's rule still differs from the saved one. Had the
  // saved ticket replaced the draft, there would be nothing left to save.
  await expect.element(button('Update ticket')).toBeEnabled()
  await expect.element(rule('Anthropic', 'never')).toBeVisible()
  await expect.element(rule('OpenAI', 'allowed')).toBeVisible()
  // Otherwise the owner would take Anthropic for blocked.
  expect(page.getByText('Ticket updated.').elements()).toEqual([])
  // Nothing is changed during this second save, so now the message may appear.
  await button('Update ticket').click()
  await expect.element(page.getByText('Ticket updated.')).toBeVisible()
})

it('tells a refusal beside the button, and keeps what was changed', async () => {
  const { gateway } = await openEditor()
  const refusal = 'Use Revoke to stop an app completely.'
  vi.spyOn(gateway, 'updateTicket').mockRejectedValueOnce(new Error(refusal))
  await button('Anthropic rule: allowed. Click to change').click()
  await button('Update ticket').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent(refusal)
  // The button is disabled while a save runs, so the focus has to be given back for the owner to
  // try again from the keyboard.
  await expect.element(button('Update ticket')).toHaveFocus()
  await expect.element(button('Anthropic rule: never. Click to change')).toBeVisible()
  await page.getByText('Codex', { exact: true }).click()
  // The refusal belongs to one ticket and must not show beside another.
  await expect.element(page.getByText(refusal)).not.toBeInTheDocument()
})

it('lets seven days begin anew, though the ticket still counts as one of seven', async () => {
  const { gateway } = await openEditor()
  const updateTicket = vi.spyOn(gateway, 'updateTicket').mockResolvedValue(true)
  // Picking the term that already applies has to count as a change, as it moves the end to seven
  // days from now.
  await page.getByText('7 days', { exact: true }).click()
  await button('Update ticket').click()
  expect(updateTicket.mock.lastCall?.[1]).toMatchObject({ expiresIn: '7d' })
})

it('saves each tick of where data may go, and lets no older answer undo it', async () => {
  const late = Promise.withResolvers<FlowPolicy>()
  // Revision 4 is older than the 5 that saving gives back, which is how the late answer can be
  // told to be out of date.
  const strict = { strict: true, allowedProviders: ['openai', 'anthropic'], revision: 4 }
  const setFlowPolicy = vi.fn(async (_id: string, policy: Omit<FlowPolicy, 'revision'>) => ({ ...policy, revision: 5 }))
  // One answer for each time that a ticket comes up: on opening, after going to `codex`, and after
  // coming back. The third is held back.
  const flowPolicy = vi
    .fn()
    .mockResolvedValueOnce(strict)
    .mockResolvedValueOnce(strict)
    .mockReturnValueOnce(late.promise)
  await openEditor({ flow: { flowPolicy, setFlowPolicy } })
  // OpenAI isn't allowed on the ticket.
  expect(page.getByRole('checkbox', { name: 'OpenAI' }).elements()).toEqual([])
  const choose = (name: string) => page.getByRole('radio', { name }).click({ force: true })
  await choose('Codex')
  await choose('OpenCode')
  await page.getByRole('checkbox', { name: 'Anthropic' }).click()
  // Unticking Anthropic leaves an empty list, though the stored policy also names OpenAI: a
  // provider that the ticket doesn't allow isn't sent along.
  expect(setFlowPolicy).toHaveBeenCalledExactlyOnceWith('ticket-opencode', { strict: true, allowedProviders: [] })
  const allBlocked = page.getByText('Nothing ticked, so every call from this app is blocked.')
  await expect.element(allBlocked).toBeVisible()
  late.resolve(strict)
  // The text is there already, so checking at once would pass even if the late answer undid the
  // tick. The pause gives it time to do so.
  await new Promise((resolve) => setTimeout(resolve, 20))
  await expect.element(allBlocked).toBeVisible()
})

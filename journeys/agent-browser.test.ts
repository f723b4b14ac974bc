/*
 * Runs an agent's browser client against a desktop app whose owner holds the saved login and has
 * the last word. The owner's page hands out a ticket through the clipboard, the agent trades it
 * for a URL, and its clicks and typing then act on the shop's page. The shop records the questions
 * it receives, which shows when something was really sent.
 */
import { expect, it } from 'vitest'
import { createBrowserClient, waitForOwner } from '../packages/tavra-agent/src/browser/browser-client.ts'
import { aCloudDesktop } from './support/a-cloud-desktop.ts'
import { aShop } from './support/a-shop.ts'
import { SECRETS } from './support/an-owner.ts'
import { startAgent } from './support/cloud-road.ts'

interface Element {
  id: string
  label: string
}

it('lets an agent elsewhere work on a signed-in page, where the owner decides what is sent', async () => {
  const shop = await aShop(SECRETS)
  const { app, page, vault } = await aCloudDesktop({ ...SECRETS, type: 'login', title: 'Shop', url: shop.orders })
  await page.getByRole('tab', { name: 'Browser' }).click()

  /** Returns what the agent works with, on the page with the orders. */
  async function startSession() {
    await page.getByLabel(/^Sites/).fill(shop.host)
    await page.getByLabel(/^Saved login/).fill('Shop')
    await page.getByRole('button', { name: 'Start session and copy ticket' }).click()
    await page.getByText('Copied.').waitFor()
    // The ticket is read only after the page has said "Copied.", as the clipboard could hold
    // something else before that.
    const { url } = await startAgent(vault, await app.person.clipboard.readText())
    const browser = createBrowserClient({ baseUrl: url })
    expect(await browser.open(shop.orders)).toMatchObject({ ok: true, url: shop.orders })
    return browser
  }

  const browser = await startSession()
  const { text, elements } = await browser.read()
  expect(text).toContain('Your orders')
  // Looks in the elements of the one read above, so it finds only labels that were on the page
  // then.
  const idOf = (wanted: string) => (elements as Element[]).find(({ label }) => label === wanted)!.id
  expect(await browser.type(idOf('Question'), 'When does it come?')).toMatchObject({ ok: true })
  // Kept as a promise and not awaited yet: the approval comes from this same test further down, so
  // waiting here would block it for good.
  const sending = waitForOwner(() => browser.click(idOf('Send question')))
  await page.getByText('Your agent wants to send or post something').waitFor()
  expect(shop.questions).toEqual([])
  await page.getByRole('button', { name: 'Approve' }).click()
  expect(await sending).toMatchObject({ ok: true })
  expect(shop.questions).toEqual(['When does it come?'])

  const windows = () => app.person.windows().map(({ title }) => title)
  await page.getByRole('button', { name: `End ${shop.host}` }).click()
  await page.getByText('No browser sessions running').waitFor()
  expect(windows()).toEqual(['Orvane Tavra'])

  const next = await startSession()
  expect(windows()).toHaveLength(2)
  app.person.lockScreen()
  // Locking closes the session's window a little later, hence the poll. The client must then fail
  // instead of reading on.
  await expect.poll(windows).toEqual(['Orvane Tavra'])
  await expect(next.read()).rejects.toThrow()
  await app.quit()
})

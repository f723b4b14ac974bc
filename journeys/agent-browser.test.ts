import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { expect, it } from 'vitest'
import { createShieldGatewayHost } from '../apps/desktop/src/shield/shield-gateway-host.ts'
import { createBrowserClient, waitForOwner } from '../packages/tavra-agent/src/browser/browser-client.ts'
import { aComputer, EMAIL, startApp, unlockForAiApps } from './support/a-desktop.ts'
import { aRemoteVault } from './support/a-remote-vault.ts'
import { aShop } from './support/a-shop.ts'
import { anOwner, SECRETS } from './support/an-owner.ts'
import { startAgent, startRelay } from './support/cloud-road.ts'
import { PASSWORD } from './support/person.ts'

interface Element {
  id: string
  label: string
}

it('lets an agent elsewhere work on a signed-in page, where the owner decides what is sent', async () => {
  const computer = aComputer()
  const vault = await aRemoteVault(computer.home)
  const relay = await startRelay(vault)
  setDefaultCACertificates([...getCACertificates(), vault.authority.pem])
  const [{ api, session }, shop] = await Promise.all([anOwner(vault, EMAIL), aShop(SECRETS)])
  const login = { ...SECRETS, type: 'login', title: 'Shop', url: shop.orders }
  await api.putItem(await session.createItem(session.vaultIds()[0]!, crypto.randomUUID(), login))
  const settings = { serverChoice: { mode: 'remote', url: vault.origin }, serverConfirmed: true }
  mkdirSync(join(computer.dataFolder, 'vault'), { recursive: true })
  writeFileSync(join(computer.dataFolder, 'vault/desktop-settings.json'), JSON.stringify(settings))

  const app = await startApp(computer, {
    environment: { TAVRA_CLOUD_TICKETS: '1', TAVRA_AGENT_BROWSER: '1', TAVRA_CLOUD_RELAY_HOST: relay.host },
    createShieldHost: createShieldGatewayHost,
  })
  const page = await app.page()
  await page.getByLabel('Email').fill(EMAIL)
  await page.getByLabel('Vault password').fill(PASSWORD)
  await page.getByRole('button', { name: 'Sign in' }).click()
  await page.getByRole('button', { name: 'Agents view' }).click()
  // Otherwise the dock's menu stays open under the pointer.
  await page.mouse.move(900, 700)
  await page.getByText('Shield', { exact: true }).click()
  await page.getByRole('button', { name: 'Unlock Tavra' }).first().click()
  await unlockForAiApps(app)
  await page.getByRole('tab', { name: 'Browser' }).click()

  /** Returns what the agent works with, on the page with the orders. */
  async function startSession() {
    await page.getByLabel(/^Sites/).fill(shop.host)
    await page.getByLabel(/^Saved login/).fill('Shop')
    await page.getByRole('button', { name: 'Start session and copy ticket' }).click()
    await page.getByText('Copied.').waitFor()
    const { url } = await startAgent(vault, await app.person.clipboard.readText())
    const browser = createBrowserClient({ baseUrl: url })
    expect(await browser.open(shop.orders)).toMatchObject({ ok: true, url: shop.orders })
    return browser
  }

  const browser = await startSession()
  const { text, elements } = await browser.read()
  expect(text).toContain('Your orders')
  const idOf = (wanted: string) => (elements as Element[]).find(({ label }) => label === wanted)!.id
  expect(await browser.type(idOf('Question'), 'When does it come?')).toMatchObject({ ok: true })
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
  await expect.poll(windows).toEqual(['Orvane Tavra'])
  await expect(next.read()).rejects.toThrow()
  await app.quit()
})

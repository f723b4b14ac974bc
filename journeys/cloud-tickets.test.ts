import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import OpenAI from 'openai'
import { expect, it, onTestFinished } from 'vitest'
import { createKeyGateway } from '../apps/desktop/src/gateway/key-gateway.ts'
import { aProvider, upstreamTo } from '../apps/desktop/src/gateway/test/a-provider.ts'
import { ANSWER } from '../apps/desktop/src/gateway/test/provider-answers.ts'
import { createShieldGatewayHost } from '../apps/desktop/src/shield/shield-gateway-host.ts'
import { aComputer, EMAIL, startApp, unlockForAiApps } from './support/a-desktop.ts'
import { aRemoteVault } from './support/a-remote-vault.ts'
import { anOwner } from './support/an-owner.ts'
import { startAgent, startRelay } from './support/cloud-road.ts'
import { PASSWORD } from './support/person.ts'

const API_KEY = 'sk-Tidal-Lantern-7741-fern'
const QUESTION = { model: 'gpt-5', input: 'Who are you?', max_output_tokens: 100 }

it('lets an agent elsewhere use the owner’s key through the desktop app, but for the time of a lock', async () => {
  const computer = aComputer()
  const vault = await aRemoteVault(computer.home)
  const relay = await startRelay(vault)
  setDefaultCACertificates([...getCACertificates(), vault.authority.pem])
  const { api, session } = await anOwner(vault, EMAIL)
  const key = { type: 'api_secret', title: 'Models', endpoint: 'https://api.openai.com', secret: API_KEY }
  await api.putItem(await session.createItem(session.vaultIds()[0]!, crypto.randomUUID(), key))
  const settings = { serverChoice: { mode: 'remote', url: vault.origin }, serverConfirmed: true }
  mkdirSync(join(computer.dataFolder, 'vault'), { recursive: true })
  writeFileSync(join(computer.dataFolder, 'vault/desktop-settings.json'), JSON.stringify(settings))

  const provider = await aProvider()
  onTestFinished(provider.stop)
  const app = await startApp(computer, {
    environment: { TAVRA_CLOUD_TICKETS: '1', TAVRA_AGENT_BROWSER: '1', TAVRA_CLOUD_RELAY_HOST: relay.host },
    createShieldHost: createShieldGatewayHost,
    shieldHost: { gatewayFactory: (parts) => createKeyGateway({ ...parts, upstream: upstreamTo(provider) }) },
  })
  const page = await app.page()
  async function openShield() {
    await page.getByLabel('Email').fill(EMAIL)
    await page.getByLabel('Vault password').fill(PASSWORD)
    await page.getByRole('button', { name: 'Sign in' }).click()
    await page.getByRole('button', { name: 'Agents view' }).click()
    // Otherwise the dock's menu stays open under the pointer.
    await page.mouse.move(900, 700)
    await page.getByText('Shield', { exact: true }).click()
    await page.getByRole('button', { name: 'Unlock Tavra' }).first().click()
    await unlockForAiApps(app)
  }

  await openShield()
  await page.getByRole('tab', { name: 'Keys' }).click()
  await page.getByRole('button', { name: 'Add key, OpenAI' }).click()
  await page.getByRole('radio', { name: /Models/ }).check()
  await page.getByRole('button', { name: 'Use this key' }).click()
  await page.getByRole('button', { name: 'Change key, OpenAI' }).waitFor()

  await page.getByRole('tab', { name: 'Cloud' }).click()
  await page.getByLabel('Name').fill('Night build')
  await page.getByLabel('Provider').selectOption('OpenAI')
  await page.getByLabel(/^Models/).fill(QUESTION.model)
  await page.getByRole('button', { name: 'Make ticket and copy it' }).click()
  await page.getByText('Copied.').waitFor()
  const ticket = await app.person.clipboard.readText()
  expect(await page.content()).not.toContain(ticket.split(':').at(-1))

  const agent = await startAgent(vault, ticket)
  const openai = new OpenAI({ baseURL: `${agent.url}/openai`, apiKey: 'none', maxRetries: 0 })
  const ask = async (options = {}) => (await openai.responses.create(QUESTION, options)).output_text
  expect(await ask()).toBe(ANSWER.text)
  expect(provider.requests).toMatchObject([{ headers: { authorization: `Bearer ${API_KEY}` } }])

  app.person.lockScreen()
  // The relay would give the computer some seconds to come back.
  await expect(ask({ timeout: 1000 })).rejects.toThrow()
  await openShield()
  await page.getByRole('tab', { name: 'Cloud' }).click()
  await page.getByText('Connected to the relay').waitFor()
  expect(await ask()).toBe(ANSWER.text)

  await page.getByRole('button', { name: 'Revoke Night build' }).click()
  await page.getByText('Revoked', { exact: true }).waitFor()
  await expect(ask({ timeout: 1000 })).rejects.toThrow()
  expect(provider.requests).toHaveLength(2)
  await page.getByRole('tab', { name: 'Browser' }).click()
  await page.getByText('No browser sessions running').waitFor()
  await app.quit()
})

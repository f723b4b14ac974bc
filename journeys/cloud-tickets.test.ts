import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { aRelay } from '../apps/desktop/src/cloud-tickets/test/a-relay.ts'
import { callThrough, textOf } from '../apps/desktop/src/cloud-tickets/test/an-agent.ts'
import { createKeyGateway } from '../apps/desktop/src/gateway/key-gateway.ts'
import { aProvider, upstreamTo } from '../apps/desktop/src/gateway/test/a-provider.ts'
import { createShieldGatewayHost } from '../apps/desktop/src/shield/shield-gateway-host.ts'
import { aCertificateAuthority } from '../apps/server/test/certificates.ts'
import { freePort } from '../apps/server/test/free-port.ts'
import { aComputer, EMAIL, startApp, unlockForAiApps } from './support/a-desktop.ts'
import { anOwner } from './support/an-owner.ts'
import { PASSWORD } from './support/person.ts'
import { startVault } from './support/running-vault.ts'

const API_KEY = 'sk-Tidal-Lantern-7741-fern'
const QUESTION = { model: 'gpt-5', input: 'Who are you?', max_output_tokens: 100 }

/** A vault server that others can reach, and that a relay may ask. */
async function aRemoteVault(folder: string) {
  const authority = await aCertificateAuthority()
  const { cert, key, ca } = await authority.issue({ type: 'ip', value: '127.0.0.1' })
  const files = Object.entries({ CERT: cert, KEY: key }).map(([name, content]) => {
    const file = join(folder, name)
    writeFileSync(file, content)
    return [`ORVANE_TAVRA_RELAY_VERIFY_TLS_${name}_FILE`, file]
  })
  writeFileSync(join(folder, 'ca'), ca)
  const vault = await startVault({
    ...Object.fromEntries(files),
    ORVANE_TAVRA_RELAY_VERIFY_CA_FILE: join(folder, 'ca'),
    ORVANE_TAVRA_RELAY_VERIFY_LISTEN: `127.0.0.1:${await freePort()}`,
    ORVANE_TAVRA_RELAY_VERIFY_IDENTITY: 'DNS:relay.example',
    TAVRA_CLOUD_TICKETS: '1',
  })
  onTestFinished(vault.stop)
  return vault
}

it('lets an agent elsewhere use the owner’s key through the desktop app, but for the time of a lock', async () => {
  const computer = aComputer()
  const vault = await aRemoteVault(computer.home)
  const { api, session } = await anOwner(vault, EMAIL)
  const key = { type: 'api_secret', title: 'Models', endpoint: 'https://api.openai.com', secret: API_KEY }
  await api.putItem(await session.createItem(session.vaultIds()[0]!, crypto.randomUUID(), key))
  const settings = { serverChoice: { mode: 'remote', url: vault.origin }, serverConfirmed: true }
  mkdirSync(join(computer.dataFolder, 'vault'), { recursive: true })
  writeFileSync(join(computer.dataFolder, 'vault/desktop-settings.json'), JSON.stringify(settings))

  const [provider, relay] = await Promise.all([aProvider(), aRelay()])
  onTestFinished(provider.stop)
  const app = await startApp(computer, {
    environment: { TAVRA_CLOUD_TICKETS: '1', TAVRA_AGENT_BROWSER: '1', TAVRA_CLOUD_RELAY_HOST: relay.host },
    createShieldHost: ({ cloud, ...options }) =>
      createShieldGatewayHost({ ...options, cloud: { ...cloud, WebSocketImpl: relay.WebSocketImpl } }),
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

  async function ask(): Promise<string> {
    const options = { method: 'POST', path: '/openai/responses', headers: { 'content-type': 'application/json' } }
    return textOf(await callThrough(relay, ticket, options, JSON.stringify(QUESTION)))
  }
  expect(await ask()).toContain('output')
  expect(provider.requests).toMatchObject([{ headers: { authorization: `Bearer ${API_KEY}` } }])

  app.person.lockScreen()
  await expect(ask()).rejects.toThrow()
  await openShield()
  await page.getByRole('tab', { name: 'Cloud' }).click()
  await page.getByText('Connected to the relay').waitFor()
  expect(await ask()).toContain('output')

  await page.getByRole('button', { name: 'Revoke Night build' }).click()
  await page.getByText('Revoked', { exact: true }).waitFor()
  await expect(ask()).rejects.toThrow()
  await page.getByRole('tab', { name: 'Browser' }).click()
  await page.getByText('No browser sessions running').waitFor()
  await app.quit()
})

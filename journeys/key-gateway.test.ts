/*
 * Follows a saved API key from the owner's vault to a provider, through the gateway that AI apps
 * call. The owner saves the key in the page and unlocks the vault for AI apps; `keys.connect` then
 * writes a config with an address and a token, which the OpenAI client uses in place of the key.
 * One plain answer and one stream show that it works, and a screen lock then has to end the
 * stream, the address and the token.
 */
import OpenAI from 'openai'
import type { Page } from 'playwright'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { AppConfig } from '../apps/desktop/src/gateway/controller/key-gateway-controller.ts'
import { createKeyGateway } from '../apps/desktop/src/gateway/key-gateway.ts'
import { aProvider, upstreamTo } from '../apps/desktop/src/gateway/test/a-provider.ts'
import { ANSWER } from '../apps/desktop/src/gateway/test/provider-answers.ts'
import { aComputer, startApp, startHere, unlockForAiApps } from './support/a-desktop.ts'
import { aVaultHost } from './support/a-vault-host.ts'

const API_KEY = 'sk-Tidal-Lantern-7741-fern'
const A_WEEK_MS = 7 * 24 * 60 * 60 * 1000

async function addApiKey(page: Page) {
  // Waits for the open vault, since the shortcut on the next line could otherwise come too early.
  await page.getByRole('button', { name: 'New item' }).waitFor()
  await page.keyboard.press('Control+k')
  await page.getByRole('option', { name: 'New API secret' }).click()
  await page.getByLabel('Title').fill('Models')
  await page.getByLabel('Endpoint').fill('https://api.openai.com')
  await page.getByRole('textbox', { name: 'Secret' }).fill(API_KEY)
  await page.getByRole('button', { name: 'Save encrypted' }).click()
  await page.getByText('Models saved and encrypted').waitFor()
}

it('lets an AI app use a key that the owner has saved, until a lock', async () => {
  const provider = await aProvider()
  onTestFinished(provider.stop)
  const configWriter = vi.fn((_config: AppConfig) => {})
  const host = aVaultHost('', {
    configWriter,
    // The gateway is the real one. Only its way out is replaced, so that requests for the endpoint
    // above arrive at the test's provider.
    gatewayFactory: (parts) => createKeyGateway({ ...parts, upstream: upstreamTo(provider) }),
  })
  const app = await startApp(aComputer(), host)
  const page = await app.page()
  await startHere(page)
  await addApiKey(page)
  const closed = host.promptUnlock()
  await unlockForAiApps(app)
  await closed

  const { commands, keys, state, usedToday } = await host.vault
  const [item] = await commands.dispatch(host.tester, 'items.list')
  const access = { app: 'codex', providers: ['openai'], itemId: item!.id } as const
  await keys.connect({ ...access, dailyRequests: 10, expiresAt: Date.now() + A_WEEK_MS })
  const { baseUrl, token } = configWriter.mock.lastCall![0]
  // Without retries, each call makes at most one request, which the count at the end relies on.
  const client = new OpenAI({ baseURL: `${baseUrl}/openai`, apiKey: token, maxRetries: 0 })
  const question = { model: 'gpt-5', input: 'Who are you?' }
  expect(await client.responses.create(question)).toMatchObject({ output_text: ANSWER.text })
  // The client sent its token, but the provider sees the owner's key: the gateway has exchanged
  // one for the other.
  expect(provider.requests).toMatchObject([{ headers: { authorization: `Bearer ${API_KEY}` } }])
  expect(usedToday(state.context!.ownerId, 'codex')).toBe(1)

  provider.answer = (_request, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: {"type":"response.created"}\n\n')
    // This promise never settles, so the stream stays open after its first event and the lock
    // meets it in the middle.
    return new Promise(() => {})
  }
  const events = (await client.responses.create({ ...question, stream: true }))[Symbol.asyncIterator]()
  expect(await events.next()).toMatchObject({ value: { type: 'response.created' } })
  app.person.lockScreen()
  await expect(events.next()).rejects.toThrow()
  await expect(fetch(baseUrl)).rejects.toThrow()

  // The page locks itself a moment later, and its end is another lock.
  await vi.waitFor(async () => {
    const headers = { authorization: `Bearer ${token}` }
    // `listen` gives an address again after the lock, but the token from before it has to be
    // refused there. Until the later locks are over, a try can fail, and `waitFor` repeats it.
    expect((await fetch(`${await keys.listen()}/tavra/usage`, { method: 'POST', headers })).status).toBe(401)
  })
  // The plain question and the stream. Nothing sent after the lock has reached the provider.
  expect(provider.requests).toHaveLength(2)
  await app.quit()
})

/*
 * Drives the desktop app through its window: the owner saves an API secret, connects Codex and
 * OpenCode to it, and the test then asks questions with the settings OpenCode was given. The
 * gateway runs between them, with its upstream turned to a local provider that notes what arrives.
 * The test is one long chain, in which each stage builds on the state the last one left: first
 * answer, lock, new sign-in, disconnect, renewal, revocation.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import OpenAI from 'openai'
import type { Page } from 'playwright'
import { expect, it, onTestFinished } from 'vitest'
import { createKeyGateway } from '../apps/desktop/src/gateway/key-gateway.ts'
import { aProvider, upstreamTo } from '../apps/desktop/src/gateway/test/a-provider.ts'
import { ANSWER, answerAsProvider } from '../apps/desktop/src/gateway/test/provider-answers.ts'
import { createShieldGatewayHost } from '../apps/desktop/src/shield/shield-gateway-host.ts'
import { aComputer, EMAIL, startApp, startHere, unlockForAiApps } from './support/a-desktop.ts'
import { PASSWORD } from './support/person.ts'

const API_KEY = 'sk-Tidal-Lantern-7741-fern'
const QUESTION = { model: 'gpt-5', input: 'Who are you?' }

async function addApiKey(page: Page) {
  await page.getByRole('button', { name: 'New item' }).waitFor()
  await page.keyboard.press('Control+k')
  await page.getByRole('option', { name: 'New API secret' }).click()
  await page.getByLabel('Title').fill('Models')
  await page.getByLabel('Endpoint').fill('https://api.openai.com')
  await page.getByRole('textbox', { name: 'Secret' }).fill(API_KEY)
  await page.getByRole('button', { name: 'Save encrypted' }).click()
  await page.getByText('Models saved and encrypted').waitFor()
}

async function openShield(page: Page) {
  await page.getByRole('button', { name: 'Agents view' }).click()
  await page.getByText('Shield', { exact: true }).click()
}

/**
 * The name goes into the pattern unescaped, so it must hold no characters that are special in a
 * regular expression.
 */
async function chooseApp(page: Page, name: string) {
  await page.getByRole('tab', { name: 'Apps' }).click()
  await page.getByRole('button', { name: 'Connect an AI app' }).first().click()
  await page.getByRole('button', { name: new RegExp(`^${name}`) }).click()
}

async function connectChosen(page: Page, name: string) {
  await page.getByRole('radio', { name: /Models/ }).check()
  await page.getByRole('button', { name: `Connect ${name}` }).click()
  await page.getByText(`${name} is connected.`).waitFor()
}

/** Asks a question as OpenCode does, by what stands in its settings. */
function openCode(home: string) {
  // Read anew on each call, so the caller gets the address and key that stand there at that
  // moment. A client made earlier keeps its old ones.
  const config = JSON.parse(readFileSync(join(home, '.config/opencode/opencode.json'), 'utf8'))
  const { baseURL, apiKey } = config.providers.openai.settings
  // The library repeats some failed requests by itself. That would blur the count of requests at
  // the end.
  const client = new OpenAI({ baseURL, apiKey, maxRetries: 0 })
  return { client, ask: async () => (await client.responses.create(QUESTION)).output_text }
}

it('lets an AI app use a key that it never sees, until the owner stops it', async () => {
  const provider = await aProvider()
  onTestFinished(provider.stop)
  const computer = aComputer()
  const app = await startApp(computer, {
    createShieldHost: createShieldGatewayHost,
    shieldHost: { gatewayFactory: (parts) => createKeyGateway({ ...parts, upstream: upstreamTo(provider) }) },
  })
  const page = await app.page()
  await startHere(page)
  await addApiKey(page)
  await openShield(page)
  await chooseApp(page, 'Codex')
  await page.getByRole('button', { name: 'Unlock Tavra' }).click()
  await unlockForAiApps(app)
  await connectChosen(page, 'Codex')
  await chooseApp(page, 'OpenCode')
  await connectChosen(page, 'OpenCode')

  expect(await openCode(computer.home).ask()).toBe(ANSWER.text)
  // An array here must match in length too, so exactly one request has arrived. It bears the
  // owner's key, whatever key the client read from its settings.
  expect(provider.requests).toMatchObject([{ headers: { authorization: `Bearer ${API_KEY}` } }])
  await page.getByRole('tab', { name: 'Activity' }).click()
  // As when the owner turns to the window again. Otherwise it looks every 15 seconds.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await page.getByRole('row', { name: /OpenCode.*OpenAI.*OK/ }).waitFor()

  // A lock cuts an answer, and ends every app's access with its address.
  provider.answer = (_request, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: {"type":"response.created"}\n\n')
    // Never settles and never ends the response, so the stream can only stop because something
    // cuts it.
    return new Promise(() => {})
  }
  const { client } = openCode(computer.home)
  // The iterator is stepped by hand, which lets the lock fall between the first event and the wait
  // for the second.
  const events = (await client.responses.create({ ...QUESTION, stream: true }))[Symbol.asyncIterator]()
  expect(await events.next()).toMatchObject({ value: { type: 'response.created' } })
  app.person.lockScreen()
  await expect(events.next()).rejects.toThrow()
  // fetch rejects only when no HTTP answer comes; an error status would still resolve. So nothing
  // answers at the old address any more.
  await expect(fetch(client.baseURL)).rejects.toThrow()

  // The owner comes back, and follows what the screens say.
  await page.getByLabel('Email').fill(EMAIL)
  await page.getByLabel('Vault password').fill(PASSWORD)
  await page.getByRole('button', { name: 'Sign in' }).click()
  await openShield(page)
  await page.getByRole('button', { name: 'Unlock Tavra' }).click()
  await unlockForAiApps(app)
  await page.getByRole('button', { name: 'See connected apps' }).click()
  const disconnect = page.getByRole('button', { name: 'Disconnect Codex' })
  await disconnect.click()
  await disconnect.waitFor({ state: 'detached' })
  // The second press of a double click: OpenCode's row has moved under the pointer by then.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  await page.getByRole('button', { name: 'Renew' }).click()
  await page.getByRole('button', { name: 'Renew for 7 days' }).click()
  // The message names OpenCode, which shows that the second press did not disconnect it.
  await page.getByText('OpenCode renewed for 7 days.').waitFor()
  // Must come before the next question, which would otherwise get the answer that never ends.
  provider.answer = answerAsProvider
  expect(await openCode(computer.home).ask()).toBe(ANSWER.text)

  await page.getByRole('button', { name: 'Revoke' }).click()
  await page.getByText('REVOKED', { exact: true }).waitFor()
  await expect(openCode(computer.home).ask()).rejects.toThrow('401')
  // The first question, the cut stream and the question after the renewal make three. The one
  // refused with 401 did not get as far as the provider.
  expect(provider.requests).toHaveLength(3)
  await app.quit()
})

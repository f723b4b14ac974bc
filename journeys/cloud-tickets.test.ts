/*
 * Lets an owner choose a key and make a ticket in the desktop app, then uses that ticket from an
 * agent elsewhere. The agent's calls must work while the app is open, fail while the screen is
 * locked, work again after that, and fail for good once the ticket is revoked. The provider's list
 * of requests shows which calls got through.
 */
import OpenAI from 'openai'
import { expect, it, onTestFinished } from 'vitest'
import { createKeyGateway } from '../apps/desktop/src/gateway/key-gateway.ts'
import { aProvider, upstreamTo } from '../apps/desktop/src/gateway/test/a-provider.ts'
import { ANSWER } from '../apps/desktop/src/gateway/test/provider-answers.ts'
import { aCloudDesktop } from './support/a-cloud-desktop.ts'
import { startAgent } from './support/cloud-road.ts'

const API_KEY = 'sk-Tidal-Lantern-7741-fern'
const QUESTION = { model: 'gpt-5', input: 'Who are you?', max_output_tokens: 100 }

it('lets an agent elsewhere use the owner’s key through the desktop app, but for the time of a lock', async () => {
  const provider = await aProvider()
  onTestFinished(provider.stop)
  const key = { type: 'api_secret', title: 'Models', endpoint: 'https://api.openai.com', secret: API_KEY }
  const { app, page, vault, openShield } = await aCloudDesktop(key, {
    // The gateway is the real one. Just its way out is changed, so that calls end at the local
    // provider.
    gatewayFactory: (parts) => createKeyGateway({ ...parts, upstream: upstreamTo(provider) }),
  })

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
  // The last part of the ticket, after its final colon, must not stand on the page: 'a:b:c' would
  // give 'c'.
  expect(await page.content()).not.toContain(ticket.split(':').at(-1))

  const agent = await startAgent(vault, ticket)
  const openai = new OpenAI({ baseURL: `${agent.url}/openai`, apiKey: 'none', maxRetries: 0 })
  const ask = async (options = {}) => (await openai.responses.create(QUESTION, options)).output_text
  expect(await ask()).toBe(ANSWER.text)
  // The agent's library was given 'none' as its key, so the owner's key was put in on the way.
  expect(provider.requests).toMatchObject([{ headers: { authorization: `Bearer ${API_KEY}` } }])

  app.person.lockScreen()
  // The relay would give the computer some seconds to come back.
  await expect(ask({ timeout: 1000 })).rejects.toThrow()
  await openShield()
  await page.getByRole('tab', { name: 'Cloud' }).click()
  await page.getByText('Connected to the relay').waitFor()
  // The same agent and ticket work again, without a new ticket after the lock.
  expect(await ask()).toBe(ANSWER.text)

  await page.getByRole('button', { name: 'Revoke Night build' }).click()
  await page.getByText('Revoked', { exact: true }).waitFor()
  await expect(ask({ timeout: 1000 })).rejects.toThrow()
  // One call before the lock and one after it. The two that failed never reached the provider.
  expect(provider.requests).toHaveLength(2)
  await page.getByRole('tab', { name: 'Browser' }).click()
  await page.getByText('No browser sessions running').waitFor()
  await app.quit()
})

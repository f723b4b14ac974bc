/*
 * Sends model calls along the whole road, from an agent through the relay to the owner's PC and on
 * to a provider, with the official client libraries at the near end. `aRoad` starts the provider,
 * the vault, the relay and the PC in that order, because each later program is given addresses of
 * earlier ones. Agents come last, since they need a ticket that the PC makes. The tests check that
 * answers arrive whole, and what happens when a program dies in the middle of one.
 */
import Anthropic from '@anthropic-ai/sdk'
import OpenAI from 'openai'
import { expect, it, onTestFinished } from 'vitest'
import { aProvider } from '../apps/desktop/src/gateway/test/a-provider.ts'
import { ANSWER, answerAsProvider } from '../apps/desktop/src/gateway/test/provider-answers.ts'
import { aFolder } from '../packages/local-agents/test/a-folder.ts'
import { aRemoteVault } from './support/a-remote-vault.ts'
import { startAgent, startPc, startRelay } from './support/cloud-road.ts'

const messages = [{ role: 'user' as const, content: 'Who are you?' }]
const TO_OPENAI = { model: 'gpt-5', max_completion_tokens: 100, messages }
/** What the provider charges for each answer to it. */
const COST_NANOS = 800 * 1250 + 200 * 125 + 34 * 10_000
const TO_ANTHROPIC = { model: 'claude-opus-5', max_tokens: 100, messages }

async function aRoad() {
  const folder = await aFolder()
  const provider = await aProvider()
  onTestFinished(provider.stop)
  const vault = await aRemoteVault(folder)
  const relay = await startRelay(vault)
  const pc = await startPc({ folder, vault, relayHost: relay.host, provider: provider.url })
  return { provider, vault, relay, pc, agentWith: (ticket: string) => startAgent(vault, ticket) }
}

function openAiAt(agent: { url: string }) {
  // The library insists on a key, so it gets a word that is none. It would also repeat failed
  // calls by itself, which would hide a broken road, so that is turned off.
  return new OpenAI({ baseURL: `${agent.url}/openai`, apiKey: 'none', maxRetries: 0 })
}

it('answers the official libraries of OpenAI and Anthropic, whole and word by word', async () => {
  const { pc, agentWith } = await aRoad()
  const tickets = [
    await pc.makeTicket({ provider: 'openai', models: [TO_OPENAI.model] }),
    await pc.makeTicket({ provider: 'anthropic', models: [TO_ANTHROPIC.model] }),
  ]
  // `Promise.all` keeps the order of the tickets: the first agent is for OpenAI, the second for
  // Anthropic.
  const [first, second] = await Promise.all(tickets.map(agentWith))
  const openai = openAiAt(first!)
  const anthropic = new Anthropic({ baseURL: `${second!.url}/anthropic`, apiKey: 'none', maxRetries: 0 })

  const answers = await Promise.all([
    openai.chat.completions.create(TO_OPENAI).then(({ choices }) => choices[0]!.message.content),
    openai.chat.completions.stream(TO_OPENAI).finalContent(),
    openai.responses.create({ model: TO_OPENAI.model, max_output_tokens: 100, input: 'Hi' }).then((r) => r.output_text),
    anthropic.messages.create(TO_ANTHROPIC).then(({ content }) => content[0]!.type === 'text' && content[0]!.text),
    anthropic.messages.stream(TO_ANTHROPIC).finalText(),
  ])
  expect(answers).toEqual(answers.map(() => ANSWER.text))
})

it('tells no call as whole whose road breaks, keeps to the limit, and works again by itself', async () => {
  const { pc, vault, relay, provider, agentWith } = await aRoad()
  // Serves as the daily and the lifetime limit, which is why two budgets are expected below.
  const limit = { kind: 'usd' as const, amount: 0.2 }
  const wanted = { provider: 'openai' as const, models: [TO_OPENAI.model], dailyCap: limit, lifetimeCap: limit }
  const agent = await agentWith(await pc.makeTicket(wanted))
  const ask = (at = agent) => openAiAt(at).chat.completions.create(TO_OPENAI)

  /** Kills a program in the middle of an answer. */
  async function loseCallTo(program: { kill(): Promise<void> }) {
    // Sends one event and never ends the answer, so the call is certainly still open when the
    // program is killed.
    provider.answer = (_request, response) => {
      response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: {"choices":[]}\n\n')
    }
    const answer = await openAiAt(agent).chat.completions.create({ ...TO_OPENAI, stream: true })
    const events = answer[Symbol.asyncIterator]()
    await events.next()
    await program.kill()
    // The reader must get an error. An ordinary end would make half an answer look like a whole
    // one.
    await expect(events.next()).rejects.toThrow()
    // The calls that follow need a provider that finishes its answers.
    provider.answer = answerAsProvider
  }

  for (const program of [agent, vault, relay]) {
    await loseCallTo(program)
    await program.restart()
    // Calls may fail while the program comes back, so this asks until one succeeds.
    await expect.poll(() => ask()).toBeTruthy()
  }
  await loseCallTo(pc)
  // Each request counts as a full answer of 1,000,000 + 25,000 + 340,000 = 1,365,000 nanos,
  // including those that broke off. Four lost calls and three answered ones make at least
  // 9,555,000.
  const charged = provider.requests.length * COST_NANOS
  const limits = pc.budget()
  expect(limits).toHaveLength(2)
  for (const { spentNanos, limitNanos } of limits) {
    // The budget may count too much for a lost call but never too little, and even so it stays
    // within the limit.
    expect(spentNanos).toBeGreaterThanOrEqual(charged)
    expect(spentNanos).toBeLessThanOrEqual(limitNanos)
  }
  // The key of its tickets was in its memory alone.
  await pc.restart()
  const next = await agentWith(await pc.makeTicket(wanted))
  expect((await ask(next)).choices).toHaveLength(1)
})

/** Agents that know how their limit is kept, with the key of an account that has a dearer tier for calls that name none. */
import type { ServerResponse } from 'node:http'
import { expect, it } from 'vitest'
import { aCloudAdmission } from '../../cloud-tickets/admission/test/a-cloud-admission.ts'
import { aDearProvider } from '../test/a-dear-provider.ts'
import { aGateway, CHAT_ROUTE } from '../test/a-gateway.ts'
import type { ProviderRequest } from '../test/provider-answers.ts'

const CALL = { model: 'gpt-5.6-sol', messages: [{ role: 'user', content: 'Hi' }], max_tokens: 50_000 }
const HELD_DOLLARS = 1.08
/** There is room for the holds of four calls. */
const LIMIT_CENTS = 500
/** How much of a call's cost is beyond its hold, at two and a half times the listed price. */
const EXCESS = 0.6
/** Where an answer goes for which the agent hasn't waited. */
const UNSENT = { writeHead() {}, end() {} } as unknown as ServerResponse

type Answer = (request: ProviderRequest, response: ServerResponse) => unknown

interface Agent {
  send(body: object, request?: RequestInit): Promise<Response>
  /** What counts for its limit, with all holds. */
  spentNanos(): number
}

/** An account that charges all it can, and whose owner may change the tier at any time. */
function anAccount(tier: 'usual' | 'priority') {
  const tiers = { usual: aDearProvider(), priority: aDearProvider({ tier: 'priority' }) }
  const dollars = () => tiers.usual.charged.dollars + tiers.priority.charged.dollars
  return {
    tier,
    answer(request: ProviderRequest, response: ServerResponse) {
      const isUsual = JSON.parse(request.body).service_tier === 'default'
      return tiers[isUsual ? 'usual' : this.tier].answer(request, response)
    },
    /** How far the limit was exceeded, in what the dearest call has cost beyond its hold. */
    excesses: () => (dollars() - LIMIT_CENTS / 100) / (EXCESS * tiers.priority.charged.most),
  }
}

async function anApp(answer: Answer): Promise<Agent> {
  const { gateway, provider, connect } = await aGateway()
  provider.answer = answer
  const app = await connect({ dailySpendCents: LIMIT_CENTS })
  return {
    send: (body, request) => app.send(CHAT_ROUTE, body, request),
    spentNanos() {
      const [view] = gateway.apps()
      return view && 'spentTodayNanos' in view ? view.spentTodayNanos : 0
    },
  }
}

async function aTicket(answer: Answer): Promise<Agent> {
  const { answers, issue } = await aCloudAdmission()
  answers.toCalls = answer
  const limits = { dailyCents: LIMIT_CENTS, lifetimeCents: LIMIT_CENTS }
  const ticket = await issue('openai', { models: [CALL.model], ...limits })
  return {
    send: (body, request) => ticket.send({ path: CHAT_ROUTE, body }, request),
    spentNanos: () => ticket.view().spentTotalNanos,
  }
}

/** Calls until waiting doesn't help any more. */
async function callOn(call: () => Promise<Response | null>): Promise<void> {
  const answer = await call()
  await answer?.text()
  if (!answer || answer.ok || answer.headers.get('retry-after')) return callOn(call)
}

const AGENTS: [string, (answer: Answer) => Promise<Agent>][] = [
  ['an app', anApp],
  ['a cloud ticket', aTicket],
]

it.each(AGENTS)('learns nothing of an account from the price that %s has asked for itself', async (_who, connect) => {
  const account = anAccount('priority')
  let leave: (() => void) | undefined
  const { send } = await connect((request, response) => {
    leave?.()
    return account.answer(request, leave ? UNSENT : response)
  })
  await (await send({ ...CALL, max_tokens: 1, service_tier: 'default' })).text()

  await callOn(() => {
    const leaving = new AbortController()
    leave = () => leaving.abort()
    return send(CALL, { signal: leaving.signal }).catch(() => null)
  })
  expect(account.excesses()).toBeLessThanOrEqual(1)
})

it.each(AGENTS)('holds the limit of %s when the owner makes the account dearer', async (_who, connect) => {
  const account = anAccount('usual')
  let allHeld: Promise<void> | undefined
  const { send, spentNanos } = await connect(async (request, response) => {
    await allHeld
    return account.answer(request, response)
  })
  await (await send({ ...CALL, max_tokens: 1 })).text()

  account.tier = 'priority'
  allHeld = expect.poll(spentNanos).toBeGreaterThan(4e9 * HELD_DOLLARS)
  await Promise.all(Array.from({ length: 4 }, () => callOn(() => send(CALL))))
  expect(account.excesses()).toBeLessThanOrEqual(1)
})

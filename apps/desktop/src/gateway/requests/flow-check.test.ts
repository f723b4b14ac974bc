/*
 * Puts chosen settings behind the flowPolicy callback of a gateway, sends calls through it, and
 * compares the app's status with what reached the provider and what the activity records. A
 * refusal has to show in all three: 403, no request at the provider, and a row with the reason.
 */
import { expect, it, vi } from 'vitest'
import type { GatewayConnectionPolicy } from '../connections/connection-policy.ts'
import { ALL, aGateway, CHAT, CHAT_ROUTE, MESSAGES, TO_CLAUDE } from '../test/a-gateway.ts'

it.each<[string, object[], string, number]>([
  ['an allowed provider', [{ strict: true, allowedProviders: ['openai'], revision: 1 }], CHAT_ROUTE, 200],
  ['another one', [{ strict: true, allowedProviders: ['anthropic'], revision: 1 }], CHAT_ROUTE, 403],
  [
    'a provider that passes calls on',
    [{ strict: true, allowedProviders: ['openrouter'], revision: 1 }],
    '/openrouter/chat/completions',
    403,
  ],
  ['anything under unreadable settings', [{ strict: 'no', allowedProviders: [], revision: 1 }], CHAT_ROUTE, 403],
  [
    'a call during which the settings change',
    [
      { strict: false, allowedProviders: [], revision: 1 },
      { strict: false, allowedProviders: [], revision: 2 },
    ],
    CHAT_ROUTE,
    403,
  ],
])('answers by the flow policy: %s', async (_what, settings, path, status) => {
  const flowPolicy = vi.fn()
  for (const each of settings) flowPolicy.mockReturnValueOnce(each)
  // Each read takes the next queued settings, and later reads get the last ones again. With
  // revisions 1 and 2, the first read sees 1 and the second sees 2, which has to end in 403.
  flowPolicy.mockReturnValue(settings.at(-1))
  const { gateway, provider, connect } = await aGateway({ flowPolicy })
  const app = await connect(ALL as Partial<GatewayConnectionPolicy>)
  expect((await app.send(path, CHAT)).status).toBe(status)
  expect(provider.requests).toHaveLength(status === 200 ? 1 : 0)
  const reason = status === 403 ? 'flow_policy_denied' : undefined
  await expect.poll(() => gateway.activity()[0]).toMatchObject({ status, ...(reason && { reason }) })
})

it('notices a change in the very settings that it has read', async () => {
  const settings = { strict: false, allowedProviders: [], revision: 0 }
  const { gateway, provider, connect } = await aGateway({
    // Object.assign returns the same object each time, its revision already raised. A kept
    // reference would be compared with itself, so only the copy that readFlowPolicy makes still
    // holds the older number.
    flowPolicy: () => Object.assign(settings, { revision: settings.revision + 1 }),
  })
  for (const app of [await connect(), await connect({ app: 'orvane-code', dailySpendCents: 100 })]) {
    expect((await app.send(MESSAGES, TO_CLAUDE)).status).toBe(403)
  }
  expect(provider.requests).toEqual([])
  const row = { reason: 'flow_policy_denied' }
  await expect.poll(() => gateway.activity()).toMatchObject([row, { ...row, cost: 0 }])
})

import { ApiRequestError } from '@orvane-tavra/web-core/api'
import { expect, it, vi } from 'vitest'
import { anAdmission, aService, policy, textOf } from './test/a-service.ts'

/** Sockets stay as they are. Only the service's own timers wait for the test. */
function takeTheClock() {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] })
}

const SECOND = 1000

it('lets an agent elsewhere in, by the ticket alone', async () => {
  const { service, call, copied, admission, relay } = await aService()
  const { id, copied: isCopied } = await service.create(policy)
  expect([isCopied, service.relayState(id), service.liveCount()]).toEqual([true, 'connected', 1])
  expect(await textOf(await call())).toBe('hello')
  expect(copied).toHaveLength(1)
  expect(admission.answer).toHaveBeenCalledOnce()
  await vi.waitFor(() => expect([relay.free.length, service.inFlight()]).toEqual([1, 0]))
})

type Service = Awaited<ReturnType<typeof aService>>

it.each<[string, string, (parts: Service) => unknown]>([
  ['the relay refuses this computer', 'relay_refused', ({ relay }) => Object.assign(relay.behaviour, { refusal: 401 })],
  ['the relay has no vault to ask', 'relay_offline', ({ relay }) => Object.assign(relay.behaviour, { refusal: 503 })],
  ['there is no relay', 'relay_offline', ({ relay }) => relay.stop()],
  ['the vault server is away', 'relay_unreachable', ({ server }) => Object.assign(server.state, { isAway: true })],
  [
    'the account has ten routes',
    'ticket_limit',
    ({ server }) => server.createRelayRoute.mockRejectedValue(new ApiRequestError(429, { error: 'too_many_routes' })),
  ],
  [
    'the vault is locked meanwhile',
    'vault_locked',
    ({ relay, service }) => {
      relay.behaviour.isSilent = true
      void vi.waitUntil(() => relay.arrivals() > 0).then(service.suspend)
    },
  ],
  [
    'the app ends meanwhile',
    'gateway_closed',
    ({ relay, service }) => {
      relay.behaviour.isSilent = true
      void vi.waitUntil(() => relay.arrivals() > 0).then(service.close)
    },
  ],
])('leaves nothing of a ticket when %s', async (_case, code, arrange) => {
  const parts = await aService()
  const { service, server, admission, copied } = parts
  await arrange(parts)
  await expect(service.create(policy)).rejects.toMatchObject({ code, cloud: true })
  expect([service.liveCount(), admission.live.size, copied.length]).toEqual([0, 0, 0])
  expect(admission.discard).toHaveBeenCalledOnce()
  await vi.waitFor(() => expect(server.routes.size).toBe(0))
})

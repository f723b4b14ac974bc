/*
 * Drives the cloud ticket service from outside, against the relay, vault server and admission that
 * `aService` hands out and that a test can make refuse, fall silent or go away. A test usually
 * makes a ticket, changes one of these parts, and then looks at the service's own answers and at
 * what is left elsewhere, such as `relay.free`, `server.routes` and `admission.live`. Routes are
 * deleted and lines reopened in the background, so those counts are polled. Where a wait would be
 * long, the timers are faked while the sockets go on in real time.
 */
import { setTimeout as realPause } from 'node:timers/promises'
import { ApiRequestError } from '@orvane-tavra/web-core/api'
import { afterEach, expect, it, vi } from 'vitest'
import { anAdmission, aService, policy } from './test/a-service.ts'
import { textOf } from './test/an-agent.ts'

/** Sockets stay as they are. Only the service's own timers wait for the test. */
function takeTheClock() {
  // `nextTick`, `setImmediate` and microtasks are left out, so streams and promises go on by
  // themselves. `Date` has to be in: the service's clock is `Date.now` by default, and must move
  // along with its timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] })
}

const SECOND = 1000

/** Lets time pass until something is so. Every second of it, the sockets get a moment of real time. */
async function passTimeUntil(isSo: () => boolean) {
  // The check comes before each step, so no time passes if it is so already. Otherwise it gives up
  // once `passed` is 121, after 121 faked seconds.
  for (let passed = 0; !isSo(); passed++) {
    if (passed > 120) throw new Error('two minutes have passed')
    await vi.advanceTimersByTimeAsync(SECOND)
    // This has to be real time. A faked pause would wait for the next advance, which comes only
    // after it.
    await realPause(20)
  }
}

afterEach(() => void vi.useRealTimers())

it('lets an agent elsewhere in, by the ticket alone', async () => {
  const { service, call, copied, admission, relay } = await aService()
  const { id, copied: isCopied } = await service.create(policy)
  expect([isCopied, service.relayState(id), service.liveCount()]).toEqual([true, 'connected', 1])
  expect(await textOf(await call())).toBe('hello')
  expect(copied).toHaveLength(1)
  expect(admission.answer).toHaveBeenCalledOnce()
  // A line ends with its agent's session, so the free one is new. It opens in the background,
  // after the call has used up the first.
  await expect.poll(() => [relay.free.length, service.inFlight()]).toEqual([1, 0])
})

type Service = Awaited<ReturnType<typeof aService>>

// A row has a name, the `code` with which `create` must fail, and a change made before the ticket.
// 401 and 503 part here: only 401 is among the relay line's `REFUSALS`, so a 503 counts as a relay
// that may come back.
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
    'no agent could read it',
    'ticket_encoding',
    ({ admission }) =>
      admission.register.mockResolvedValue({ id: 'a', bearer: 'short', epoch: 0, expiresAt: Date.now() + SECOND }),
  ],
  [
    'the vault is locked meanwhile',
    'vault_locked',
    ({ relay, service }) => {
      relay.behaviour.isSilent = true
      // Not awaited, because the arrival comes only from the `create` that the test calls
      // afterwards. The lock then hits a half-made ticket: `suspend` aborts `interruption` with
      // `vault_locked`, and `create` throws that reason rather than the error of the closed line.
      void expect.poll(relay.arrivals).toBeGreaterThan(0).then(service.suspend)
    },
  ],
  [
    'the app ends meanwhile',
    'gateway_closed',
    ({ relay, service }) => {
      relay.behaviour.isSilent = true
      // `close` sets `isClosed` before it calls `endAll`, which is why the reason is
      // `gateway_closed` and not `vault_locked`.
      void expect.poll(relay.arrivals).toBeGreaterThan(0).then(service.close)
    },
  ],
])('leaves nothing of a ticket when %s', async (_case, code, arrange) => {
  const parts = await aService()
  const { service, server, admission, copied } = parts
  await arrange(parts)
  await expect(service.create(policy)).rejects.toMatchObject({ code, cloud: true })
  expect([service.liveCount(), admission.live.size, copied.length]).toEqual([0, 0, 0])
  // `undo` prefers `discard` to `revoke`, and runs once even if `endAll` has already taken the
  // ticket out of the map.
  expect(admission.discard).toHaveBeenCalledOnce()
  await expect.poll(() => server.routes.size).toBe(0)
})

it('serves again after a lock, also when the relay was away at the unlock', async () => {
  const { service, relay, vault, call, server } = await aService()
  const { id } = await service.create(policy)
  takeTheClock()
  vault.isUnlocked = false
  service.suspend()
  await expect.poll(() => relay.free).toHaveLength(0)
  // The vault is still locked, so this must do nothing. `isSuspended` stays true, and that lets
  // the later `resume` do its work.
  service.resume()
  await vi.advanceTimersByTimeAsync(60 * SECOND)
  expect(relay.arrivals()).toBe(1)
  await expect(call()).rejects.toThrow("tavra is locked or offline on the owner's PC")

  await relay.stop()
  vault.isUnlocked = true
  service.resume()
  await passTimeUntil(() => service.relayState(id) === 'offline')
  await relay.restart()
  await passTimeUntil(() => service.relayState(id) === 'connected')
  expect(await textOf(await call())).toBe('hello')
  // The ticket came back with the route it had before the lock. No second one was made for it.
  expect(server.routes.size).toBe(1)
})

it('ends a ticket that the relay refuses after an unlock, and one that was another owner’s', async () => {
  const { service, relay, admission, server } = await aService()
  const refused = await service.create(policy)
  service.suspend()
  relay.behaviour.refusal = 403
  service.resume()
  await expect.poll(() => service.relayState(refused.id)).toBe('ended')
  expect(admission.live.size).toBe(0)

  relay.behaviour.refusal = 0
  const { id } = await service.create(policy)
  service.suspend()
  admission.live.delete(id)
  service.resume()
  // No poll is needed: `resume` closes a ticket that its admission doesn't know before it returns.
  expect(service.relayState(id)).toBe('ended')
  // Its admission keeps it as it is: the owner still sees why a ticket was suspended.
  expect(admission.revoke).toHaveBeenCalledOnce()
  await expect.poll(() => server.routes.size).toBe(0)
})

it('keeps older tickets when the next one is made right after an unlock', async () => {
  const { service, admission, relay } = await aService()
  await service.create(policy)
  service.suspend()
  admission.register.mockImplementationOnce(async () => {
    expect(admission.resume).toHaveBeenCalled()
    throw Object.assign(new Error('ticket_limit'), { status: 429 })
  })
  // `register` is called outside the `try` in `make`, so its error arrives unchanged. A failed
  // check inside the mock would show up here too.
  await expect(service.create(policy)).rejects.toMatchObject({ message: 'ticket_limit', status: 429 })
  await expect.poll(() => relay.free).toHaveLength(1)
})

it('ends a ticket whose requests find an older number of stops, and its route with it', async () => {
  const { service, server } = await aService()
  server.state.epoch = 2
  const { id } = await service.create(policy)
  // A server that was restored from a backup.
  server.state.epoch = 1
  // This compares with `!==`, so 2 against 1 ends the ticket. The regular watch goes by `epoch <
  // now`, and 2 < 1 would let it live.
  await service.endStopped()
  expect(service.relayState(id)).toBe('ended')
  await expect.poll(() => server.routes.size).toBe(0)
})

it('ends only the tickets that were there when the owner stopped all agents', async () => {
  const { service, server, admission } = await aService()
  const before = await service.create(policy)
  server.state.epoch = 1
  const after = await service.create(policy)
  expect(service.relayState(before.id)).toBe('connected')
  await service.endStopped()
  expect([before, after].map(({ id }) => service.relayState(id))).toEqual(['ended', 'connected'])
  expect(admission.revoke).toHaveBeenCalledExactlyOnceWith(before.id, 'STOPPED_ALL')
  // The server deletes the routes that it has at the stop. One that is just being made comes later.
  await expect.poll(() => server.routes.size).toBe(1)
})

it('looks every 15 seconds whether all agents were stopped', async () => {
  takeTheClock()
  const { service, server } = await aService()
  const { id } = await service.create(policy)
  // A restored server counts from an older number on.
  server.state.epoch = -1
  await vi.advanceTimersByTimeAsync(15 * SECOND)
  // Without this, the next check would also pass if nobody had looked yet.
  await expect.poll(() => server.stopEpoch).toHaveBeenCalled()
  expect(service.relayState(id)).toBe('connected')
  server.state.epoch = 1
  await vi.advanceTimersByTimeAsync(15 * SECOND)
  await expect.poll(() => service.relayState(id)).toBe('ended')

  // With the last ticket gone, `closeRoad` has stopped the watch. Otherwise the minute below would
  // hold four looks.
  server.stopEpoch.mockClear()
  await vi.advanceTimersByTimeAsync(60 * SECOND)
  expect(server.stopEpoch).not.toHaveBeenCalled()
})

it('cuts a running call within moments when the owner stops all agents, and every call while it can’t tell', async () => {
  const { service, server, admission, call } = await aService()
  const { id } = await service.create(policy)
  // The answer is never finished, so the call stays under way and the watch has something to
  // follow.
  admission.answer.mockImplementation((_request, response) => void response.writeHead(200).write('some'))
  const blind = await call()
  server.state.isAway = true
  await expect.poll(() => admission.abortAll).toHaveBeenCalled()
  expect(service.relayState(id)).toBe('connected')

  server.state.isAway = false
  server.state.epoch = 1
  // `closeRoad` takes a ticket out of the map before it stops the lines. Once the reader notices
  // the cut, the state is therefore `ended` already, without a poll.
  await expect(textOf(blind)).rejects.toThrow('aborted')
  expect(service.relayState(id)).toBe('ended')
})

it('asks the server no more often for many short calls', async () => {
  const { service, server, call } = await aService()
  await service.create(policy)
  for (let count = 0; count < 20; count++) await textOf(await call())
  expect(server.stopEpochWait).toHaveBeenCalledOnce()
})

it('deletes the route of a ticket that was revoked while the vault was locked', async () => {
  const { service, server } = await aService()
  const [revoked] = [await service.create(policy), await service.create(policy)]
  service.suspend()
  server.state.isAway = true
  service.revoke(revoked!.id)
  await expect.poll(() => server.deleteRelayRoute).toHaveBeenCalled()
  server.state.isAway = false
  // The other ticket keeps `inUse` at 1, so only the route whose deletion failed is tried again.
  // Deleting everything of this installation would take the live route as well.
  await service.reclaim()
  expect(server.routes.size).toBe(1)
  // Only at the start, when nothing was in use.
  expect(server.deleteRelayRoutesForInstall).toHaveBeenCalledOnce()
})

it('ends a ticket when it expires, also while the vault is locked', async () => {
  takeTheClock()
  // Longer than one Node timer can hold: 30 days are 2,592,000,000 ms, and the limit is
  // 2,147,483,647. A plain `setTimeout` would fire almost at once.
  const admission = anAdmission({ lastsMs: 30 * 24 * 3600 * SECOND })
  const { service } = await aService({ admission })
  const { id } = await service.create(policy)
  service.suspend()
  await vi.advanceTimersByTimeAsync(30 * 24 * 3600 * SECOND - SECOND)
  expect(service.liveCount()).toBe(1)
  await vi.advanceTimersByTimeAsync(SECOND)
  expect(service.relayState(id)).toBe('ended')
  expect(admission.revoke).toHaveBeenCalledExactlyOnceWith(id, 'GRANT_EXPIRED')
})

it('gives the place of a ticket that serves nobody any more to the next one', async () => {
  const { service, admission, server } = await aService()
  const { id } = await service.create(policy)
  const [place] = server.routes
  admission.live.delete(id)
  server.createRelayRoute.mockImplementationOnce(async () => {
    expect(server.routes).not.toContain(place)
    throw new ApiRequestError(429, { error: 'too_many_routes' })
  })
  // The code also vouches for the check inside the mock. If that threw, `routes.create` would turn
  // it into `relay_unreachable`.
  await expect(service.create(policy)).rejects.toMatchObject({ code: 'ticket_limit' })
  expect(admission.revoke).not.toHaveBeenCalled()
})

it('judges a ticket for the browser by its own admission, and ends it once its session is forgotten', async () => {
  takeTheClock()
  const browser = anAdmission()
  browser.answer.mockImplementation((_request, response) => response.end('a page'))
  const { service, relay, admission, call, copied } = await aService({ browser })
  const key = await service.create(policy)
  const { id } = await service.createBrowserTicket({ site: 'shop.example' })
  expect(await textOf(await call())).toBe('a page')
  expect(await textOf(await call(copied[0]))).toBe('hello')
  expect(browser.answer).toHaveBeenCalledOnce()

  await expect.poll(() => relay.free).toHaveLength(2)
  // A suspended ticket for a key stays in sight, with the reason.
  for (const { live } of [admission, browser]) live.clear()
  // Neither admission knows its ticket now, yet `tendLines` ends only the browser's. The other one
  // still gets its free line.
  await vi.advanceTimersByTimeAsync(15 * SECOND)
  await expect.poll(() => service.relayState(id)).toBe('ended')
  // Its next line may still have been on its way as the time passed.
  await expect.poll(() => service.relayState(key.id)).toBe('connected')
})

it('has no ticket for the browser without one', async () => {
  const { service } = await aService()
  await expect(service.createBrowserTicket({})).rejects.toMatchObject({ code: 'browser_off', status: 404 })
})

it.each([undefined, 'Relay.example', 'relay.example:0443'])('makes no ticket for the relay %s', async (relayHost) => {
  const { service, admission } = await aService({ relayHost })
  await expect(service.create(policy)).rejects.toMatchObject({ code: 'relay_not_configured', status: 503 })
  // The address is checked before `register`, so there is nothing to undo.
  expect(admission.register).not.toHaveBeenCalled()
})

it('revokes the one ticket that is named, and ends everything with the app', async () => {
  const { service, admission, server } = await aService()
  const [one, two] = [await service.create(policy), await service.create(policy)]
  service.revoke(one!.id)
  expect([one, two].map((ticket) => service.relayState(ticket!.id))).toEqual(['ended', 'connected'])
  service.close()
  expect([service.liveCount(), admission.endAll.mock.calls]).toEqual([0, [['quit']]])
  await expect.poll(() => server.routes.size).toBe(0)
  await expect(service.create(policy)).rejects.toMatchObject({ code: 'gateway_closed' })
})

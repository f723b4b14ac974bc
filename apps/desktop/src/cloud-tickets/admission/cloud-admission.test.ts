/*
 * Follows a cloud ticket from its issue to its end: what its owner sees of it, when it may be
 * used, and when none is issued. Most tests issue tickets through a shared setup, change the
 * vault, the clock, the key's data or the disk, and then ask the admission what is left. Where
 * limits matter, the rows of the budget ledger are read as well.
 */
import { expect, it, vi } from 'vitest'
import { createAsyncGatewayBudgetLedger } from '../../gateway/budget/budget-ledger.ts'
import { createKeyGateway } from '../../gateway/key-gateway.ts'
import { aSlowDisk, rowsInMemory } from '../../gateway/test/a-gateway.ts'
import { createCloudAdmission } from './cloud-admission.ts'
import { aCloudAdmission, aPolicy, TO_OPENAI } from './test/a-cloud-admission.ts'

it('issues a ticket, and shows it to its owner without its bearer', async () => {
  const { admission, gateway, stops, issue } = await aCloudAdmission()
  const { id, bearer, epoch, expiresAt } = await issue()
  expect([epoch, bearer]).toEqual([stops.count, expect.stringMatching(/^[\w-]{43}$/)])
  // The policy and the view have different names for the two limits. The rest of the policy shows
  // up unchanged.
  const { dailyCents: dailyLimitCents, lifetimeCents: lifetimeLimitCents, ...policy } = aPolicy('openai')
  const view = {
    ...policy,
    ...{ id, kind: 'cloud', dailyLimitCents, lifetimeLimitCents, createdAt: expect.any(Number), expiresAt },
    ...{ revoked: false, revokedAt: null, suspended: null, spentTodayNanos: 0, spentTotalNanos: 0 },
  }
  // The comparison is with the whole view, so a bearer in it would fail here.
  expect(admission.get(id)).toEqual(view)
  expect([admission.tickets('ada'), admission.tickets('grace')]).toEqual([[view], []])
  expect([admission.ownedBy(id), admission.liveCount(), admission.inFlight()]).toEqual(['ada', 1, 0])
  expect(gateway.cloud).toBe(admission)
  expect(gateway.apps()).toEqual([])
  expect([admission.get('other'), admission.ownedBy('other'), admission.revoke('other')]).toEqual([null, null, false])
})

it('lets the key be used only for the provider and item of a ticket that lives', async () => {
  const clock = vi.fn(Date.now)
  const { admission, issue } = await aCloudAdmission({ clock })
  const [{ id, expiresAt }, other] = [await issue(), await issue()]
  const isLive = (provider: string, item: string) => admission.isLive(id, provider, item)
  expect([isLive('openai', 'item-1'), isLive('anthropic', 'item-1'), isLive('openai', 'item-2')]).toEqual([
    true,
    false,
    false,
  ])
  admission.revoke(other.id)
  // Without a provider and an item, only the state of the ticket counts.
  expect([admission.isLive(other.id), admission.isLive('none')]).toEqual([false, false])
  // A ticket has ended at the very moment of expiresAt, not just after it.
  clock.mockReturnValue(expiresAt)
  expect([isLive('openai', 'item-1'), admission.liveCount()]).toEqual([false, 0])
})

it.each<[string, object, string]>([
  ['refills', { limit_reset: 'daily' }, 'openrouter_key_resets'],
  ['says nothing', { usage: null }, 'openrouter_key_unreadable'],
])('issues no ticket for a key of OpenRouter that %s, and leaves nothing behind', async (_what, changes, code) => {
  // The key is checked only after the ticket is recorded and its limits are written, so a refusal
  // has to take both back. The rows are read directly to see that.
  const transact = vi.fn(rowsInMemory())
  const { admission, keyInfo, issue } = await aCloudAdmission({
    budgetLedger: createAsyncGatewayBudgetLedger({ transact }),
  })
  Object.assign(keyInfo, changes)
  await expect(issue('openrouter')).rejects.toMatchObject({ status: 403, code })
  expect(admission.tickets('ada')).toEqual([])
  let rows: unknown[] = []
  await transact((stored) => (rows = stored))
  expect(rows).toEqual([])
})

it('issues one ticket at a time for a key of OpenRouter, since what the other spends would suspend it', async () => {
  const { admission, issue } = await aCloudAdmission()
  // Both wait for the stop epoch. After that, the look for a rival and the adding of the record
  // happen without a pause, so the second finds the first although its key is still being checked.
  const [issued, refused] = await Promise.allSettled([issue('openrouter'), issue('openrouter')])
  expect(refused).toMatchObject({ reason: { status: 409, code: 'openrouter_key_in_use' } })
  await issue('openrouter', { itemId: 'item-2' })
  // An ended ticket no longer holds the key, so the same item can be used again.
  admission.revoke(issued.status === 'fulfilled' ? issued.value.id : '')
  await issue('openrouter')
})

it('issues no ticket while nobody can say whether all agents are stopped', async () => {
  const { admission, fresh, issue } = await aCloudAdmission()
  fresh.mockRejectedValueOnce(new Error('offline'))
  await expect(issue()).rejects.toMatchObject({ status: 503, code: 'stop_epoch_unavailable' })
  // An answer that is no whole number is refused like no answer at all.
  fresh.mockResolvedValueOnce(Number.NaN)
  await expect(issue()).rejects.toMatchObject({ status: 503, code: 'stop_epoch_unavailable' })
  expect(admission.tickets('ada')).toEqual([])
})

it.each<[string, (setup: Awaited<ReturnType<typeof aCloudAdmission>>) => unknown, string]>([
  ['the vault is locked', ({ vault }) => vault.lock(), 'vault_locked'],
  ['all tickets end', ({ admission }) => admission.endAll('stop_all'), 'cloud_ticket_refused'],
])('issues no ticket when %s meanwhile', async (_what, happen, code) => {
  const disk = aSlowDisk()
  const setup = await aCloudAdmission({ budgetLedger: createAsyncGatewayBudgetLedger(disk) })
  // Holds up the writing of the limits. The ticket is on record by then but not yet handed out,
  // and in that gap the owner acts. Issuing looks at the session and at the ticket again after the
  // write, and removes the record.
  const goOn = disk.holdUp()
  const issuing = setup.issue()
  await expect.poll(() => setup.admission.tickets('ada')).toHaveLength(1)
  happen(setup)
  goOn()
  await expect(issuing).rejects.toMatchObject({ code })
  expect(setup.admission.tickets('ada')).toEqual([])
})

it('has 32 tickets at most, and forgets ended ones first', async () => {
  const { admission, issue } = await aCloudAdmission()
  // Room is checked again after the stop epoch is read, since requests that come together can all
  // find room the first time.
  const issued = await Promise.allSettled(Array.from({ length: 34 }, () => issue()))
  const refused = issued.filter(({ status }) => status === 'rejected')
  expect(refused).toMatchObject([{ reason: { status: 429, code: 'ticket_limit' } }, { reason: {} }])
  const { id } = admission.tickets('ada')[0]!
  admission.revoke(id)
  // An ended ticket can still be looked up until the next one is issued and needs its place.
  expect(admission.get(id)).toMatchObject({ revoked: true, revokedAt: expect.any(Number) })
  await issue()
  expect([admission.get(id), admission.liveCount()]).toEqual([null, 32])
})

it('takes back the limits of a ticket that nobody got, but not of one that was used or kept', async () => {
  const transact = rowsInMemory()
  const { admission, issue } = await aCloudAdmission({ budgetLedger: createAsyncGatewayBudgetLedger({ transact }) })
  const [unused, used, kept] = [await issue(), await issue(), await issue()]
  await (await used.send(TO_OPENAI)).text()
  // Settling takes the ticket off the list of those nobody has got, so discard ends it but leaves
  // its limits alone. The used one isn't settled here: for that one the ledger itself has to keep
  // the rows.
  admission.settle(kept.id)
  for (const { id } of [unused, used, kept]) expect(await admission.discard(id)).toBe(true)
  expect(admission.liveCount()).toBe(0)
  const left = new Set<unknown>()
  await transact((stored) => {
    for (const row of stored) left.add((row as { ticketId: string }).ticketId)
    return stored
  })
  expect(left).toEqual(new Set([used.id, kept.id]))
})

it('ends the tickets of an owner when another one unlocks the vault', async () => {
  const { admission, vault, issue } = await aCloudAdmission()
  const ticket = await issue()
  vault.lock()
  vault.unlock('grace')
  // Resuming compares owners. A ticket of the same owner would go on in the new session, but Ada's
  // ends because Grace is there now.
  admission.resume()
  expect((await ticket.send(TO_OPENAI)).status).toBe(401)
  expect(ticket.view().revoked).toBe(true)
})

it('needs somebody who knows whether all agents are stopped', () => {
  const makeCloudAdmission = (parts: object) => createCloudAdmission(parts as never)
  // It fails when the gateway is made, not when the first ticket is asked for.
  expect(() => createKeyGateway({ makeCloudAdmission })).toThrow('A stop-epoch reader is required for cloud tickets')
  expect(createKeyGateway().cloud).toBe(null)
})

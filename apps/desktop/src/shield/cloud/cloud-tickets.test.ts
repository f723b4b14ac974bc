/*
 * Follows cloud tickets from their creation to their end, through a desktop host and a started
 * account server. A test usually takes a shield whose owner has chosen a key, makes a ticket, and
 * then calls as the agent to see whether it still works, while apps() shows what the owner is
 * told. Locks, sign-outs, restarts and failed writes are put in between. Time is the server's
 * clock, which the tests share and only move forward.
 */
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { CloudTicketRequest } from '@orvane-tavra/desktop-bridge'
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import type { Sender } from '../../runtime/desktop-runtime.ts'
import { createShieldGatewayHost } from '../shield-gateway-host.ts'
import { aCloudShield, REQUEST } from './test/a-cloud-shield.ts'

let server: Awaited<ReturnType<typeof startAccountServer>>
beforeAll(async () => {
  server = await startAccountServer({ NODE_ENV: 'test', TAVRA_CLOUD_TICKETS: '1' })
})
afterAll(() => server.stop())
// So much time passes that no rate limit of an earlier test still holds.
beforeEach(() => server.clock.advance(15 * 60_000))

/** The owner has chosen a key of OpenAI's. */
async function aShieldWithKey(changes?: Parameters<typeof aCloudShield>[1]) {
  const desktop = await aCloudShield(server, changes)
  const openai = await desktop.addKey('openai')
  // Adding a key isn't enough. Until one is chosen for the provider, a ticket is refused.
  await desktop.shield.setProviderKey('openai', openai)
  return { ...desktop, openai }
}

const DAY_MS = 24 * 60 * 60 * 1000
/**
 * Counts from the clock as it stands at the call. After one day has passed, inDays(6) is the
 * moment that was inDays(7) before.
 */
const inDays = (days: number) => new Date(server.clock.now() + days * DAY_MS).toISOString()

it('lets an agent elsewhere use a key until its owner revokes the ticket, which the page never sees', async () => {
  const { shield, copied, openai, callAsAgent } = await aShieldWithKey()
  expect(await shield.status()).toMatchObject({ cloudTickets: true })
  const made = await shield.createCloudTicket(REQUEST)
  expect(made).toEqual({ id: expect.any(String), copied: true, expiresAt: inDays(7) })
  // The ticket's text goes out by copying alone, and the result says only that this was done.
  expect(copied).toHaveLength(1)
  expect(await callAsAgent()).toMatchObject({ status: 200 })

  // The call may be recorded a little after the agent has its answer, so this waits for it.
  await expect
    .poll(shield.activity)
    .toMatchObject([{ app: 'cloud', ticketId: made.id, provider: 'openai', result: 'ok' }])
  const [call] = await shield.activity()
  // There has been a single call, so today's spending and the total are both its cost.
  const spent = { spentToday: call!.costUsd, spentTotal: call!.costUsd }
  const ticket = {
    id: made.id,
    app: 'cloud',
    kind: 'cloud',
    label: 'Night build',
    provider: 'openai',
    models: REQUEST.models,
    items: { openai },
    rules: { openai: 'allowed' },
    dailyCap: REQUEST.dailyCap,
    lifetimeCap: REQUEST.lifetimeCap,
    noPaidDefaultsConfirmed: false,
    suspended: null,
    expiresAt: inDays(7),
    endedEarly: false,
    ...spent,
  }
  expect(call!.costUsd).toBeGreaterThan(0)
  expect(await shield.apps()).toEqual([{ ...ticket, relay: 'connected', revokedAt: null }])
  // The secret part is what follows the last colon of the copied text. It must not turn up in
  // anything the page receives.
  const bearer = copied[0]!.split(':').at(-1)!
  expect(JSON.stringify([made, await shield.apps(), await shield.activity()])).not.toContain(bearer)

  expect(await shield.revoke(made.id)).toBe(true)
  expect(await callAsAgent()).toBeNull()
  server.clock.advance(DAY_MS)
  // A day later, the revocation lies one day back, and the expiry is still the one first promised:
  // revoking doesn't shorten it.
  expect(await shield.apps()).toMatchObject([{ relay: 'ended', revokedAt: inDays(-1), expiresAt: inDays(6) }])
})

it('stops cloud tickets alone while the file is damaged that only they need', async () => {
  const { shield, options, copied, addKey, callAsOpenCode } = await aCloudShield(server)
  const file = join(options.dataDir, 'shield-cloud-install.json')
  await mkdir(options.dataDir)
  // A lone bracket isn't valid JSON, so the file exists but can't be read.
  await writeFile(file, '[')
  await shield.setProviderKey('openai', await addKey('openai'))
  await shield.connect({ app: 'opencode' })
  // An app on this computer doesn't need that file and must go on working.
  expect((await callAsOpenCode()).status).toBe(200)
  await expect(shield.createCloudTicket(REQUEST)).rejects.toThrow('delete shield-cloud-install.json in its folder')
  // The refusal comes before anything is copied, and the damaged file is left as it was for the
  // owner to delete.
  expect([copied, await readFile(file, 'utf8')]).toEqual([[], '['])
  await rm(file)
  // Deleting the file is enough: the same shield makes a ticket without a restart.
  expect(await shield.createCloudTicket(REQUEST)).toMatchObject({ copied: true })
})

it('pauses tickets at a lock, and goes on with them after the unlock', async () => {
  const { shield, host, callAsAgent } = await aShieldWithKey()
  const { id } = await shield.createCloudTicket(REQUEST)
  await host.lock()
  expect(await callAsAgent()).toBeNull()
  await shield.unlock()
  // The connection needs a moment after the unlock, and calls until then may get no answer.
  await expect.poll(() => callAsAgent()).toMatchObject({ status: 200 })
  // The pause neither ends the ticket nor moves its expiry.
  expect(await shield.apps()).toMatchObject([{ id, endedEarly: false, expiresAt: inDays(7) }])
})

it('revokes a ticket also while locked', async () => {
  const { shield, host, callAsAgent } = await aShieldWithKey()
  const { id } = await shield.createCloudTicket(REQUEST)
  await host.lock()
  // Revoking asks for no unlock, so an owner can stop an agent at once.
  await shield.revoke(id)
  await shield.unlock()
  // The clock hasn't moved since, so the revocation is dated now, not at the unlock.
  expect(await shield.apps()).toMatchObject([{ id, relay: 'ended', revokedAt: inDays(0) }])
  expect(await callAsAgent()).toBeNull()
})

it('shows a ticket as ended that a restart has ended, without a day on which it did', async () => {
  const { shield, host, options, owner } = await aShieldWithKey()
  const { id } = await shield.createCloudTicket(REQUEST)
  await host.endCloud('quit')
  await host.close()
  // The second host has the same options, so it finds the stored ticket, but nothing is left that
  // would admit it.
  const next = createShieldGatewayHost({
    ...options,
    isUnlockSender: () => true,
    // next is named inside its own declaration. That works because the prompt runs only at the
    // unlock below.
    promptUnlock: async () => void (await next.dispatchUnlock({} as Sender, 'signIn', { ...owner.credentials })),
  })
  onTestFinished(() => next.close())
  await next.contract.unlock()
  // When the ticket ended isn't stored, so the view takes the earlier of its expiry and now. Right
  // after the restart that is now, seven days early. Eight days on it is the expiry, one day back,
  // and the ticket no longer counts as ended early.
  const ended = { id, relay: 'ended', suspended: null, revokedAt: null, endedEarly: true, expiresAt: inDays(0) }
  expect(await next.contract.apps()).toMatchObject([ended])
  server.clock.advance(8 * DAY_MS)
  expect(await next.contract.apps()).toMatchObject([{ ...ended, endedEarly: false, expiresAt: inDays(-1) }])
})

it('ends every ticket at a sign-out', async () => {
  const { shield, host, callAsAgent } = await aShieldWithKey()
  await shield.createCloudTicket(REQUEST)
  expect(await host.endCloud('sign_out')).toBe(true)
  host.lock()
  await shield.unlock()
  // A sign-out ends the ticket before its time, but revokedAt stays null, since that is kept for
  // what the owner has revoked.
  expect(await shield.apps()).toMatchObject([{ relay: 'ended', revokedAt: null, endedEarly: true }])
  expect(await callAsAgent()).toBeNull()
})

it('calls no ticket revoked that has expired', async () => {
  const { shield, host } = await aShieldWithKey()
  await shield.createCloudTicket(REQUEST)
  // Exactly at its expiry a ticket has ended, and not early: the view counts that very millisecond
  // as over.
  server.clock.advance(7 * DAY_MS)
  await host.endCloud('expired')
  expect(await shield.apps()).toMatchObject([{ relay: 'ended', revokedAt: null, endedEarly: false }])
})

it('takes a ticket back that can’t be shown to its owner', async () => {
  const { shield, steps, copied, callAsAgent } = await aShieldWithKey()
  // Makes storing the ticket fail. By then its text has been copied, so the ticket itself has to
  // be taken back.
  steps.writeSettings = (run) => run('full')
  await expect(shield.createCloudTicket(REQUEST)).rejects.toThrow(new Error("Shield couldn't do that."))
  expect(copied).toHaveLength(1)
  expect(await callAsAgent()).toBeNull()
  expect(await shield.apps()).toEqual([])
})

it('makes no ticket that a lock has overtaken', async () => {
  const { shield, host, steps, callAsAgent } = await aShieldWithKey()
  const { writeSettings } = steps
  steps.writeSettings = (run) => {
    // Put back first, so that only this one write is disturbed and later ones work again.
    steps.writeSettings = writeSettings
    host.lock()
    return run('full')
  }
  // The write fails as well, but the owner is told of the lock, which explains more than the
  // failed write would.
  await expect(shield.createCloudTicket(REQUEST)).rejects.toThrow(new Error('Unlock Tavra first.'))
  await shield.unlock()
  expect(await callAsAgent()).toBeNull()
})

it('makes tickets only within the limits that their owner can choose', async () => {
  const { shield, copied } = await aShieldWithKey()
  const limit = (amount: unknown) => ({ kind: 'usd', amount }) as CloudTicketRequest['dailyCap']
  // "constructor" is a name that every plain object inherits, so it tells whether the provider is
  // looked up among the real ones. For Anthropic no key has been chosen. The amounts and the days
  // lie just outside what is allowed.
  const cases: [unknown, string][] = [
    [null, "That isn't a valid cloud ticket."],
    [{ ...REQUEST, provider: 'constructor' }, "That isn't a valid cloud ticket."],
    [{ ...REQUEST, routes: ['openai/embeddings'] }, "That isn't a valid cloud ticket."],
    [{ ...REQUEST, provider: 'anthropic' }, 'Choose a provider key first: paste one or pick one from your vault.'],
    [{ ...REQUEST, dailyCap: limit(0.015) }, 'Choose a daily limit in whole cents, from $0.01 to $1000.'],
    [{ ...REQUEST, lifetimeCap: limit(1000.01) }, 'Choose a total limit in whole cents, from $0.01 to $1000.'],
    [{ ...REQUEST, dailyCap: limit(20.01) }, "The daily limit can't be more than the total limit."],
    [{ ...REQUEST, expiresInDays: 31 }, 'A cloud ticket lasts from 1 to 30 days.'],
    [{ ...REQUEST, label: 'n'.repeat(61) }, 'Give the ticket a name of up to 60 characters.'],
    [
      { ...REQUEST, models: ['a-model-without-a-price'] },
      "Tavra can't price one of those models, so it can't go on a ticket.",
    ],
  ]
  for (const [request, sentence] of cases) {
    await expect(shield.createCloudTicket(request as never), sentence).rejects.toThrow(new Error(sentence))
  }
  // None of the refusals may come after the text has been copied.
  expect(copied).toEqual([])
  // The other side of those limits: 60 letters once the spaces are trimmed, 30 days, and one route
  // out of the two that OpenAI has. This must pass.
  await shield.createCloudTicket({
    ...REQUEST,
    label: ` ${'n'.repeat(60)} `,
    expiresInDays: 30,
    routes: ['openai/responses'],
  })
})

it('offers none with a vault server of this computer, and hides those that there are', async () => {
  // A mock, so that the answer can change after a ticket has been made.
  const allowed = vi.fn(() => true)
  const { shield } = await aShieldWithKey({ allowed })
  await shield.createCloudTicket(REQUEST)
  allowed.mockReturnValue(false)
  expect(await shield.apps()).toEqual([])
  // The field is left out altogether, not set to false, because the status adds it only when
  // tickets are offered.
  expect(await shield.status()).not.toHaveProperty('cloudTickets')
  await expect(shield.createCloudTicket(REQUEST)).rejects.toThrow(
    new Error("Cloud tickets aren't offered on a local server. Switch to the Orvane server to use them."),
  )
})

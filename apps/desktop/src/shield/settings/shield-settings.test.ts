/*
 * Runs the settings against a real file, which each test gets anew from someSettings. Time stands
 * still at NOW, and a cloud ticket counts as live when its id starts with "live", so the tests
 * decide by fields and names which tickets can still be used. They cover separate owners, failed
 * changes, an older form of the file, and what is dropped first when tickets or flow policies
 * outgrow their limits.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createDurableRowsStore } from '@orvane-tavra/durable-rows'
import { expect, it } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import { createShieldSettings, type StoredCloudTicket, type StoredTicket } from './shield-settings.ts'

const NOW = Date.parse('2027-03-01T12:00:00.000Z')
const NOTHING_SET = { providerKeys: {}, tickets: [], flowPolicies: {} }

async function someSettings() {
  const file = join(await aFolder(), 'shield-settings.json')
  const store = createDurableRowsStore({ file })
  const isCloudTicketLive = (id: string) => id.startsWith('live')
  const settings = createShieldSettings({ store, clock: () => NOW, isCloudTicketLive })
  return { file, ...settings }
}

function aTicket(id: string, changes: Partial<StoredTicket> = {}): StoredTicket {
  const dailyCap = { kind: 'usd', amount: 5 } as const
  // One millisecond after the fixed clock is enough to be unexpired. A ticket with expiresAt at
  // NOW itself counts as over.
  const times = { createdAt: NOW, expiresAt: NOW + 1, endedAt: null, revokedAt: null }
  return { id, app: 'codex', providers: ['openai'], items: { openai: 'key' }, dailyCap, ...times, ...changes }
}

function aCloudTicket(id: string): StoredCloudTicket {
  const terms = { label: id, provider: 'openai', items: { openai: 'key' }, models: ['gpt-5'] } as const
  const limits = { dailyCents: 100, lifetimeCents: 2000, noPaidDefaultsConfirmed: false }
  const times = { createdAt: NOW, expiresAt: NOW + 1, endedAt: null, revokedAt: null }
  // The const assertion makes the list of models readonly, so a mutable copy is handed over.
  return { id, kind: 'cloud', ...terms, models: [...terms.models], ...limits, ...times }
}

it('keeps owners apart, and only what has been changed through it', async () => {
  const { readOwner, changeOwner } = await someSettings()
  const answer = await changeOwner('ada', ({ providerKeys }) => {
    Object.assign(providerKeys, { openai: 'key' })
    return 'done'
  })
  expect(answer).toBe('done')
  const ada = await readOwner('ada')
  // Changes only what was read. The last read of ada must still show "key", so a result has no tie
  // to what is stored.
  Object.assign(ada.providerKeys, { openai: 'another' })
  const refusal = new Error('no room')
  const refused = changeOwner('ada', (stored) => {
    // Changed before the throw, to show that a failing change is dropped as a whole. The caller
    // gets the very same error object.
    stored.providerKeys = {}
    throw refusal
  })
  await expect(refused).rejects.toBe(refusal)
  expect(await readOwner('ada')).toEqual({ ...NOTHING_SET, providerKeys: { openai: 'key' } })
  expect(await readOwner('ben')).toEqual(NOTHING_SET)
})

it('takes up a cap from before there were any in dollars', async () => {
  const { file, readOwner, changeOwner } = await someSettings()
  // Takes the cap out, so that the file can be written in the older form, with a plain number of
  // requests a day.
  const { dailyCap: _, ...ticket } = aTicket('old')
  await writeFile(
    file,
    JSON.stringify([{ ...NOTHING_SET, ownerId: 'ada', tickets: [{ ...ticket, dailyRequests: 70 }] }]),
  )
  const cap = { kind: 'requests', amount: 70 }
  expect((await readOwner('ada')).tickets).toEqual([{ ...ticket, dailyCap: cap }])
  // A change that does nothing still writes the file, now with the cap in its new form.
  await changeOwner('ada', () => {})
  expect(JSON.parse(await readFile(file, 'utf8'))).toMatchObject([{ tickets: [{ dailyCap: cap }] }])
})

it('has room for 32 tickets, and lets those go first that no app can use any more', async () => {
  const { readOwner, changeOwner } = await someSettings()
  // The three ways in which a ticket can be over: revoked, ended, or expiring at this very moment.
  const ended = [{ revokedAt: NOW }, { endedAt: NOW }, { expiresAt: NOW }].map((end, place) =>
    aTicket(`ended-${place}`, end),
  )
  const live = Array.from({ length: 31 }, (_, place) => aTicket(`live-${place}`))
  await changeOwner('ada', (stored) => {
    stored.tickets = [...live, ...ended]
    stored.flowPolicies = Object.fromEntries(
      ['ended-0', 'ended-2', 'live-0'].map((id) => [id, { strict: true, allowedProviders: [], revision: 1 }]),
    )
  })
  const ids = async () => (await readOwner('ada')).tickets.map(({ id }) => id)
  // 31 live and 3 ended tickets make 34, two too many. The ended ones go in their order, so
  // ended-2 is still there.
  expect(await ids()).toEqual([...live.map(({ id }) => id), 'ended-2'])

  await changeOwner('ada', ({ tickets }) => void tickets.push(aTicket('new-0'), aTicket('new-1')))
  // Again 34 for 32 places. First ended-2 goes, then live-0: with no ended ticket left, the oldest
  // app ticket has to give way although it's live.
  expect(await ids()).toEqual([...live.slice(1).map(({ id }) => id), 'new-0', 'new-1'])
})

it('keeps the ticket of an agent elsewhere for as long as it can be used', async () => {
  const { readOwner, changeOwner, assertRoom } = await someSettings()
  const ofApps = [aTicket('connected'), aTicket('locked out', { endedAt: NOW })]
  // Two app tickets and 30 cloud tickets fill all 32 places. Only the cloud ticket called "ended"
  // isn't live; its fields are like those of the others.
  const ofCloud = [aCloudTicket('ended'), ...Array.from({ length: 29 }, (_, place) => aCloudTicket(`live-${place}`))]
  const add = (id: string) => changeOwner('ada', ({ tickets }) => void tickets.push(aCloudTicket(id)))
  const ids = async () => (await readOwner('ada')).tickets.map(({ id }) => id)
  await changeOwner('ada', (stored) => {
    stored.tickets = [...ofApps, ...ofCloud]
  })
  await add('live-30')
  // The app's access can be renewed, so its ticket stays.
  expect(await ids()).toEqual(['connected', 'locked out', ...ofCloud.slice(1).map(({ id }) => id), 'live-30'])
  const { tickets } = await readOwner('ada')
  // Stricter than storing: assertRoom already refuses here, while changeOwner can still make room
  // by dropping app tickets, as the next two additions show.
  expect(() => assertRoom(tickets)).toThrow('Too many tickets are live.')

  await add('live-31')
  await add('live-32')
  // By now live-31 and live-32 have taken the places of the two app tickets. All 32 are live cloud
  // tickets, none of which may be dropped, so the addition itself fails.
  await expect(add('live-33')).rejects.toThrow('Too many tickets are live. Revoke or disconnect one first.')
  expect(await ids()).toHaveLength(32)
  // A revoked ticket makes room even though its id still starts with "live".
  await changeOwner('ada', ({ tickets }) => Object.assign(tickets[7]!, { revokedAt: NOW }))
  assertRoom((await readOwner('ada')).tickets)
})

it('forgets the oldest flow policies of connections that are gone, or else the file would fill up', async () => {
  const { readOwner, changeOwner } = await someSettings()
  const policy = { strict: true, allowedProviders: [], revision: 1 }
  const old = Array.from({ length: 40 }, (_, place) => `gone-${place}`)
  await changeOwner('ada', ({ tickets, flowPolicies }) => {
    tickets.push(aTicket('connected'))
    Object.assign(flowPolicies, Object.fromEntries(['connected', ...old].map((id) => [id, policy])))
  })
  // Of the 40 policies without a ticket, the newest 32 stay, gone-8 to gone-39. The policy of the
  // connected ticket comes on top of those and is kept, although it is the oldest.
  expect(Object.keys((await readOwner('ada')).flowPolicies)).toEqual(['connected', ...old.slice(-32)])
})

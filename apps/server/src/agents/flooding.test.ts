/** How much an account can add to the database beside its vaults, through every route that leaves rows for good. */
import { randomUUID } from 'node:crypto'
import type { ExecutionReceipt } from '@orvane-tavra/agent-broker'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { query } from '../database/query.ts'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { aGrantRequest, aPublicKeyRecord } from './machines/test/ada-with-machines.ts'
import { type Agent, startAgentServer } from './test/agent-server.ts'
import { anApproval, anAuditEvent, aReservationRequest } from './test/records.ts'
import { aUseOf } from './uses/test/ada-with-agents.ts'

/**
 * Compared as a whole, message included. flood stops at any 429, so this is what tells the daily
 * limit from another one.
 */
const REFUSED = {
  status: 429,
  body: {
    version: 1,
    error: 'rate_limited',
    message: 'Too much was stored for the agents of this account within a day. Try again in a few minutes.',
  },
}
/** In bytes: half of what the account can store in its vaults. */
const A_DAY = 250_000
/** Each of them takes more than a thousandth of that. */
const MOST_REQUESTS = 1000

let server: Awaited<ReturnType<typeof startAgentServer>>
let bot: Agent
beforeEach(async () => {
  // Half a megabyte makes A_DAY its half, 250,000 bytes, which is small enough to fill within
  // MOST_REQUESTS.
  server = await startAgentServer({}, { store: new CiphertextStore(undefined, undefined, { maxMegabytes: 0.5 }) })
  // These limits, like maxUses in anAgent and dailyLimit in aMachine, are set far above what a
  // test sends, so that none of them refuses before the limit on storage does.
  const limits = { version: 1, dailySpendLimitCents: 1_000_000, agentUsesPerMinute: 10_000 }
  server.store.accountGrantCaps.setLimits(server.accountId, limits)
  bot = anAgent('bot')
})
afterEach(() => server.stop())

const anAgent = (name: string) => server.anAgent(name, { maxUses: 1_000_000 })
const asOwner = (method: string, path: string, body: object) => server.send(server.sessionToken, method, path, body)
const grantOf = ({ grantId }: Agent) => server.store.getAgentGrant(server.accountId, grantId)!
const use = (agent: Agent) => server.send(agent.credential, 'POST', '/api/agent/v1/use', aUseOf(grantOf(agent)))
const report = (agent: Agent, handle: string) =>
  server.send(agent.credential, 'POST', `/api/agent/v1/use/${handle}/result`, { version: 1, status: 'succeeded' })

/**
 * Returns a refused use as it is, so that flood sees its 429. Otherwise the answer is that of the
 * report.
 */
async function useAndReport(agent: Agent) {
  const used = await use(agent)
  return used.status === 200 ? report(agent, used.body.handle) : used
}

async function enrolMachine() {
  const publicKeyRecord = aPublicKeyRecord({ ownerUserId: server.accountId })
  return asOwner('POST', '/api/machines', { environment: 'build', label: 'Build', publicKeyRecord })
}

/**
 * Enrols one machine and gives it a grant, then returns the function that sends its uses. The
 * preparation happens once, and flood repeats the use alone.
 */
async function aMachine() {
  const { machineUid, token } = (await enrolMachine()).body
  const grant = { ...aGrantRequest(machineUid, { ownerUserId: server.accountId }), dailyLimit: 1_000_000 }
  await asOwner('PUT', `/api/machines/${machineUid}/grants/login-1`, grant)
  return () => server.send(token, 'POST', '/api/machine/v1/use', { itemId: 'login-1', runId: randomUUID() })
}

/** Sends one request after another until one is refused as too much, and returns that answer. */
async function flood(send: () => Promise<{ status: number; body: unknown }>) {
  for (let sent = 0; sent < MOST_REQUESTS; sent++) {
    const answer = await send()
    if (answer.status === 429) return answer
  }
  // This throws, so flood can't end quietly without a refusal.
  return expect.fail('nothing was refused')
}

/**
 * Counts pages of 4096 bytes, the default size in SQLite. Indexes and partly filled pages are
 * included, so the result is more than the records alone.
 */
function databaseSize() {
  const pages = query<{ page_count: number }>(server.store.db, 'PRAGMA page_count').get()!.page_count
  return 4096 * pages
}

describe('is refused once the account has added as much as it may in a day:', () => {
  // Each row has a function that prepares and returns the one that sends. The table is built
  // before beforeEach has run, when server and bot aren't set yet, so nothing may use them until
  // prepare is called.
  it.each([
    ['a use', () => () => useAndReport(bot)],
    [
      'a request to the owner',
      () => () => {
        const record = server.aRequestOf(bot, { runId: randomUUID() })
        return server.send(bot.credential, 'POST', '/api/agent/approvals', { record })
      },
    ],
    ['a use by a machine', aMachine],
    [
      'an event that an older client writes',
      () => () => {
        const record = anAuditEvent({ id: randomUUID(), ownerUserId: server.accountId })
        return asOwner('POST', '/api/agent/audit', { record })
      },
    ],
    [
      'a receipt that an older client writes',
      () => () => asOwner('POST', '/api/agent/receipts', { record: aReceipt() }),
    ],
    [
      'a request that an older client writes',
      () => async () => {
        const record = anApproval({ ...server.aRequestOf(bot), id: randomUUID(), runId: randomUUID() })
        const asked = await asOwner('POST', '/api/agent/approvals', { record })
        // Only so many can wait.
        await asOwner('PUT', `/api/agent/approvals/${record.id}`, { decision: 'deny' })
        // The answer to the request counts, not that to the decision, so a refusal reaches flood.
        return asked
      },
    ],
    [
      'a version of a passport',
      () => {
        let baseVersion = 0
        return () => {
          const rule = { targetType: 'item', targetId: 'login-1', operation: 'USE', mode: 'never' }
          // The rule is there in every other version: base 0 sends it, base 1 sends no rows, base
          // 2 sends it again. So each version differs from the one before. The counter goes up
          // afterwards, in the body of the request.
          const rows = baseVersion % 2 ? [] : [rule]
          return asOwner('POST', `/api/agent/v1/passports/${bot.agentUid}`, {
            version: 1,
            baseVersion: baseVersion++,
            rows,
          })
        }
      },
    ],
    [
      'a credential',
      () => () => {
        const asked = { version: 1, agentId: randomUUID(), label: 'Laptop', channel: 'cli' }
        return asOwner('POST', '/api/agent/v1/credentials', asked)
      },
    ],
    ['a machine', () => enrolMachine],
  ])('%s', async (_what, prepare) => {
    // Comes before the first measurement, so what the preparation stores isn't counted as growth.
    const send = await prepare()
    const before = databaseSize()
    expect(await flood(send)).toEqual(REFUSED)
    // As much again is there for the others.
    expect(databaseSize() - before).toBeLessThan(1.5 * A_DAY)
  })
})

it('only whoever floods is stopped, can still report what it had begun, and the owner reads of it', async () => {
  // Begun before the flood and reported after it: the report has to be accepted although new uses
  // of the same agent are refused.
  const begun = (await use(bot)).body.handle
  await flood(() => useAndReport(bot))
  expect(await use(bot)).toEqual(REFUSED)
  expect(await report(bot, begun)).toMatchObject({ status: 201 })

  // The other agent belongs to the same account, so the refusal must not hold for the account as a
  // whole. The owner can still revoke a grant too.
  expect(await useAndReport(anAgent('other'))).toMatchObject({ status: 201 })
  expect(await asOwner('POST', `/api/agent/grants/${bot.grantId}/revoke`, {})).toMatchObject({ status: 200 })
  // Two uses of bot were refused, the one that ended the flood and the one after it, yet a single
  // entry is expected for both.
  const told = server.store.listAgentAudit(server.accountId, { agent: 'bot', result: 'denied' })
  expect(told.map(({ detail }) => detail)).toEqual([
    'not_tried_after_many_uses; further refusals within a minute are not listed',
  ])
})

it('an older client can still write down a use that it had reserved', async () => {
  const write = async () => {
    const record = anAuditEvent({ id: randomUUID(), ownerUserId: server.accountId })
    return asOwner('POST', '/api/agent/audit', { record })
  }
  // One round of an older client: reserve, write the event, write the receipt, and then one more
  // event. The first event and the receipt must be accepted whenever the reservation was, so the
  // refusal that ends the flood can come from the reservation or from the additional event, but
  // not from between them.
  async function useAsOwner() {
    const { agentId } = bot
    const request = aReservationRequest({ agentId, expectedRevision: grantOf(bot).revision })
    const reserved = await asOwner('POST', `/api/agent/grants/${bot.grantId}/reserve`, request)
    if (reserved.status !== 200) return reserved
    expect(await write()).toMatchObject({ status: 200 })
    expect(await asOwner('POST', '/api/agent/receipts', { record: aReceipt() })).toMatchObject({ status: 200 })
    return write()
  }
  expect(await flood(useAsOwner)).toEqual(REFUSED)
  expect(await write()).toMatchObject({ status: 200 })
})

function aReceipt(): ExecutionReceipt {
  // Borrows the common members of an audit event. The three taken out don't pass into the receipt,
  // which gets its own status from outcome. The cast means that the compiler doesn't check the
  // result against ExecutionReceipt.
  const { eventType, status, receiptId, ...event } = anAuditEvent({ id: randomUUID(), ownerUserId: server.accountId })
  const outcome = { status: 'succeeded', runtimeAdapterId: null, plaintextDisclosed: false, error: null } as const
  return { ...event, kind: 'vaultExecutionReceipt', grantRevision: 1, ...outcome } as unknown as ExecutionReceipt
}

/** What owners and agents wait for at the server, compared with the same requests at a bare one: see `replay.ts`. */
import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { importItems, reduceSyncChanges } from '@orvane-tavra/web-core'
import { shareItemWithRecipient } from '@orvane-tavra/web-core/sharing-workflow'
import { anApproval, anAuditEvent } from '../apps/server/src/agents/test/records.ts'
import { aUseOf } from '../apps/server/src/agents/uses/test/ada-with-agents.ts'
import { immediate } from '../apps/server/src/database/transaction.ts'
import { sealBare, shareBare } from './bare-cryptography.ts'
import { type Figure, median } from './compare.ts'
import { AGENT, AI_APP, LOGIN, type PeopleAndAgents, post, startPeopleAndAgents } from './people-and-agents.ts'
import type { Least } from './replay.ts'

/**
 * The warm-up counts too: the first quarter of the turns is dropped, so 100 turns leave 75 ratios
 * and 20 leave 15.
 */
const TURNS = 100
const GRANTS = 1000
const EVENTS = 10_000
const IMPORTED = 50

/**
 * One wait and what it is compared with. `measure` gives each row a world of its own, so rows
 * can't disturb each other, and holds the median of time to floor against `limit`.
 */
interface Row {
  who: string
  limit: number
  least: Least
  /** The cryptography that the owner's device can't do without. */
  cryptography?: () => Promise<unknown>
  turns?: number
  /**
   * Runs once, before the first turn, for what all turns can share.
   */
  setUp?: (world: PeopleAndAgents) => void
  /** Gets ready for one turn, which isn't measured, and returns what somebody then waits for. */
  begin: (world: PeopleAndAgents) => Wait | Promise<Wait>
}

/**
 * Has to do all its work before its promise resolves, since the clock stops there.
 */
type Wait = () => Promise<unknown>

/**
 * The server makes no more transactions than the floor. But each writes to several tables and their indexes, so it takes
 * longer to reach the disk, and reads what decides about it before.
 */
const rows: Row[] = [
  {
    who: 'an AI app lists what it may use',
    // 0.7 ms: some twenty short reads of the database, and the protocol's library, which builds a server for each request.
    limit: 8,
    least: {},
    // The outer function runs before the clock starts, and the one it returns is timed.
    begin: (world) => () => world.callTool('tavra_list_access', {}),
  },
  {
    who: 'an AI app renews its token',
    limit: 1.8,
    least: { transactions: 1 },
    // Handed over uncalled, and later called without `world` as its `this`.
    begin: (world) => world.renewTokens,
  },
  {
    who: 'an AI app uses a login: the owner approves, their browser fills it in and reports',
    limit: 2.8,
    // The question, its answer, the use, who fills it in, and the result.
    least: { transactions: 5, signatures: 1 },
    // The first call opens an operation, and the later ones continue it by its handle. The
    // approval and the record are simply the first of their lists, so nothing else may be pending
    // in this world: each turn has to finish what it opened.
    begin:
      ({ callTool, requestId, owner }) =>
      async () => {
        const { operationHandle } = await callTool('tavra_use_credential', { requestId })
        const [approval] = await owner.listAgentApprovals('pending')
        await owner.decideAgentApproval(approval!.id, 'approve')
        await callTool('tavra_use_credential', { operationHandle })
        const { records } = await owner.request<{ records: { handle: string }[] }>('/api/agent/v1/pending')
        await owner.reportAgentUseResult(records[0]!.handle, { version: 1, status: 'succeeded' })
        assertSucceeded(await callTool('tavra_use_credential', { operationHandle }))
      },
  },
  {
    who: 'an AI app on the owner’s computer uses a login',
    limit: 3,
    least: { transactions: 2, signatures: 1 },
    // The device's own work belongs in the floor as well, or the ratio would charge the server for
    // it.
    cryptography: () => sealBare(2),
    begin:
      ({ companion, localGrant, login }) =>
      async () => {
        const use = { grantId: localGrant.id, itemId: login.id, requestKey: randomUUID() }
        assertSucceeded(await companion.service.useCredential(use))
      },
  },
  {
    who: 'an agent uses a login and reports',
    limit: 2.5,
    least: { transactions: 2, signatures: 1 },
    async begin({ owner, agent, aGrantFor, login }) {
      // Each turn gets its own grant before the clock starts. The use is built from the record
      // that the server returned, not from the one sent.
      const { record } = await owner.putAgentGrant(aGrantFor(AGENT))
      return async () => {
        const { handle } = await agent.useAgentGrant(aUseOf(record, { targetId: login.id }))
        await agent.reportAgentUseResult(handle, { version: 1, status: 'succeeded' })
      }
    },
  },
  {
    who: 'a machine uses a secret and reports',
    limit: 2,
    least: { transactions: 2, signatures: 1 },
    begin:
      ({ machine, login }) =>
      async () => {
        // The handle of the use is part of the path of its report, so the two requests can't
        // overlap.
        const { handle } = await post(machine, '/api/machine/v1/use', { itemId: login.id, runId: randomUUID() })
        await post(machine, `/api/machine/v1/use/${handle}/result`, { result: 'ok' })
      },
  },
  {
    who: 'the owner connects an AI app',
    limit: 2.2,
    least: { transactions: 1 },
    begin: ({ client, owner }) => {
      // The client's own request, completed with the agent and the decision, goes to the endpoint
      // directly.
      const consent = { ...client.request, agent_id: AI_APP, decision: 'approve' }
      return () => post(owner, '/oauth/authorize', consent)
    },
  },
  {
    who: 'the owner gives access',
    limit: 1.6,
    least: { transactions: 1 },
    begin({ owner, aGrantFor }) {
      // Made beforehand, so only saving it is timed.
      const grant = aGrantFor(AGENT)
      return () => owner.putAgentGrant(grant)
    },
  },
  {
    who: 'the owner approves a use',
    limit: 1.8,
    least: { transactions: 1 },
    async begin({ owner, agent, aGrantFor, login }) {
      // An approval can be decided once, so each turn prepares a new grant that asks for each use,
      // and a question about it. The id is chosen here because the timed part needs it.
      const { record } = await owner.putAgentGrant(aGrantFor(AGENT, { approvalMode: 'per_use' }))
      const asked = anApproval({ id: randomUUID(), grantId: record.id, ownerUserId: owner.userId, targetId: login.id })
      await agent.requestAgentApproval(asked)
      return () => owner.decideAgentApproval(asked.id, 'approve')
    },
  },
  {
    who: 'the owner opens the console with 1,000 grants and 10,000 events',
    // 12 ms. For each grant, the server works out what the owner's rules make of it now.
    limit: 6.5,
    least: {},
    setUp(world) {
      giveGrants(world)
      const { store, owner } = world
      // One transaction for all 10,000 events, instead of one for each.
      immediate(store.db, () => {
        for (let count = 0; count < EVENTS; count++) {
          store.appendAgentAudit(owner.userId, anAuditEvent({ id: randomUUID(), ownerUserId: owner.userId }))
        }
      })
    },
    // The requests go out one after another, so the wait is the sum of all seven.
    begin:
      ({ owner }) =>
      async () => {
        await owner.listAgentGrantsWithBindings()
        await owner.listAgentApprovals('pending')
        await owner.listAgentApprovals(null, 500)
        await owner.listAgentAudit(200)
        await owner.listAgentAccessRequests()
        await owner.listAgentCredentials()
        await owner.getAccountGrantLimits()
      },
  },
  {
    who: 'the owner stops all agents, which have 1,000 grants',
    // 10 ms. Each grant is revoked in its own record, where everything else looks for it.
    limit: 12,
    least: { transactions: 1 },
    turns: 30,
    // Stopping revokes the grants, so each turn needs 1,000 new ones. They are written before the
    // clock starts.
    begin(world) {
      giveGrants(world)
      return () => world.owner.stopAllAgents()
    },
  },
  {
    who: 'the owner saves a login, and another device reads it',
    limit: 2,
    least: { transactions: 1 },
    cryptography: () => sealBare(4),
    // Sealing and opening the login happen on the clock, since the owner waits for them too. That
    // is why this row has cryptography in its floor.
    begin:
      ({ owner, session, vault }) =>
      async () => {
        const item = await session.createItem(vault.id, randomUUID(), LOGIN)
        await owner.putItem(item)
        const { changes } = await owner.sync()
        // Starts from an empty state, as a device does that has seen nothing yet.
        const saved = reduceSyncChanges({}, changes).items.get(item.id)
        if (!saved || saved.deleted) throw new Error('the login is missing')
        await session.decryptItem(saved)
      },
  },
  {
    who: 'the owner imports 50 logins',
    limit: 1.6,
    least: { transactions: IMPORTED },
    // Two for each login, so 100 for the 50.
    cryptography: () => sealBare(2 * IMPORTED),
    turns: 20,
    begin: ({ owner, session, vault }) => {
      // The same login 50 times: the array repeats one object, which nothing may change during the
      // import.
      const items = Array(IMPORTED).fill(LOGIN)
      return () => importItems({ api: owner, session, vaultId: vault.id, items })
    },
  },
  {
    who: 'the owner shares a login',
    // The device reads the login before and after, to see whether another device has changed its key.
    limit: 2.5,
    least: { transactions: 1 },
    cryptography: shareBare,
    // Each turn shares a login that was never shared before. The expected key id comes from Bob's
    // identity itself, so the two agree.
    async begin({ owner, session, vault, identity, bobsIdentity }) {
      const itemRecord = await session.createItem(vault.id, randomUUID(), LOGIN)
      await owner.putItem(itemRecord)
      const people = {
        ownerPrivateIdentity: identity,
        recipientIdentity: bobsIdentity,
        expectedRecipientKeyId: bobsIdentity.keyId,
      }
      return () => shareItemWithRecipient({ api: owner, session, itemRecord, ...people })
    },
  },
]

/**
 * Writes straight into the store, in one transaction, so no request of this is recorded or timed.
 */
function giveGrants({ store, owner, aGrantFor }: PeopleAndAgents) {
  immediate(store.db, () => {
    for (let count = 0; count < GRANTS; count++) store.putAgentGrant(owner.userId, aGrantFor(AGENT))
  })
}

/**
 * A use that was refused would be quick and make the figure look good. Throwing here ends the
 * whole run instead.
 */
function assertSucceeded({ status }: { status: string }) {
  if (status !== 'succeeded') throw new Error(`the use is ${status}`)
}

/**
 * Plays each turn twice: first the real wait, while its requests are recorded, then the same
 * requests at the bare server with the least work the row allows. Comparing within a turn keeps
 * slow changes of the machine out of the ratio.
 */
async function measure({ least, cryptography, turns = TURNS, setUp, begin }: Row): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-tavra-bench-'))
  const world = await startPeopleAndAgents(folder)
  const { clock, replay } = world
  setUp?.(world)

  const ratios: number[] = []
  for (let turn = 0; turn < turns; turn++) {
    // Some limits count by the minute.
    clock.advance(5000)
    const wait = await begin(world)
    // Drops what `begin` has sent. Otherwise the floor would replay the preparation too and come
    // out too slow.
    replay.takeRecorded()
    const time = await timeOf(wait)
    const recorded = replay.takeRecorded()
    // The device's cryptography and the replayed requests run one after the other, and both count.
    const floor = await timeOf(async () => {
      await cryptography?.()
      await replay.replay(recorded, least)
    })
    // The first turns warm both up.
    if (turn >= turns / 4) ratios.push(time / floor)
  }
  // The world works in this folder, so it has to stop before the folder goes.
  await world.stop()
  rmSync(folder, { recursive: true })
  return median(ratios)
}

async function timeOf(work: Wait): Promise<number> {
  const startedAt = performance.now()
  await work()
  return performance.now() - startedAt
}

/**
 * Nothing starts until `measure` is called, so a figure that was filtered out by its name costs no
 * world.
 */
export const figures: Figure[] = rows.map((row) => ({
  name: `${row.who}, to the same at a bare server`,
  limit: row.limit,
  measure: () => measure(row),
}))

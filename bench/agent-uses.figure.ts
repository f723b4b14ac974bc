import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { verifyAccountChain } from '../apps/server/src/agents/evidence/receipts/receipt-chain.ts'
import { aSigner } from '../apps/server/src/agents/evidence/receipts/test/sample-receipts.ts'
import { type Agent, startAgentServer } from '../apps/server/src/agents/test/agent-server.ts'
import { AgentUses } from '../apps/server/src/agents/uses/agent-uses.ts'
import { aUseOf } from '../apps/server/src/agents/uses/test/ada-with-agents.ts'
import { query } from '../apps/server/src/database/query.ts'
import { CiphertextStore } from '../apps/server/src/store/ciphertext-store.ts'
import { anItem } from '../apps/server/src/store/test/records.ts'
import type { AgentLoad, AgentTimes } from './agents.worker.ts'
import { type Figure, median } from './compare.ts'
import type { Load, LoadTimes } from './load.worker.ts'

const COST_CENTS = 3
const PAST_USES = 100_000
/** Short enough that both accounts of a turn meet the machine in the same mood. */
const USES_IN_A_TURN = 5
const AGENTS = 16
const PEOPLE = 2
const REQUESTS_OF_PEOPLE = 2000
const OWNERS = 500
const STOPS = 20

const signer = aSigner()

type Account = Awaited<ReturnType<typeof startAccount>>

/** An account on a server of its own, whose database is a file. Its agents may use a login as much as they like. */
async function startAccount(folder: string, name: string) {
  // Far more uses than an account may make in a day.
  const store = new CiphertextStore(join(folder, `${name}.sqlite`), undefined, { maxMegabytes: 10_000 })
  const server = await startAgentServer({}, { store, receiptSigner: signer, cloudTickets: true })
  const { accountId } = server
  const port = Number(new URL(server.url).port)
  const worker = new Worker(new URL('./agents.worker.ts', import.meta.url))
  const limits = { version: 1, dailySpendLimitCents: 1_000_000, agentUsesPerMinute: 10_000 }
  store.accountGrantCaps.setLimits(accountId, limits)

  const anAgent = () =>
    server.anAgent(undefined, { maxUses: 1_000_000, spendPerUseCents: COST_CENTS, unmetered: undefined })
  const grantOf = ({ grantId }: Agent) => store.getAgentGrant(accountId, grantId)!

  /** Lets every agent use the login so many times. They all do so at once. */
  async function useLogin(agents: Agent[], uses: number): Promise<AgentTimes> {
    const asked = agents.map((agent) => ({ credential: agent.credential, use: aUseOf(grantOf(agent)) }))
    worker.postMessage({ port, agents: asked, uses } satisfies AgentLoad)
    const [times] = await once(worker, 'message')
    return times
  }

  async function stop() {
    await worker.terminate()
    await server.stop()
  }

  return { ...server, port, anAgent, grantOf, useLogin, stop }
}

/** Lets an agent have used its login for the last days, as often as `PAST_USES` says. */
function addPast({ store, agentCredentials, now, grantOf }: Account, agent: Agent) {
  const secondsAgo = (seconds: number) => now() - seconds * 1000
  let usesLeft = PAST_USES
  const credentials = agentCredentials
  const uses = new AgentUses({ store, credentials, signer, now: () => secondsAgo(10 * usesLeft) })
  const identity = credentials.authenticate(agent.credential)
  const principal = { kind: 'agent', userId: identity.accountId, ...identity, session: null } as const

  store.db.exec('PRAGMA synchronous = OFF; PRAGMA journal_mode = MEMORY')
  let grant = grantOf(agent)
  for (; usesLeft > 0; usesLeft--) {
    const made = uses.use(principal, aUseOf(grant))
    uses.result(identity, made.handle, { version: 1, status: 'succeeded' })
    grant = made.grant
  }
  store.db.exec('PRAGMA synchronous = EXTRA; PRAGMA journal_mode = DELETE')
}

/** Compares uses on an account with a long past to those on a new one. */
async function pastRatio(folder: string): Promise<number> {
  const [old, fresh] = [await startAccount(folder, 'old'), await startAccount(folder, 'new')]
  const [agentOfOld, agentOfNew] = [old.anAgent(), fresh.anAgent()]
  addPast(old, agentOfOld)

  const ratios: number[] = []
  for (let turn = 0; turn < 200; turn++) {
    const oldFirst = turn % 2 === 0
    const timeOfOld = async () => (await old.useLogin([agentOfOld], USES_IN_A_TURN)).total
    const timeOfNew = async () => (await fresh.useLogin([agentOfNew], USES_IN_A_TURN)).total
    const first = await (oldFirst ? timeOfOld() : timeOfNew())
    const second = await (oldFirst ? timeOfNew() : timeOfOld())
    // The first turns warm both up.
    if (turn >= 10) ratios.push(oldFirst ? first / second : second / first)
  }
  for (const account of [old, fresh]) await account.stop()
  return median(ratios)
}

/** Other owners, each with a computer that agents elsewhere can reach. It waits to hear of "Stop all agents". */
async function startComputers({ port, signUp, send, now }: Account) {
  const expiresAt = new Date(now() + 60 * 60_000).toISOString()
  const sessions: string[] = []
  while (sessions.length < OWNERS) {
    const n = sessions.length
    // Sign-ups from one address are limited.
    const { sessionToken } = await signUp(`owner-${n}@example.org`, undefined, `192.0.${n >> 8}.${n & 255}`)
    const { status } = await send(sessionToken, 'POST', '/api/agent/v1/relay-routes', { version: 1, expiresAt })
    if (status !== 201) throw new Error(`the route was answered with ${status}`)
    sessions.push(sessionToken)
  }
  const path = '/api/agent/v1/stop-epoch?wait=25&since=0'
  const waits = sessions.map((token) => ({ method: 'GET', path, headers: { authorization: `Bearer ${token}` } }))
  const computers = new Worker(new URL('./load.worker.ts', import.meta.url))
  computers.postMessage({ port, headers: {}, callers: OWNERS, requests: Array(10).fill(waits).flat() } satisfies Load)
  // Until all of them are connected.
  await wait(1000)

  /** Lets some owners stop their agents. Returns how long it took at most until another of their computers heard of it. */
  async function longestStopMs(): Promise<number> {
    let longest = 0
    for (const session of sessions.slice(0, STOPS)) {
      const heard = send(session, 'GET', path)
      await wait(50)
      const stoppedAt = performance.now()
      const stopped = send(session, 'POST', '/api/agent/v1/stop-all', { version: 1 })
      if ((await heard).body.epoch !== 1) throw new Error('the stop was not heard of')
      longest = Math.max(longest, performance.now() - stoppedAt)
      await stopped
    }
    return longest
  }
  return { longestStopMs, end: () => computers.terminate() }
}

/**
 * People save and sync while 16 agents of one account use a login, and the computers of 500 owners wait. Returns how long
 * people wait at the 99th percentile, and a stop at most. Fails when a use isn't counted.
 */
async function waitBesideAgents(folder: string) {
  const account = await startAccount(folder, 'busy')
  const computers = await startComputers(account)
  const agents = Array.from({ length: AGENTS }, account.anAgent)
  const { accountId: userId, port, sessionToken } = account
  const requests = Array.from({ length: REQUESTS_OF_PEOPLE }, (_, i) => {
    if (i % 2) return { method: 'GET', path: '/api/sync' }
    const record = anItem({ id: `item-${i}`, userId, vaultId: 'home' })
    return { method: 'PUT', path: `/api/items/${record.id}`, body: JSON.stringify({ record }) }
  })
  const people = new Worker(new URL('./load.worker.ts', import.meta.url))
  people.postMessage({
    port,
    headers: { authorization: `Bearer ${sessionToken}` },
    callers: PEOPLE,
    requests,
  } satisfies Load)
  let times: LoadTimes | undefined
  people.once('message', (message) => {
    times = message
  })

  const stops = computers.longestStopMs()
  const ordinals = agents.map((): number[] => [])
  while (!times) {
    const made = await account.useLogin(agents, 5)
    made.ordinals.forEach((more, i) => {
      ordinals[i]?.push(...more)
    })
  }
  const stopMs = await stops
  assertAllCounted(account, agents, ordinals)
  await Promise.all([people.terminate(), computers.end()])
  await account.stop()
  const waitMs = times.waits.sort((a, b) => a - b)[Math.floor(0.99 * times.waits.length)]!
  return { waitMs, stopMs }
}

function assertAllCounted({ store, accountId, grantOf }: Account, agents: Agent[], ordinals: number[][]) {
  const uses = ordinals.flat().length
  const { spent } = query<{ spent: number }>(
    store.db,
    'SELECT spent_cents AS spent FROM tavra_account_grant_meter',
  ).get()!
  const chain = verifyAccountChain(store, accountId, signer.publicKeyInfo.publicKey)
  const isCounted =
    ordinals.every((ofAgent) => ofAgent.every((ordinal, i) => ordinal === i + 1)) &&
    agents.every((agent, i) => grantOf(agent).usedCount === ordinals[i]!.length) &&
    spent === uses * COST_CENTS &&
    chain.ok &&
    chain.checked === uses
  if (!isCounted) throw new Error('a use is missing from a count')
}

async function inFolder<Value>(measure: (folder: string) => Promise<Value>): Promise<Value> {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-tavra-bench-'))
  try {
    return await measure(folder)
  } finally {
    rmSync(folder, { recursive: true })
  }
}

let measured: ReturnType<typeof waitBesideAgents> | undefined
/** Measured once for both figures. */
function besideAgents() {
  measured ??= inFolder(waitBesideAgents)
  return measured
}

export const figures: Figure[] = [
  {
    name: 'how long 99 in 100 saves and syncs wait while 16 agents use a login and 500 computers wait for a stop, to 50 ms',
    limit: 1,
    measure: async () => (await besideAgents()).waitMs / 50,
  },
  {
    name: 'how long it takes meanwhile until a computer hears that its owner stops all agents, to 50 ms',
    limit: 1,
    measure: async () => (await besideAgents()).stopMs / 50,
  },
  {
    name: 'a use with its result on an account with 100,000 of them, to one on a new account',
    limit: 1.2,
    measure: () => inFolder(pastRatio),
  },
]

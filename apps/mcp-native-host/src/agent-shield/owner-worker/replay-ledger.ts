/**
 * Remembers which requests were carried out, so that none is carried out twice: not on another connection, not after a lost
 * answer, and not after a restart.
 *
 * An id counts as new only once it is stored. Whatever goes wrong refuses the request, also when an agent has made too many:
 * without one of its rows, an earlier request could run again. The others are still served then.
 */
import { isAbsolute } from 'node:path'
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import { createDurableRowsStore, type Transact } from '@orvane-tavra/durable-rows'

export interface ReplayLedgerOptions {
  transact: Transact
  /** How long an id is remembered: from a second to a week. */
  ttlMs?: number
  /** How many ids of an agent are remembered at a time: from 16 to 20,000. */
  maxEntries?: number
  clock?: () => number
}

interface Row {
  /** The agent and its request. */
  k: string
  /** When the row expires, in epoch milliseconds. */
  e: number
}

const ONE_HOUR_MS = 3_600_000
const ONE_WEEK_MS = 604_800_000
/** Enough for eight agents with as many ids as they may have, each as long as it may be. */
const MAX_BYTES = 8 * 2 ** 20
const KEY = /^[a-zA-Z0-9._-]{1,64}:[a-zA-Z0-9._:-]{1,128}$/

export type ReplayLedger = ReturnType<typeof createReplayLedger>

export function createReplayLedger({
  transact,
  ttlMs = ONE_HOUR_MS,
  maxEntries = 4096,
  clock = Date.now,
}: ReplayLedgerOptions) {
  if (!isWithin(ttlMs, 1000, ONE_WEEK_MS)) throw new Error('invalid replay ttl')
  if (!isWithin(maxEntries, 16, 20_000)) throw new Error('invalid replay bound')

  /** Returns whether this is the agent's first request with the id. Every failure means: refuse the request. */
  async function consume(agentId: string, requestId: string): Promise<boolean> {
    const key = `${agentId}:${requestId}`
    if (!KEY.test(key)) throw new Error('replay ledger refused')
    const now = clock()
    let outcome = 'uncertain' as 'uncertain' | 'new' | 'replay' | 'full'
    await transact((rows) => {
      assertRows(rows)
      const expiresAt = now + ttlMs
      // A clock that was ahead has written rows that would stay for too long.
      const live = rows.filter(({ e }) => e > now).map(({ k, e }) => ({ k, e: Math.min(e, expiresAt) }))
      if (live.some(({ k }) => k === key)) outcome = 'replay'
      else if (live.filter(({ k }) => k.startsWith(`${agentId}:`)).length >= maxEntries) outcome = 'full'
      else outcome = 'new'
      return outcome === 'new' ? [...live, { k: key, e: expiresAt }] : live
    })
    if (outcome === 'full') throw new Error('replay ledger full')
    return outcome === 'new'
  }

  return { consume }
}

/** Opens the ledger that the host names for the owner's worker. */
export function openWorkerReplayLedger({ ORVANE_TAVRA_REPLAY_STORE: file }: NodeJS.ProcessEnv): ReplayLedger {
  if (!file || !isAbsolute(file) || file.includes('\0')) throw new Error('durable replay store required')
  return createReplayLedger({ transact: createDurableRowsStore({ file, maxBytes: MAX_BYTES }) })
}

function assertRows(rows: unknown[]): asserts rows is Row[] {
  const isRow = (row: unknown) => isPlainObject(row) && typeof row.k === 'string' && Number.isInteger(row.e)
  if (!rows.every(isRow)) throw new Error('replay ledger corrupt')
}

function isWithin(value: number, least: number, most: number): boolean {
  return Number.isInteger(value) && value >= least && value <= most
}

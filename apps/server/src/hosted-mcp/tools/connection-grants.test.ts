import type { IncomingMessage } from 'node:http'
import { Socket } from 'node:net'
import { beforeEach, expect, it, vi } from 'vitest'
import { agentsOfAda } from '../../agents/test/agents-of-ada.ts'
import { immediate } from '../../database/transaction.ts'
import { type AgentPrincipal, noteCaller } from '../../http/callers.ts'
import { listConnectionGrants } from './connection-grants.ts'

const HOME = { type: 'vault', id: 'home' } as const
const LOGIN = { type: 'item', id: 'login-1' } as const
const about = { kind: 'agent', userId: 'ada', agentId: 'bot', channel: 'mcp', hosted: true, session: null } as const
const bot: AgentPrincipal = { ...about, agentUid: 'one', credentialId: 'one' }

let ada: ReturnType<typeof agentsOfAda>
beforeEach(() => {
  ada = agentsOfAda()
})

function list(signal = new AbortController().signal, assertConnected = () => {}) {
  const request = { signal, socket: new Socket() } as IncomingMessage
  noteCaller(request, bot)
  return listConnectionGrants(ada.sources, bot, { withRevoked: false, isOwn: () => true, request, assertConnected })
}

function addThousandGrants() {
  immediate(ada.store.db, () => {
    for (let number = 0; number < 1000; number++) ada.addGrant({ id: `grant-${number}` })
  })
}

it('says of each grant of the install what the owner’s rules make of it', async () => {
  ada.addInstall('two')
  ada.addGrant({ id: 'for-home', target: HOME })
  ada.addGrant({ id: 'for-login', target: LOGIN })
  ada.addGrant({ id: 'for-one-host', target: LOGIN, allowedHosts: ['example.com'] }, 'one')
  ada.addGrant({ id: 'expired', target: HOME, expiresAt: '2026-12-31T00:00:00.000Z' })
  ada.addGrant({ id: 'of-another-install', target: LOGIN }, 'two')
  ada.addGrant({ id: 'to-edit', target: LOGIN, operations: ['EDIT'] })
  ada.setPassport('one', 'item login-1 never')

  const listed = (await list()).map((grant) => [grant.id, grant.effectiveMode, grant.hasItemExceptions])
  // All were stored at the same moment, so their ids decide.
  expect(listed).toEqual([
    ['expired', 'never', true],
    ['for-home', 'ask', true],
    ['for-login', 'never', false],
    ['for-one-host', 'never', false],
    ['to-edit', 'unknown', false],
  ])
})

it('gives other requests their turn while the agent asks for sixty lists of a thousand grants', async () => {
  addThousandGrants()
  let turns = 0
  let isListing = true
  const count = () => {
    turns++
    if (isListing) setImmediate(count)
  }
  count()
  const lists = await Promise.all(Array.from({ length: 60 }, () => list()))
  isListing = false
  expect(lists.map((grants) => grants.length)).toEqual(Array(60).fill(1000))
  // Each list is made in thirty parts. If all lists had a part in each turn, there would be only thirty turns.
  expect(turns).toBeGreaterThan(40)
})

it('looks up now and then whether the connection still stands, and not for each grant', async () => {
  addThousandGrants()
  const assertConnected = vi.fn()
  await list(undefined, assertConnected)
  expect(assertConnected).toHaveBeenCalledTimes(30)
})

it('isn’t finished once the client has left', async () => {
  addThousandGrants()
  const leaving = new AbortController()
  const listing = list(leaving.signal)
  leaving.abort()
  await expect(listing).rejects.toThrow('aborted')
})

it('isn’t finished once the owner has ended the connection', async () => {
  addThousandGrants()
  let isConnected = true
  const listing = list(undefined, () => {
    if (!isConnected) throw new Error('the connection has ended')
  })
  isConnected = false
  await expect(listing).rejects.toThrow('the connection has ended')
})

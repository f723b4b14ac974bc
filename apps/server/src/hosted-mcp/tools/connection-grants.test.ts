/*
 * Runs the generator that lists a connection's grants as a request would: the caller is tied to
 * the request, the steps run in turns, and the request's working memory is given back at the end,
 * also after a failure. The tests ask as one install of one agent, on records made afresh for each
 * test. They cover what the owner's rules make of a grant, that long lists leave room for other
 * work, and that a lost connection ends the listing.
 */
import type { IncomingMessage } from 'node:http'
import { Socket } from 'node:net'
import { beforeEach, expect, it } from 'vitest'
import { agentsOfAda } from '../../agents/test/agents-of-ada.ts'
import { immediate } from '../../database/transaction.ts'
import { type AgentPrincipal, noteCaller } from '../../http/callers.ts'
import { inTurns } from '../../http/in-turns.ts'
import { giveMemoryBack } from '../../http/working-memory.ts'
import { listConnectionGrants } from './connection-grants.ts'

const HOME = { type: 'vault', id: 'home' } as const
const LOGIN = { type: 'item', id: 'login-1' } as const
const about = { kind: 'agent', userId: 'ada', agentId: 'bot', channel: 'mcp', hosted: true, session: null } as const
const bot: AgentPrincipal = { ...about, agentUid: 'one', credentialId: 'one' }

let ada: ReturnType<typeof agentsOfAda>
beforeEach(() => {
  ada = agentsOfAda()
})

/** Asks as the hosted endpoint does. */
function list(assertConnected = () => {}, socket = new Socket()) {
  const request = { socket } as IncomingMessage
  // Has to come before the steps run: inTurns gets no check of its own, so it can know this one
  // only through the request.
  noteCaller(request, bot, assertConnected)
  const asked = { withRevoked: false, isOwn: () => true }
  return inTurns(request, listConnectionGrants(ada.sources, bot, asked)).finally(() => giveMemoryBack(request))
}

function addThousandGrants() {
  immediate(ada.store.db, () => {
    for (let number = 0; number < 1000; number++) ada.addGrant({ id: `grant-${number}` })
  })
}

// A grant bound to no install counts as the asking one's, so of the six only the one bound to
// "two" is missing. The rule against login-1 shows up as an exception of the vault's grants, but
// as the mode itself where login-1 is the target.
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
  // Counts passes of the event loop. Lists made without a pause would leave the count far below
  // the limit.
  const count = () => {
    turns++
    if (isListing) setImmediate(count)
  }
  count()
  const lists = await Promise.all(Array.from({ length: 60 }, () => list()))
  isListing = false
  expect(lists.map((grants) => grants.length)).toEqual(Array(60).fill(1000))
  expect(turns).toBeGreaterThan(40)
})

it('isn’t finished once the client has left, or the owner has ended the connection', async () => {
  addThousandGrants()
  let isConnected = true
  const assertConnected = () => {
    if (!isConnected) throw new Error('the connection has ended')
  }
  const leaving = new Socket()
  // Both listings begin while all is well, and the connection breaks before either is awaited.
  // allSettled keeps both outcomes, where Promise.all would show just the first failure.
  const listings = Promise.allSettled([list(assertConnected), list(undefined, leaving)])
  isConnected = false
  leaving.destroy()
  // A listing that finished after all gives false here, which fails the comparison.
  const refusals = (await listings).map((listing) => listing.status === 'rejected' && listing.reason.message)
  expect(refusals).toEqual(['the connection has ended', 'the request broke off'])
})

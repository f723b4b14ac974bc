/*
 * Checks the order in which requests get their turns, without a server: a request here is a bare
 * socket with a caller or a network noted for it. Several tests let handlers arrive in one round,
 * where each takes its turn, keeps the thread busy and adds its name to a list whose order is then
 * compared. The limits run on the real clock, and work of 6 ms outlasts the 5 ms of a share and of
 * a round. The shares live in one map for the whole module, so rounds must pass between tests.
 */
import type { IncomingMessage } from 'node:http'
import { Socket } from 'node:net'
import { setImmediate } from 'node:timers/promises'
import { beforeEach, expect, it } from 'vitest'
import { type KnownCaller, noteCaller, noteNetwork } from './callers.ts'
import { keepTurn, noteConnection, takeTurn } from './turns.ts'

const aRequest = () => ({ socket: new Socket() }) as IncomingMessage

function aRequestOf(caller: KnownCaller): IncomingMessage {
  const request = aRequest()
  noteCaller(request, caller)
  return request
}

const personsRequest = (userId: string) => aRequestOf({ kind: 'user', userId })
const agentsRequest = (userId: string, credentialId = 'bot') => aRequestOf({ kind: 'agent', userId, credentialId })
/**
 * The machine is Ada's, so it falls into the same share as her agents.
 */
const machinesRequest = (machineUid: string) => aRequestOf({ kind: 'machine', userId: 'ada', machineUid })

function strangersRequest(network = 'somewhere'): IncomingMessage {
  const request = aRequest()
  noteNetwork(request, network)
  return request
}

// A share ends with the first round in which nobody waits for it.
beforeEach(async () => {
  // One round may not be enough: a connection that was noted last puts the round off once, and the
  // shares end in the one after it.
  for (let round = 0; round < 2; round++) await setImmediate()
})

/** Does what a slow write to the disk does to the server. */
function workFor(ms: number) {
  // Keeps the thread busy instead of waiting for a timer, which would let the other handlers go on
  // meanwhile.
  const end = performance.now() + ms
  while (performance.now() < end);
}

/** Lets requests arrive in one round of the event loop. Returns when all are handled. */
async function arriveTogether(requests: readonly (() => Promise<void>)[]) {
  const handled: Promise<void>[] = []
  for (const handle of requests) {
    // Not awaited here, since a handler that has to wait for its turn would hold up the arrival of
    // all later ones.
    handled.push(handle())
    // What has arrived on one connection is handled before the next connection is read, all in the same round.
    for (let i = 0; i < 3; i++) await null
  }
  await Promise.all(handled)
}

it.each([
  ['an agent', () => agentsRequest('ada')],
  ['strangers, who count as one', () => strangersRequest()],
])('whoever has had their share of a round waits, and the others come first: %s', async (_who, aFloodingRequest) => {
  const done: string[] = []
  const handle = (who: string, request: IncomingMessage) => async () => {
    await takeTurn(request)
    workFor(6)
    done.push(who)
  }
  const flood = Array.from({ length: 4 }, () => handle('flood', aFloodingRequest()))
  await arriveTogether([...flood, handle('bob', personsRequest('bob')), handle('ada', personsRequest('ada'))])
  // The first request goes on at once and uses up both the share and the round with its 6 ms, so
  // all others wait. Bob and Ada have had no time yet and come first, in the order they arrived.
  // After that only the flood is left, with one request in each round.
  expect(done).toEqual(['flood', 'bob', 'ada', 'flood', 'flood', 'flood'])
})

it('requests of many callers leave room for new connections, which the event loop takes in one by one', async () => {
  let rounds = 0
  let areHandled = false
  async function countRounds() {
    for (; !areHandled; rounds++) await setImmediate()
  }
  const people = Array.from({ length: 40 }, (_, i) => async () => {
    await takeTurn(personsRequest(`person ${i}`))
    workFor(6)
  })
  const counted = countRounds()
  await arriveTogether(people)
  areHandled = true
  await counted
  // The 6 ms of each person fill a round of 5 ms, so the first goes on at once and the other 39
  // need a round each. The bound of 30 leaves some room.
  expect(rounds).toBeGreaterThan(30)
})

it('new connections come in before others go on, but not without end', async () => {
  let parts = 0
  const work = async () => {
    const request = personsRequest('eve')
    await takeTurn(request)
    // The counter goes up only after keepTurn has let the work go on, so it counts granted turns
    // rather than finished pieces of work.
    for (; parts < 5; parts++) {
      workFor(6)
      await keepTurn(request)
    }
  }
  const working = work()
  await setImmediate()
  // Each pass notes a connection before the next round can begin, which puts that round off.
  // Passes without work are short, so ten of them fit into the 20 ms for which connections come
  // first.
  for (let connection = 0; connection < 10; connection++) {
    noteConnection()
    await setImmediate()
  }
  expect(parts).toBeLessThan(5)
  // Connections keep coming here too, so this loop ends only because a round begins in spite of
  // them once the 20 ms are over.
  while (parts < 5) {
    noteConnection()
    await setImmediate()
  }
  await working
})

it('the short requests that a page sends together go on together, also when many callers wait', async () => {
  const done: string[] = []
  const handle = (who: string, ms: number) => async () => {
    await takeTurn(personsRequest(who))
    workFor(ms)
    done.push(who)
  }
  const pages = ['ada', 'bob'].flatMap((who) => Array.from({ length: 3 }, () => handle(who, 0)))
  await arriveTogether([handle('eve', 25), ...pages])
  // Eve's 25 ms use up the first round, so both pages wait. Ada's three requests then take less
  // than the 1 ms for which a group goes on, and so come before Bob's first.
  expect(done.join(' ')).toBe('eve ada ada ada bob bob bob')
})

it('short requests of one caller need not wait', () => {
  const requests = Array.from({ length: 16 }, () => personsRequest('eve'))
  // An undefined result means that the request may go on at once. All 16 calls fall within the 5
  // ms of one share.
  expect(requests.map((request) => takeTurn(request))).toEqual(requests.map(() => undefined))
})

it('long work lets others come first after each part, and is finished before the same caller’s next begins', async () => {
  const done: string[] = []
  const handle = (who: string, parts: number) => async () => {
    const request = agentsRequest(who)
    await takeTurn(request)
    for (let part = 1; part <= parts; part++) {
      workFor(6)
      done.push(`${who} ${part}`)
      // After its last part the work must not ask again, or it would stand in line for a turn it
      // has no use for.
      if (part < parts) await keepTurn(request)
    }
  }
  await arriveTogether([handle('eve', 3), handle('eve', 2), handle('bob', 1)])
  // Eve's first part uses up the round, and Bob, who has had less time, comes next. Her begun work
  // then goes to the front of her line, so parts 2 and 3 come before the two parts of her second
  // request.
  expect(done).toEqual(['eve 1', 'bob 1', 'eve 2', 'eve 3', 'eve 1', 'eve 2'])
})

it.each<[string, () => IncomingMessage, () => IncomingMessage]>([
  ['another agent', () => agentsRequest('ada', 'bot'), () => agentsRequest('ada', 'helper')],
  ['a machine', () => agentsRequest('ada', 'bot'), () => machinesRequest('builder')],
  ['a stranger elsewhere', () => strangersRequest('here'), () => strangersRequest('there')],
])('%s takes turns with a flood in the same share, also while its long work goes on', async (_who, flooding, other) => {
  const done: string[] = []
  const handle = (who: string, request: IncomingMessage, parts: number) => async () => {
    await takeTurn(request)
    for (let part = 1; part <= parts; part++) {
      workFor(6)
      done.push(who)
      if (part < parts) await keepTurn(request)
    }
  }
  const flood = Array.from({ length: 3 }, () => handle('flood', flooding(), 3))
  await arriveTogether([...flood, handle('other', other(), 2), handle('bob', personsRequest('bob'), 4)])
  // Bob has as many turns as the two together.
  expect(done.slice(0, 8).filter((who) => who === 'bob')).toHaveLength(4)
  // Bob and the shared group are ordered by measured time, so his exact places can vary. Without
  // him the order is fixed: one flood part goes on at once, then the two members alternate until
  // the other one's two parts are done.
  const withoutBob = done.filter((who) => who !== 'bob').join(' ')
  expect(withoutBob).toBe('flood flood other flood other flood flood flood flood flood flood')
})

it('whoever has had little time needn’t wait for many who have had much', async () => {
  const done: string[] = []
  async function work(who: string, times: number, ms: number) {
    for (let time = 1; time <= times; time++) {
      await takeTurn(personsRequest(who))
      workFor(ms)
      done.push(who)
    }
  }
  const others = Array.from({ length: 8 }, (_, n) => work(`other ${n}`, 4, 10))
  // Lets the others use some time before Ada comes, so that she has had less than they have.
  await setImmediate()
  await work('ada', 5, 1)
  // This counts her own five requests too.
  const before = done.length
  await Promise.all(others)
  // If everybody had one turn after the other, all 32 would come before her last request.
  expect(before).toBeLessThan(20)
})

it('a request whose client leaves fails at once, and takes no turn from the others', async () => {
  const [first, leaving, staying] = [agentsRequest('ada'), agentsRequest('ada'), agentsRequest('ada')]
  await takeTurn(first)
  workFor(6)
  const turns = [takeTurn(leaving), takeTurn(staying)]
  // Stands for a client that goes away while its request is still in line.
  leaving.socket.emit('close')
  await expect(turns[0]).rejects.toThrow('the request broke off')
  await setImmediate()
  // Once the turn has come, nothing may go on listening to the socket, since one connection can
  // carry many requests.
  expect(staying.socket.listenerCount('close')).toBe(0)
  await turns[1]
})

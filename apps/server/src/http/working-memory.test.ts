/*
 * Follows one sequence of requests through the real limits of 5 MB for each group and 250 MB
 * beyond that for all together, where memory is only counted and never allocated.
 */
import type { IncomingMessage } from 'node:http'
import { Socket } from 'node:net'
import { setImmediate } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { noteCaller } from './callers.ts'
import { inTurns } from './in-turns.ts'
import { giveMemoryBack } from './working-memory.ts'

it('work that needs much memory waits in order until there is enough, and others do a little at any time', async () => {
  const begun: string[] = []

  function begin(userId: string, megabytes: number) {
    const request = { socket: new Socket() } as IncomingMessage
    noteCaller(request, { kind: 'user', userId })
    function* work() {
      yield megabytes * 1_000_000
      begun.push(userId)
    }
    return { request, work: inTurns(request, work()) }
  }

  // More than the whole limit, but nobody has anything beyond their little yet, so it is granted
  // alone.
  const ada = begin('ada', 1000)
  await ada.work
  const [bob, eve, dan] = [begin('bob', 200), begin('eve', 200), begin('dan', 50)]
  const others = Array.from({ length: 100 }, (_, other) => begin(`other ${other}`, 5))
  await Promise.all(others.map(({ work }) => work))
  expect(begun.splice(0)).toEqual(['ada', ...others.map((_, other) => `other ${other}`)])

  const refusal = expect(eve.work).rejects.toThrow('the request broke off')
  eve.request.socket.destroy()
  await refusal
  // Less than is left, but others wait already.
  const [fay, bobs] = [begin('fay', 40), begin('bob', 6)]
  // Bob's 195 MB beyond his little and Dan's 45 make 240 of 250. Fay's 35 no longer fit, and Bob's
  // further 6 would, but must stay behind her.
  giveMemoryBack(ada.request)
  await Promise.all([bob.work, dan.work])
  await setImmediate()
  expect(begun).toEqual(['bob', 'dan'])
  giveMemoryBack(dan.request)
  await Promise.all([fay.work, bobs.work])
  expect(begun).toEqual(['bob', 'dan', 'fay', 'bob'])
})

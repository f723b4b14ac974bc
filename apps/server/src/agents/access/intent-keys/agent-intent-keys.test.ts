/*
 * Tests AgentIntentKeys directly, without HTTP, for what keeps accounts and installs apart. A new
 * clock and a new store are made before each test, so keys of one test neither collide with those
 * of another nor count against their daily limit. The tests register keys of one repeated byte,
 * decide on them as the owner, and read back which key each install then signs with.
 */
import { beforeEach, expect, it } from 'vitest'
import { aClock } from '../../../../test/clock.ts'
import type { AgentPrincipal } from '../../../http/callers.ts'
import { CiphertextStore } from '../../../store/ciphertext-store.ts'
import { AgentIntentKeys } from './agent-intent-keys.ts'

const DAY_MS = 24 * 60 * 60_000

let clock: ReturnType<typeof aClock>
let keys: AgentIntentKeys
beforeEach(() => {
  clock = aClock()
  keys = new AgentIntentKeys(new CiphertextStore().db, clock.now)
})

const agentOf = (userId: string, agentUid = 'agt_1'): AgentPrincipal => ({
  kind: 'agent',
  userId,
  agentId: 'bot',
  agentUid,
  credentialId: 'credential',
  channel: 'cli',
  session: null,
})
const ownerOf = (accountId: string) => ({ accountId, fresh: true })

/** The key whose bytes are all this number. */
const keyOf = (byte: number) => ({ kty: 'OKP', crv: 'Ed25519', x: Buffer.alloc(32, byte).toString('base64url') })
const register = (agent: AgentPrincipal, byte: number) =>
  keys.register(agent, { version: 2, publicKeyJwk: keyOf(byte) })

it('what one account or install does with its keys changes nothing for others', () => {
  const [ada, second, bob] = [agentOf('ada'), agentOf('ada', 'agt_2'), agentOf('bob')]
  expect([register(ada, 1), register(second, 2), register(bob, 1)]).toMatchObject(Array(3).fill({ status: 'active' }))
  const { kid } = register(bob, 3)
  // Ada may register the bytes Bob has just used, because a kid is unique only within an account.
  // Both accounts now hold a waiting key with the same kid, so Bob's decision below would reach
  // Ada's key if the account were left out of the update.
  expect(register(ada, 3)).toEqual({ version: 2, kid, status: 'pending' })
  const before = keys.list('ada')

  keys.decide(ownerOf('bob'), kid, { version: 2, decision: 'approve' })
  keys.setSignedOnly(ownerOf('bob'), { version: 2, signedOnly: true })
  expect(keys.list('ada')).toEqual(before)
  expect([keys.signedOnly('ada'), keys.signedOnly('bob')]).toEqual([false, true])
  expect([keys.activeKey('ada', 'agt_1'), keys.activeKey('bob', 'agt_1')]).toEqual([keyOf(1), keyOf(3)])

  keys.decide(ownerOf('ada'), kid, { version: 2, decision: 'approve' })
  expect(keys.activeKey('ada', 'agt_1')).toEqual(keyOf(3))
  expect(keys.activeKey('ada', 'agt_2')).toEqual(keyOf(2))
})

it('an install may register 20 keys a day, however many others do', () => {
  for (let key = 1; key <= 20; key++) register(agentOf('bob'), key)
  for (let key = 1; key <= 20; key++) register(agentOf('ada'), key)
  expect(() => register(agentOf('ada'), 21)).toThrow('rate_limited')
  // Only keys newer than a day before now are counted, so one exactly a day old has already
  // dropped out.
  clock.advance(DAY_MS)
  expect(register(agentOf('ada'), 21)).toMatchObject({ status: 'pending' })
})

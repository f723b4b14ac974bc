/*
 * Tests the challenge store together with its in-memory adapter and the registry of verifier pins.
 * The shared suite gets the adapter through a factory; the tables after it break one constructor
 * option, request field or pin at a time and compare the refusal. A request that is refused must
 * also leave the adapter empty. The last test follows one request from issue to consume with a
 * localhost audience.
 */
import { describe, expect, it } from 'vitest'
import { InMemoryChallengeAdapter, PresentationChallengeStore } from './challenge-store.ts'
import { AUDIENCE, humanFields, NOW, profiles } from './test/a-request.ts'
import { keepsChallenges } from './test/challenge-suite.ts'
import { createVerifierAudienceRegistry } from './verifier-audiences.ts'

describe('in memory', () => {
  keepsChallenges(() => {
    const adapter = new InMemoryChallengeAdapter()
    // Both places get the same object, since its records live in the instance: two adapters would
    // not see each other's challenges.
    return [adapter, adapter]
  })

  it('hands out copies', async () => {
    const adapter = new InMemoryChallengeAdapter()
    await new PresentationChallengeStore({ ...options, adapter }).issue(door)
    const [record] = adapter.list()
    expect(record).toMatchObject({ version: 2, credential_family: 'human-membership', state: 'ISSUED' })
    // Changes only the copy that list returned; a second list must still read ISSUED from the
    // adapter's own record.
    record!.state = 'CANCELLED'
    expect(adapter.list()).toMatchObject([{ state: 'ISSUED' }])
  })
})

/**
 * The test above reads these constants only when it runs, after the whole module has been
 * evaluated, so they may be declared below it.
 */
const pins = [{ verifier_id: 'door', audience: AUDIENCE }]
const options = { registry: profiles, verifierRegistry: createVerifierAudienceRegistry(pins), now: () => NOW }
const door = { ...humanFields, verifier_id: 'door' }

it.each([
  [
    'an adapter that lacks an operation',
    { adapter: { get: () => null } },
    'STORAGE',
    'challenge storage adapter is invalid',
  ],
  ['no verifiers', { verifierRegistry: null }, 'UNAVAILABLE', 'verifier registry is unavailable'],
  ['no clock', { now: NOW }, 'TIME', 'an injected clock is required'],
])('a store cannot be built with %s', (_what, change, code, message) => {
  const build = () => new PresentationChallengeStore({ ...options, ...change } as never)
  expect(build).toThrow(expect.objectContaining({ code, message }))
})

// Leaving the audience out takes the pinned one, but null is compared like any other value and so
// is refused.
it.each([
  ['a malformed verifier', { verifier_id: 'a b' }, {}, 'BINDING', 'verifier binding is invalid'],
  ['an unknown verifier', { verifier_id: 'roof' }, {}, 'BINDING', 'verifier is not approved'],
  ['another audience', { audience: 'https://other.example' }, {}, 'AUDIENCE', 'audience does not match'],
  ['an audience of null', { audience: null }, {}, 'AUDIENCE', 'audience does not match'],
  ['a broken clock', {}, { now: () => 1.5 }, 'TIME', 'clock value is invalid'],
  ['no profiles', {}, { registry: undefined }, 'UNAVAILABLE', 'credential profiles are unavailable'],
])('a request with %s is neither sent nor stored', async (_what, fields, change, code, message) => {
  const adapter = new InMemoryChallengeAdapter()
  const store = new PresentationChallengeStore({ ...options, adapter, ...change })
  await expect(store.issue({ ...door, ...fields } as never)).rejects.toMatchObject({ code, message })
  // Storing comes last in issue, so a refusal in an earlier step leaves nothing behind.
  expect(adapter.list()).toEqual([])
})

it.each([
  ['no list', {}, {}, 'verifier registry is invalid'],
  ['a setting that is no boolean', [], { allowLocalhost: 'yes' }, 'verifier registry is invalid'],
  ['a field too many', [{ ...pins[0], name: 'Door' }], {}, 'verifier registry is invalid'],
  ['a malformed id', [{ verifier_id: '', audience: AUDIENCE }], {}, 'verifier binding is invalid'],
  ['no audience', [{ verifier_id: 'door' }], {}, 'audience does not match'],
  ['plain HTTP', [{ verifier_id: 'door', audience: 'http://localhost' }], {}, 'audience scheme is not allowed'],
  ['one verifier twice', [...pins, ...pins], {}, 'verifier registry is invalid'],
])('verifier pins are refused with %s', (_what, entries, settings, message) => {
  expect(() => createVerifierAudienceRegistry(entries as never, settings as never)).toThrow(message)
})

it('allows localhost in requests when the pins allow it', async () => {
  const local = [{ verifier_id: 'door', audience: 'http://localhost:3000' }]
  const verifierRegistry = createVerifierAudienceRegistry(local, { allowLocalhost: true })
  const store = new PresentationChallengeStore({ ...options, verifierRegistry })
  const request = await store.issue(door)
  expect(request.audience).toBe('http://localhost:3000')
  // A request doesn't carry its verifier, so consume needs the id beside it. The localhost setting
  // reaches this second check from the registry too.
  await expect(store.consume({ ...request, verifier_id: 'door' })).resolves.toMatchObject({ request })
})

/*
 * Builds registries from single profiles with one fault each, then from several versions of one
 * profile, and looks at what is refused, kept or found. Definitions are checked while the registry
 * is built, whereas the state of a profile matters only in `resolve`. Refusals are compared as
 * code and message together, so a change of wording fails here too.
 */
import { describe, expect, it } from 'vitest'
import { createCredentialProfileRegistry } from './profiles.ts'
import { aProfile } from './test/a-request.ts'
import { refusalOf } from './test/refusal.ts'

const INVALID = 'INVALID_PROFILE: credential profile definition is invalid'
const circular: Record<string, unknown> = {}
// Without the check of its parents, `frozenCopy` would descend into this object forever.
circular.self = circular

describe('credential profiles', () => {
  // The row with another suite and no id fixes an order: `assertProfile` looks at the id before
  // the suite, so the general refusal wins.
  it.each([
    ['an unknown state', { state: 'DRAFT' }, INVALID],
    ['version 0', { version: 0 }, INVALID],
    ['a repeated claim', { issuer_signed_claims: ['tier', 'tier'] }, INVALID],
    ['257 claims', { issuer_signed_claims: Array.from({ length: 257 }, (_, i) => `c${i}`) }, INVALID],
    ['another suite', { suite: 'OTHER', holder_binding: '' }, 'UNSUPPORTED_SUITE: credential suite is not supported'],
    ['another suite and no id', { suite: 'OTHER', profile_id: '' }, INVALID],
    ['an empty trust policy', { issuer_trust_policy: {} }, INVALID],
    ['a date', { issuer_trust_policy: { since: new Date() } }, INVALID],
    ['a number that JSON cannot hold', { weight: Number.NaN }, INVALID],
    ['a value that contains itself', { more: circular }, INVALID],
    ['a reserved key', { more: [JSON.parse('{"__proto__":{}}')] }, INVALID],
  ])('are refused with %s', (_what, fields, refusal) => {
    expect(refusalOf(() => createCredentialProfileRegistry([aProfile(fields as object)]))).toBe(refusal)
  })

  it('are refused when one comes twice or when there is no list', () => {
    // Both have the same id and version; the same id with another version is accepted, as the next
    // test shows.
    expect(refusalOf(() => createCredentialProfileRegistry([aProfile(), aProfile()]))).toBe(INVALID)
    expect(refusalOf(() => createCredentialProfileRegistry({} as never))).toBe(INVALID)
  })

  it('are copies that nobody can change', () => {
    const given = aProfile({ more: { list: [1] } })
    const registry = createCredentialProfileRegistry([given, aProfile({ version: 2 })])
    const kept = registry.resolve('membership', 1)
    expect(registry.size).toBe(2)
    // Has to come before the push, which makes `given` differ from the copy.
    expect(kept).toEqual(given)
    ;(given.issuer_signed_claims as string[]).push('income')
    expect(kept.issuer_signed_claims).not.toContain('income')
    // Freezing reaches lists nested in further fields, and `push` on a frozen array throws.
    expect(() => (kept.more as { list: number[] }).list.push(2)).toThrow(TypeError)
  })

  it.each([
    ['other', 1, false, 'UNKNOWN_PROFILE: credential profile is not approved'],
    ['membership', 4, false, 'PROFILE_VERSION: credential profile version is not approved'],
    ['membership', 2, false, 'PROFILE_PILOT: credential pilot is disabled'],
    ['membership', 2, true, ''],
    ['membership', 3, true, 'PROFILE_RETIRED: credential profile is retired'],
  ])('are found only while requests may use them: %s %i (pilots: %s)', (id, version, pilotEnabled, refusal) => {
    // One id with three versions: asking for 4 refuses the version, not the id, and enabling
    // pilots opens 2 but never the retired 3.
    const versions = [aProfile(), aProfile({ version: 2, state: 'PILOT' }), aProfile({ version: 3, state: 'RETIRED' })]
    const registry = createCredentialProfileRegistry(versions, { pilotEnabled })
    expect(refusalOf(() => registry.resolve(id, version))).toBe(refusal)
  })
})

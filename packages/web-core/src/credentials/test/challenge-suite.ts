import { beforeEach, describe, expect, it } from 'vitest'
import type { ChallengeAdapter } from '../../records/index.ts'
import { type ChallengeStoreOptions, PresentationChallengeStore } from '../challenge-store.ts'
import { createVerifierAudienceRegistry } from '../verifier-audiences.ts'
import { AUDIENCE, humanFields, NOW, profiles } from './a-request.ts'

const door = { ...humanFields, verifier_id: 'door' }
const gate = { ...humanFields, verifier_id: 'gate' }
const verifiers = [
  { verifier_id: 'door', audience: AUDIENCE },
  { verifier_id: 'gate', audience: AUDIENCE },
]

/** What every challenge adapter promises. `open` returns two adapters that share their challenges. */
export function keepsChallenges(open: () => [ChallengeAdapter, ChallengeAdapter]): void {
  let now = NOW
  let adapters: [ChallengeAdapter, ChallengeAdapter]
  let store: PresentationChallengeStore
  const storeOver = (adapter: ChallengeAdapter, options: Partial<ChallengeStoreOptions> = {}) =>
    new PresentationChallengeStore({
      adapter,
      registry: profiles,
      verifierRegistry: createVerifierAudienceRegistry(verifiers),
      now: () => now,
      ...options,
    })

  beforeEach(() => {
    now = NOW
    adapters = open()
    store = storeOver(adapters[0])
  })

  describe('a challenge', () => {
    it('is used up by exactly one of twenty simultaneous uses', async () => {
      const request = await store.issue(door)
      const stores = [store, storeOver(adapters[1])]
      const uses = Array.from({ length: 20 }, (_, i) => stores[i % 2]!.consume({ ...request, verifier_id: 'door' }))
      const results = await Promise.allSettled(uses)
      const refusals = results.filter((result) => result.status === 'rejected').map(({ reason }) => reason)
      expect(refusals).toHaveLength(19)
      for (const refusal of refusals) {
        expect(refusal).toMatchObject({ code: 'STATE', message: 'challenge is not issued' })
      }
    })

    it('is used up or cancelled, never both', async () => {
      const request = { ...(await store.issue(door)), verifier_id: 'door' }
      const ends = await Promise.allSettled([store.consume(request), store.cancel(request)])
      expect(ends.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
    })

    it('comes back as it was stored, with the request and the time of its use', async () => {
      const request = await store.issue({ ...door, lifetime_seconds: 60 })
      const issued = await store.get({ verifier_id: 'door', nonce: request.nonce })
      expect(issued).toMatchObject({ state: 'ISSUED', verifier_id: 'door', issued_at: NOW, expires_at: NOW + 60 })
      expect(Object.keys(issued!)).not.toContain('consumed_at')
      expect(JSON.stringify(issued)).not.toContain(request.nonce)

      now += 59
      const consumed = await store.consume({ ...request, verifier_id: 'door' })
      expect(consumed).toEqual({ ...issued, request, state: 'CONSUMED', consumed_at: NOW + 59 })
      const { request: _, ...stored } = consumed
      expect(await store.get({ verifier_id: 'door', nonce: request.nonce })).toEqual(stored)
    })

    it.each([
      ['another purpose', { purpose: 'Something else' }, 'BINDING', 'challenge binding does not match'],
      ['other claims', { requested_claims: ['tier'] }, 'BINDING', 'challenge binding does not match'],
      ['another nonce', { nonce: 'A'.repeat(43) }, 'NOT_FOUND', 'challenge was not found'],
      ['a broken nonce', { nonce: 'A' }, 'NONCE', 'nonce is invalid'],
      ['another verifier', { verifier_id: 'gate' }, 'NOT_FOUND', 'challenge was not found'],
      ['an unknown verifier', { verifier_id: 'roof' }, 'NOT_FOUND', 'challenge was not found'],
    ])('refuses an answer with %s and stays open', async (_what, change, code, message) => {
      const request = { ...(await store.issue(door)), verifier_id: 'door' }
      await expect(store.consume({ ...request, ...change })).rejects.toMatchObject({ code, message })
      await expect(store.consume(request)).resolves.toMatchObject({ state: 'CONSUMED' })
    })

    it('ends when its time is up, and not before', async () => {
      const request = { ...(await store.issue(door)), verifier_id: 'door' }
      now = request.expires_at - 1
      await expect(store.expire(request)).rejects.toThrow('challenge is not expired')
      now = request.expires_at
      await expect(store.consume(request)).rejects.toMatchObject({ code: 'EXPIRED' })
      await expect(store.get(request)).resolves.toMatchObject({ state: 'ISSUED' })
      await expect(store.expire(request)).resolves.toBe(true)
      await expect(store.expire(request)).rejects.toThrow('challenge is not issued')
      await expect(store.get(request)).resolves.toMatchObject({ state: 'EXPIRED', expired_at: now })
    })

    it('is not used up when its time runs out during the use', async () => {
      const request = { ...(await store.issue(door)), verifier_id: 'door' }
      const readings = [request.expires_at - 1, request.expires_at]
      const slow = storeOver(adapters[0], { now: () => readings.shift()! })
      await expect(slow.consume(request)).rejects.toThrow('challenge is not issued')
      await expect(store.get(request)).resolves.toMatchObject({ state: 'ISSUED' })
    })

    it('can be cancelled once', async () => {
      const request = { ...(await store.issue(door)), verifier_id: 'door' }
      await expect(store.cancel(request)).resolves.toBe(true)
      await expect(store.cancel(request)).rejects.toThrow('challenge is not issued')
      await expect(store.consume(request)).rejects.toThrow('challenge is not issued')
      await expect(store.get(request)).resolves.toMatchObject({ state: 'CANCELLED', cancelled_at: NOW })

      const unknown = { verifier_id: 'door', nonce: 'A'.repeat(43) }
      await expect(store.cancel(unknown)).rejects.toThrow('challenge is not issued')
      await expect(store.expire(unknown)).rejects.toThrow('challenge was not found')
      await expect(store.get(unknown)).resolves.toBe(null)
    })
  })

  it('holds 256 live challenges for each verifier', async () => {
    const issued = await Promise.all(Array.from({ length: 255 }, () => store.issue(door)))
    const short = await store.issue({ ...door, lifetime_seconds: 10 })
    const isFull = async () => {
      await expect(store.issue(door)).rejects.toMatchObject({
        code: 'LIMIT',
        message: 'issued challenge limit reached',
      })
    }
    await isFull()
    await store.issue(gate)

    now = short.expires_at
    await store.issue(door)
    await isFull()
    await store.consume({ ...issued[0]!, verifier_id: 'door' })
    await store.issue(door)
    await isFull()
  })

  it('forgets whatever has expired, in any state', async () => {
    const consumed = { ...(await store.issue(door)), verifier_id: 'door' }
    await store.consume(consumed)
    await store.issue(gate)
    now += 1
    const last = { ...(await store.issue(door)), verifier_id: 'door' }
    now = consumed.expires_at
    await expect(store.purgeExpired()).resolves.toBe(2)
    await expect(store.consume(consumed)).rejects.toThrow('challenge was not found')
    await expect(store.consume(last)).resolves.toMatchObject({ state: 'CONSUMED' })
    await expect(store.purgeExpired(-1)).rejects.toThrow('clock value is invalid')
  })

  it('never stores two challenges under one key', async () => {
    const request = { ...(await store.issue(door)), verifier_id: 'door' }
    const record = (await store.get(request))!
    const insertion = await adapters[1].insertIssued({ ...record, request_digest: 'other' }, { now, limit: 256 })
    expect(insertion).toEqual({ ok: false, reason: 'DUPLICATE' })
    await expect(store.get(request)).resolves.toEqual(record)
  })
}

/*
 * Gives accounts vaults, keys and memberships in different states, runs `enrolVaultOwners`, and
 * compares who is a member after it and after later writes.
 */
import { expect, it } from 'vitest'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { aKeyBundle, aVault } from '../store/test/records.ts'

it('makes everybody who keeps keys or a vault here a member, once and from now on', () => {
  const store = new CiphertextStore()
  const home = (userId: string) => store.putVault(userId, `${userId}-home`, aVault({ id: `${userId}-home`, userId }))
  const member = (userId: string) => store.appMembership(userId, 'tavra')
  const active = (generation: number) => ({ generation, state: 'active', operationId: null })
  const end = (userId: string, state: 'suspended' | 'deleted') =>
    store.changeMembership(userId, { app: 'tavra', generation: 1, state, operationId: 'op', at: 1 })

  for (const userId of ['ada', 'back', 'leaving']) home(userId)
  store.putKeyBundle('bob', aKeyBundle({ userId: 'bob' }))
  // `gone` has neither keys nor a vault yet, so its deleted membership must stay. `back` has a
  // vault and moves from generation 1 to 2.
  for (const userId of ['back', 'leaving', 'gone']) store.enrolApp(userId, 'tavra', 1)
  end('back', 'deleted')
  end('gone', 'deleted')
  end('leaving', 'suspended')

  // The second run must change nothing: `back` stays at 2 instead of reaching 3.
  for (let start = 0; start < 2; start++) {
    store.enrolVaultOwners(start)
    expect(['ada', 'bob', 'back'].map(member)).toEqual([active(1), active(1), active(2)])
    expect([member('leaving')?.state, member('gone')?.state]).toEqual(['suspended', 'deleted'])
  }

  // No further run follows: these writes themselves enrol `eve` and `gone`. A suspended account
  // can still store a vault, but stays suspended.
  home('eve')
  store.putKeyBundle('eve', aKeyBundle({ userId: 'eve' }))
  home('gone')
  store.putVault('leaving', 'another', aVault({ id: 'another', userId: 'leaving' }))
  expect([member('eve'), member('gone')]).toEqual([active(1), active(2)])
  expect(member('leaving')?.state).toBe('suspended')
})

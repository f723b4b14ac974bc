/*
 * Enrols an account through the store and checks the returned membership as well as the stored
 * one. Each test has a fresh store, and `end` plays the part of a deletion by writing its result
 * straight into the table.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { CiphertextStore } from '../store/ciphertext-store.ts'

let store: CiphertextStore

beforeEach(() => {
  store = new CiphertextStore()
})

function end(state: 'suspended' | 'deleted') {
  // There is no `WHERE`, because a test has a single row by then. Generation 4 can't be mistaken
  // for a first enrolment.
  store.db.exec(`UPDATE account_app_memberships SET generation = 4, state = '${state}', operation_id = 'op-1'`)
}

describe('enrolling in an application', () => {
  it('starts the first generation and then changes nothing', () => {
    expect(store.appMembership('ada', 'mirel')).toBeNull()
    const membership = { generation: 1, state: 'active', operationId: null }
    expect(store.enrolApp('ada', 'mirel', 1000)).toEqual(membership)
    expect(store.enrolApp('ada', 'mirel', 2000)).toEqual(membership)
    expect(store.appMembership('ada', 'mirel')).toEqual(membership)
    expect(store.appMembership('ada', 'tavra')).toBeNull()
    // Still 1000: the enrolment at 2000 found an active membership and wrote nothing.
    expect(store.db.prepare('SELECT updated_at FROM account_app_memberships').all()).toEqual([{ updated_at: 1000 }])
  })

  it('starts a new generation after a deletion', () => {
    store.enrolApp('ada', 'mirel', 1000)
    end('deleted')
    // 4 + 1 = 5, and the new generation no longer names `op-1`.
    expect(store.enrolApp('ada', 'mirel', 2000)).toEqual({ generation: 5, state: 'active', operationId: null })
  })

  it('is refused while a deletion is pending', () => {
    store.enrolApp('ada', 'mirel', 1000)
    end('suspended')
    expect(() => store.enrolApp('ada', 'mirel', 2000)).toThrow(
      expect.objectContaining({ message: 'deletion pending', code: 'deletion_pending' }),
    )
    expect(store.appMembership('ada', 'mirel')).toEqual({ generation: 4, state: 'suspended', operationId: 'op-1' })
  })
})

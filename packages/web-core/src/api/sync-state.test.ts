/*
 * Feeds hand-made changes to `reduceSyncChanges` and compares the whole state that comes out, so
 * that a record which slipped in would show as well as one that is absent.
 */
import { expect, it } from 'vitest'
import type { ItemRecord, KeyBundle, SyncChange, VaultRecord } from '../records/index.ts'
import { reduceSyncChanges } from './sync-state.ts'

const keyBundle = { kind: 'userKeyBundle', revision: 1 } as KeyBundle
const vault = { kind: 'vault', id: 'home', revision: 1 } as VaultRecord
const item = { kind: 'item', id: 'bank', revision: 4 } as ItemRecord
const tombstone = { kind: 'item', id: 'bank', revision: 3, deleted: true } as ItemRecord

/**
 * `seq` is the same in every change, so only the place in the list can decide which one is later.
 * The default id suits records for which no id of their own matters.
 */
function change(entityType: string, record: object, entityId = 'ada'): SyncChange {
  return { seq: 1, entityType, entityId, revision: 1, record } as SyncChange
}

it('folds changes into a new state: the last one of each record counts, and none under another id', () => {
  const before = reduceSyncChanges({}, [change('userKeyBundle', keyBundle), change('item', item, 'bank')])
  // The tombstone has revision 3 and still replaces revision 4, because it comes later. The
  // records sent as `mail` and `work` carry the ids `bank` and `home`, so they are dropped.
  const after = reduceSyncChanges(before, [
    change('vault', vault, 'home'),
    change('item', tombstone, 'bank'),
    change('item', item, 'mail'),
    change('vault', vault, 'work'),
    change('sharingIdentity', { kind: 'sharingIdentity' }),
  ])
  expect(before).toEqual({ keyBundle, vaults: new Map(), items: new Map([['bank', item]]) })
  expect(after).toEqual({ keyBundle, vaults: new Map([['home', vault]]), items: new Map([['bank', tombstone]]) })
})

// Record and change name the same id here, so only the check of its form can refuse it. The last
// two need the check for a string: as text, `null` and `['mail']` would match the pattern.
it.each(['', 'mail\nNODE_OPTIONS=--import=x', 'a b', "a'$(b)", '../a', 'a'.repeat(129), null, ['mail']])(
  'ignores what has %j as its id',
  (id) => {
    const { items } = reduceSyncChanges({}, [change('item', { ...item, id }, id as string)])
    expect(items).toEqual(new Map())
  },
)

it('returns an equal state in new maps when nothing changed', () => {
  const state = reduceSyncChanges({}, [change('vault', vault, 'home')])
  const same = reduceSyncChanges(state, [])
  expect(same).toEqual(state)
  expect(same.vaults).not.toBe(state.vaults)
  expect(same.items).not.toBe(state.items)
})

it('ignores a revision that no vault ever reaches, since there could be none after it', () => {
  const state = reduceSyncChanges({}, [
    change('vault', vault, 'home'),
    change('vault', { ...vault, revision: Number.MAX_SAFE_INTEGER }, 'home'),
  ])
  expect(state.vaults).toEqual(new Map([['home', vault]]))
})

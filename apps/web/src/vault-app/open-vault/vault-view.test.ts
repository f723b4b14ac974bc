/*
 * Checks which item vaultView puts beside the list and which two versions of an item it pairs as a
 * conflict. Each case lays a few fields over nothingOpen, so the rest of the state stays the same
 * between cases.
 */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { expect, it } from 'vitest'
import { nothingOpen, type OpenVault } from '../state.ts'
import { vaultView } from './vault-view.ts'

/**
 * The length of the id becomes the day of updatedAt: bank gets 2026-01-04 and newer 2026-01-05. An
 * id needs one to nine characters to give a valid date.
 */
function anItem(id: string, payload: object = {}): DecryptedItem {
  const updatedAt = `2026-01-0${id.length}T00:00:00.000Z`
  return { record: { id, vaultId: 'personal' }, payload: { type: 'login', title: id, updatedAt, ...payload } } as never
}

const bank = anItem('bank')
const newer = anItem('newer')
/**
 * Eight letters give it the latest date of the three, yet no case expects it as the active item.
 */
const identity = anItem('internal', { type: '__sharing_identity' })

it.each<[string, Partial<OpenVault>, DecryptedItem | null, boolean]>([
  ['the first of the list, without opening it', {}, newer, false],
  ['the one that was opened', { panel: 'bank' }, bank, true],
  ['the first, when the opened one is not there', { panel: 'gone' }, newer, false],
  ['none beside a panel', { panel: '__security__' }, null, false],
  ['none while somebody searches', { query: 'b' }, null, false],
  ['none that the product keeps for itself', { panel: 'internal' }, newer, false],
])('shows %s', (_case, open, activeItem, isOpened) => {
  expect(vaultView({ ...nothingOpen, items: [bank, newer, identity], ...open })).toMatchObject({ activeItem, isOpened })
})

it.each([
  ['an item', 'bank', ['bank', 'copy']],
  ['its copy', 'copy', ['bank', 'copy']],
  ['a copy of the copy', 'copy-2', ['copy', 'copy-2']],
  ['a copy whose item is gone, and which has a copy itself', 'lone', ['lone', 'lone-2']],
  ['an item that nobody else has changed', 'newer', undefined],
])('finds the two versions of %s', (_case, panel, ids) => {
  // Each pair is an id and the item it conflicts with. The item named gone is not in the list, so
  // lone counts as an original for lone-2.
  const copies = [
    ['copy', 'bank'],
    ['copy-2', 'copy'],
    ['lone', 'gone'],
    ['lone-2', 'lone'],
  ].map(([id, conflictOf]) => anItem(id!, { conflictOf }))
  const { conflict } = vaultView({ ...nothingOpen, items: [bank, newer, ...copies], panel })
  expect(conflict && [conflict.current.record.id, conflict.copy.record.id]).toEqual(ids ?? null)
})

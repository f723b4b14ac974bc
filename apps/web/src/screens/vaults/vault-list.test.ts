/*
 * Checks which vaults are listed and what each is called, with records cut down to an id and a
 * deleted flag.
 */
import type { VaultRecord } from '@orvane-tavra/web-core/records'
import { expect, it } from 'vitest'
import { vaultList } from './vault-list.ts'

const vault = (id: string, deleted = false) => ({ id, deleted }) as VaultRecord

it('names the vaults by their place among those that are listed', () => {
  const vaults = [vault('__system-1'), vault('family'), vault('gone', true), vault('personal-7'), vault('work')]
  // Places are counted after filtering: family 0, personal-7 1, work 2. Personal uses up its
  // place, so work becomes Vault 3.
  expect(vaultList(vaults).map(({ vault, name }) => [vault.id, name])).toEqual([
    ['family', 'Vault 1'],
    ['personal-7', 'Personal'],
    ['work', 'Vault 3'],
  ])
})

it.each([
  ['an older personal vault', 'personal', 'Personal'],
  ['a name that only begins alike', 'personality', 'Vault 1'],
])('knows %s', (_case, id, name) => {
  expect(vaultList([vault(id)])[0]?.name).toBe(name)
})

/*
 * Takes plain payloads through `importItems` with a session from `aVault` and a stub `putItem`
 * that hands each record straight back, then decrypts the returned records. The expectations
 * therefore describe what can be read back after encryption, not just what was prepared for
 * saving. The last test feeds such decrypted payloads to `missingItems`, as a second attempt at a
 * broken-off import would.
 */
import { expect, it, vi } from 'vitest'
import { aVault } from '../../test/a-vault.ts'
import type { ItemRecord } from '../records/index.ts'
import { decryptItemRecords } from '../vault/index.ts'
import { importItems, missingItems } from './index.ts'

it('saves items with the date of their save and with one-time codes that work', async () => {
  const { session } = await aVault()
  const putItem = async (record: ItemRecord) => ({ record, syncSeq: 1 })
  const onSaved = vi.fn()
  // The first link says nothing that a bare secret can't, so only its secret is expected, in
  // capitals. The second asks for 8 digits, which would be lost with the link, so it stays whole.
  const totpSecrets = [
    'otpauth://totp/Bank:ada?secret=jbswy3dpehpk3pxp&issuer=Bank',
    'otpauth://totp/Shop?secret=JBSWY3DPEHPK3PXP&digits=8',
    undefined,
  ]
  const items = totpSecrets.map((totpSecret) => ({ type: 'login', password: ' =1 ', totpSecret }))
  const records = await importItems({ api: { putItem }, session, items, onSaved })

  // Twelve characters fit between T and Z, as in 09:30:00.000.
  const date = expect.stringMatching(/^\d{4}-\d\d-\d\dT[\d:.]{12}Z$/)
  const common = { type: 'login', password: ' =1 ', createdAt: date, updatedAt: date }
  expect((await decryptItemRecords(session, records)).map(({ payload }) => payload)).toEqual([
    { ...common, totpSecret: 'JBSWY3DPEHPK3PXP' },
    { ...common, totpSecret: totpSecrets[1] },
    common,
  ])
  expect(onSaved).toHaveBeenCalledTimes(3)
})

it('saves the first website of several addresses as the link, and the others in the notes', async () => {
  const { session } = await aVault()
  const putItem = async (record: ItemRecord) => ({ record, syncSeq: 1 })
  // In the second login the https address wins although it comes last. In the third no scheme
  // follows the comma, so the address stays whole and no notes arise.
  const items = [
    { type: 'login', url: 'https://a.example,https://b.example, http://c.example', notes: ' mine ' },
    { type: 'login', url: 'androidapp://com.bank,bank.example,https://bank.example/login' },
    { type: 'login', url: 'https://a.example/?at=1,2' },
  ]
  const records = await importItems({ api: { putItem }, session, items })
  expect((await decryptItemRecords(session, records)).map(({ payload }) => [payload.url, payload.notes])).toEqual([
    ['https://a.example', ' mine \nhttps://b.example\nhttp://c.example'],
    ['https://bank.example/login', 'androidapp://com.bank\nbank.example'],
    ['https://a.example/?at=1,2', undefined],
  ])
})

it('finds what an import that broke off has not saved, whatever became of the saved items', async () => {
  const { session } = await aVault()
  const putItem = async (record: ItemRecord) => ({ record, syncSeq: 1 })
  const logins = ['Bank', 'Mail', 'Shop'].map((title) => ({
    type: 'login',
    title,
    username: 'ada',
    password: 'x',
    notes: '',
    totpSecret: 'otpauth://totp/A?secret=jbswy3dpehpk3pxp',
    collection: 'Imported',
  }))
  const records = await importItems({ api: { putItem }, session, items: logins.slice(0, 2) })
  const [bank, mail] = (await decryptItemRecords(session, records)).map(({ payload }) => payload)
  expect(missingItems(logins, [bank!, mail!])).toEqual([logins[2]])
  // Still counts as held: missing notes equal the export's empty ones, the collection is ignored,
  // and `pinned` isn't in the export. Mail's changed password makes it missing again, beside Shop.
  const edited = { ...bank, notes: undefined, collection: 'Money', pinned: true }
  expect(missingItems(logins, [edited, { ...mail, password: 'changed' }])).toEqual(logins.slice(1))
})

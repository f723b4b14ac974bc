/*
 * Imports two or three small logins and disturbs the run by a lost connection, a closed panel, a
 * second import or a lock. The progress callback serves as the lever: it runs after each saved
 * item, so a test can step in at a known point of the run. What counts afterwards is the wording
 * of the error or notice and which items the vault holds.
 */
import { expect, it, vi } from 'vitest'
import { PANELS } from '../../lib/places.ts'
import { update } from '../app.ts'
import { lockVault } from '../lock-vault.ts'
import { closePanel, openPanel } from '../open-vault/selection.ts'
import { findMissing, importItems, tellStoppedRun } from './add-items.ts'
import { aPersonForEachTest, loseConnection } from './test/a-person-for-each-test.ts'

const { person, openVault } = aPersonForEachTest()

const threeLogins = ['Bank', 'Mail', 'Shop'].map((title) => ({ type: 'login', title }))

it('says how far an import came, and shows what it saved', async () => {
  const { app } = person
  const onProgress = vi.fn()
  loseConnection('PUT', { after: 2 })
  await expect(importItems(app, threeLogins, onProgress)).rejects.toThrow(
    'Saved 2 of 3 items, then the server could not be reached.',
  )
  expect(onProgress.mock.calls).toEqual([
    [1, 3],
    [2, 3],
  ])
  expect(person.titles()).toEqual(['Bank', 'Mail'])
  // Brings the connection back, which findMissing needs because it refreshes the vault first. Bank
  // and Mail are held by then, so only Shop is left.
  vi.restoreAllMocks()
  expect(await findMissing(app, threeLogins)).toEqual([threeLogins[2]])
})

it.each([
  ['says nothing more to somebody who has stayed with an import', () => {}, ''],
  ['tells somebody who has left an import how it ended', () => closePanel(person.app), '3 items saved and encrypted.'],
])('%s', async (_case, go, notice) => {
  const { app } = person
  openPanel(app, PANELS.import)
  await importItems(app, threeLogins, go)
  expect(openVault().notice).toBe(notice)
})

it('runs one import at a time', async () => {
  const { app } = person
  let second: Promise<unknown> | undefined
  await importItems(app, threeLogins, () => {
    // The callback runs three times, but `??=` starts the second import only at the first. One
    // item is counted by then, hence "1 of 3". Catching the error at once keeps the rejection from
    // going unhandled until it is awaited below.
    second ??= importItems(app, threeLogins).catch((error) => error.message)
  })
  expect(await second).toBe(
    'Another import or restore is still under way: 1 of 3 items are saved. Try again when it has ended.',
  )
  expect(person.titles()).toEqual(['Bank', 'Mail', 'Shop'])
})

it('says after the next unlock how far an import came that a lock has stopped', async () => {
  const { app } = person
  update(app, { place: { view: 'unlocked' } })
  // Locks after the first of two items, so the run is put aside with 1 of 2 saved.
  const importing = importItems(app, [{ title: 'Bank' }, { title: 'Mail' }], () => lockVault(app))
  await expect(importing).rejects.toThrow('vault is locked')
  // The stopped run itself leaves no notice. Only tellStoppedRun adds it.
  expect(openVault().notice).toBe('')
  tellStoppedRun(app)
  expect(openVault().notice).toBe('Your import or restore stopped when the vault was locked: 1 of 2 items were saved.')
})

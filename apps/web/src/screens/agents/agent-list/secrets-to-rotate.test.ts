/*
 * Checks which secrets remain on the rotation list and under which titles. Small helpers build
 * touches, saved logins and changed logins, and the cases run with the result of a stop and
 * without one.
 */
import { applySecretChange, type ItemPayload, markNeedsRotation } from '@orvane-tavra/web-core'
import { expect, it } from 'vitest'
import { anItem } from '../test/agent-records.ts'
import { secretsToRotate } from './secrets-to-rotate.ts'

/**
 * The touch falls after the creation date of `saved`, so an unchanged login counts as still
 * exposed.
 */
const touch = (itemId: string, operation = 'USE') => ({
  itemId,
  title: itemId,
  type: 'login',
  agents: ['claude'],
  operations: [operation],
  lastTouchedAt: '2026-03-01T00:00:00.000Z',
})
const saved = { type: 'login', password: 'old', createdAt: '2026-01-01T00:00:00.000Z' }
const replaced = (payload: ItemPayload) => applySecretChange(payload, { ...payload, password: 'new' })
const ids = (...secrets: Parameters<typeof secretsToRotate>) => secretsToRotate(...secrets).map(({ itemId }) => itemId)

it('lists each secret that an agent had until it is changed, with or without a flag', () => {
  const flagged = markNeedsRotation(saved, touch('bank'))
  const afterStop = { touched: [touch('bank'), touch('mail')], flagged: [touch('elsewhere')], isComplete: true }
  const mail = anItem('mail', saved)

  // "bank" is both touched and flagged but appears once, as entries are keyed by item id.
  // "elsewhere" isn't among the items, so nothing can show that it was changed.
  expect(ids([anItem('bank', flagged), mail], afterStop)).toEqual(['bank', 'mail', 'elsewhere'])
  expect(ids([anItem('bank', replaced(flagged)), anItem('mail', replaced(saved))], afterStop)).toEqual(['elsewhere'])
  // After a lock only the flags are left.
  expect(ids([anItem('bank', flagged), mail], null)).toEqual(['bank'])
  // "mail" was never flagged, so without the stop's result nothing points to it.
  expect(ids([anItem('bank', replaced(flagged)), mail], null)).toEqual([])
})

it('tells two logins of one site apart, whether or not they are flagged', () => {
  const hub = (id: string) => anItem(id, { ...saved, title: 'hub.example', username: id })
  const afterStop = { touched: [{ ...touch('noor'), title: 'hub.example' }], flagged: [], isComplete: true }
  const items = [anItem('maya', markNeedsRotation(hub('maya').payload, touch('maya'))), hub('noor')]
  const titles = secretsToRotate(items, afterStop).map(({ title }) => title)
  // Sorted because the order isn't the point here: the touched "noor" would come before the
  // flagged "maya".
  expect(titles.sort()).toEqual(['hub.example, maya', 'hub.example, noor'])
})

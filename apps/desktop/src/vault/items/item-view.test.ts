/*
 * Feeds itemView payloads that mix good values with malformed ones, and compares what comes out.
 * The API key's view is compared whole, so a field that shouldn't be shown fails the test. The
 * login's view is matched in part, so what must be missing from it is checked separately. A
 * malformed value comes out as an empty text or null, or its entry is dropped.
 */
import type { ItemPayload } from '@orvane-tavra/web-core/vault'
import { expect, it } from 'vitest'
import { itemView } from './item-view.ts'

const place = { id: 'item-1', vaultId: 'personal', revision: 3 }
const viewOf = (payload: ItemPayload) => itemView(place, payload)
const apiKey = (payload: ItemPayload) => viewOf({ type: 'api_secret', secret: 'sk-Grün&geheim"🔑', ...payload })

it('shows an API key without its value', async () => {
  const rotation = { status: 'needed' } as ItemPayload['rotation']
  // The notes must not appear in the view, and the endpoint loses its user, password, query and
  // fragment.
  const payload = { title: 'Models', notes: 'mine', endpoint: 'https://me:pw@api.example/v1?a=b#c', rotation }
  // February has no 30th, so updatedAt becomes null and doesn't roll over into March.
  expect(await apiKey({ ...payload, createdAt: '2024-01-01T00:00:00Z', updatedAt: '2024-02-30T00:00:00Z' })).toEqual({
    ...place,
    type: 'api_secret',
    title: 'Models',
    collection: '',
    createdAt: '2024-01-01T00:00:00.000Z',
    updatedAt: null,
    service: '',
    endpoint: 'https://api.example/v1',
    rotateUrl: '',
    hasSecret: true,
    needsRotation: true,
  })
})

it('shows a login with its secrets, and of its passkeys and history what a person knows', async () => {
  const passkey = { credentialId: 'c1', rpId: 'bank.example', userName: 'ada', createdAt: 'yesterday', privateKey: 'k' }
  const view = await viewOf({
    type: 'login',
    title: 'T'.repeat(201),
    password: 'pw',
    username: 7 as never,
    unknown: 'of another client',
    passkeys: [{ rpId: 'without an id' }, ...Array(149).fill(passkey)],
    secretHistory: [
      { field: 'secret', value: 'sk', replacedAt: '' },
      { field: 'password', value: 'old', replacedAt: '2024-01-01T00:00:00.000Z' },
      { field: 'password', value: 'older', replacedAt: 'once' },
    ],
    rotation: { status: 'needed', reason: 'agents_stopped', agents: ['a', 7], operations: ['USE', 'FLY'] } as never,
    secretChangedAt: '2024-01-01T00:00:00.5Z',
    conflictOf: 'item-0',
  })
  expect(view).toMatchObject({
    title: 'T'.repeat(200),
    password: 'pw',
    username: '',
    secretHistory: [
      { field: 'password', value: 'old', replacedAt: '2024-01-01T00:00:00.000Z' },
      { field: 'password', value: 'older', replacedAt: null },
    ],
    rotation: { status: 'needed', reason: 'agents_stopped', flaggedAt: null, agents: ['a'], operations: ['USE'] },
    secretChangedAt: null,
    conflictOf: 'item-0',
    conflictAt: null,
  })
  expect(view).not.toHaveProperty('unknown')
  // Of the 150 stored entries the first 100 are taken, and only then is the one without an id
  // dropped. That leaves 99, not 100.
  expect(view!.passkeys).toHaveLength(99)
  const shown = { credentialId: 'c1', rpId: 'bank.example', userName: 'ada', userDisplayName: '', createdAt: null }
  expect(view!.passkeys![0]).toEqual(shown)
})

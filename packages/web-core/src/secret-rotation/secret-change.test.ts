import { describe, expect, it } from 'vitest'
import type { ItemPayload } from '../item-types/index.ts'
import { applySecretChange, confirmSecretChange } from './secret-change.ts'

const now = new Date('2026-03-04T05:06:07.890Z')
const replacedAt = now.toISOString()
const rotation = { status: 'needed', agents: ['a'] } as unknown as ItemPayload['rotation']
const secretHistory = [{ field: 'password', value: 'one', replacedAt: '2025' }]

describe('an edit', () => {
  it.each([
    [
      'leaves everything remembered when the secret stays, though the editor dropped it',
      { type: 'login', password: 'two', rotation, secretHistory, secretChangedAt: '2025' },
      { type: 'login', password: 'two', title: 'New' },
      { type: 'login', password: 'two', title: 'New', rotation, secretHistory, secretChangedAt: '2025' },
    ],
    [
      'keeps the replaced password and clears the flag',
      { type: 'login', password: 'one', rotation },
      { type: 'login', password: 'two', rotation },
      {
        type: 'login',
        password: 'two',
        secretHistory: [{ field: 'password', value: 'one', replacedAt }],
        secretChangedAt: replacedAt,
      },
    ],
    [
      'keeps the first value until it is confirmed, however often the secret changes',
      { type: 'login', password: 'two', secretHistory, secretChangedAt: '2025' },
      { type: 'login', password: 'three' },
      { type: 'login', password: 'three', secretHistory, secretChangedAt: replacedAt },
    ],
    [
      'has nothing to keep of a secret that was empty',
      { type: 'api_secret' },
      { type: 'api_secret', secret: 'one' },
      { type: 'api_secret', secret: 'one', secretChangedAt: replacedAt },
    ],
    [
      'counts the text of a note as its secret, without keeping it',
      { type: 'secure_note', notes: 'one', rotation },
      { type: 'secure_note', notes: 'two' },
      { type: 'secure_note', notes: 'two', secretChangedAt: replacedAt },
    ],
    [
      'that changes the type changes the secret',
      { type: 'api_secret', secret: 'one', rotation },
      { type: 'secure_note', secret: 'one' },
      {
        type: 'secure_note',
        secret: 'one',
        secretHistory: [{ field: 'secret', value: 'one', replacedAt }],
        secretChangedAt: replacedAt,
      },
    ],
    [
      'of a card has no secret that counts',
      { type: 'card', pin: '1' },
      { type: 'card', pin: '2' },
      { type: 'card', pin: '2' },
    ],
    [
      'survives what another client wrote',
      { type: 'login', password: 7, secretHistory: 'none' },
      { type: 'login', password: '8', secretHistory: null },
      {
        type: 'login',
        password: '8',
        secretHistory: [{ field: 'password', value: '7', replacedAt }],
        secretChangedAt: replacedAt,
      },
    ],
  ])('%s', (_name, previous, next, saved) => {
    expect(applySecretChange(previous as ItemPayload, next as ItemPayload, now)).toStrictEqual(saved)
  })
})

it('starts a new item with nothing remembered', () => {
  const copied = { type: 'login', password: 'two', rotation, secretHistory, secretChangedAt: '2025' }
  expect(applySecretChange(null, copied, now)).toStrictEqual({ type: 'login', password: 'two' })
})

it('forgets the replaced secret once the new one is confirmed', () => {
  const payload = { type: 'login', password: 'two', secretHistory, secretChangedAt: '2025' }
  expect(confirmSecretChange(payload)).toStrictEqual({ type: 'login', password: 'two', secretChangedAt: '2025' })
})

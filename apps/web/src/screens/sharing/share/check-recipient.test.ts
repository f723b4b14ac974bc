/*
 * Runs `checkRecipient` for one recipient, Ben, against combinations of sharing code, confirmed
 * pins and acknowledgement. In the table, a row's alerts list just what differs from the quiet
 * defaults, and a label of undefined means that no card may appear. The notes are left out of the
 * table and have a test of their own.
 */
import { emptyRecipientPins, parseSharingCode, sharingCode, withRecipientPin } from '@orvane-tavra/web-core'
import type { SharingIdentity } from '@orvane-tavra/web-core/records'
import { expect, it } from 'vitest'
import { checkRecipient } from './check-recipient.ts'

const ben = { userId: 'ben', keyId: `sha256:${'b'.repeat(64)}` } as SharingIdentity
/**
 * The same person with another key id, so a pin or code made from it contradicts `ben` by the key
 * alone.
 */
const before = { ...ben, keyId: `sha256:${'0'.repeat(64)}` }

const code = parseSharingCode(sharingCode(ben))
const oldCode = parseSharingCode(sharingCode(before))
const verifiedAt = '2026-03-01T12:00:00.000Z'
const never = emptyRecipientPins()
const same = withRecipientPin(null, ben, verifiedAt)
const other = withRecipientPin(null, before, verifiedAt)
/**
 * This pin holds Ben's current key but is marked as a conflict. The table expects `replacedPin`
 * for it, so a conflict outweighs the equal key.
 */
const both = { ...same, pins: { ben: { ...same.pins.ben!, conflict: true } } }

const wrong = { isCodeWrong: true }
/**
 * Compares the date and not the key id, because `other` and `both` pin different keys.
 */
const changed = { replacedPin: expect.objectContaining({ verifiedAt }) }

// biome-ignore format: a table reads by its columns
it.each([
  ['nobody has confirmed the key',             null,    never, false, {},      'Sharing-key fingerprint'],
  ['the key is the confirmed one',             null,    same,  false, {},      '✓ Same key you verified on 1 Mar 2026'],
  ['the key has changed',                      null,    other, false, changed, undefined],
  ['devices have confirmed different keys',    null,    both,  false, changed, undefined],
  ['the person will check the changed key',    null,    other, true,  changed, 'New sharing-key fingerprint'],
  ['the key they would check is remembered',   null,    same,  true,  {},      '✓ Same key you verified on 1 Mar 2026'],
  ['a code names the key',                     code,    never, false, {},      '✓ Verified with their sharing code'],
  ['a code explains the change',               code,    other, false, {},      '✓ Verified with their sharing code'],
  ['a code names the key that was confirmed',  code,    same,  false, {},      '✓ Same key you verified on 1 Mar 2026'],
  ['a code names another key',                 oldCode, never, false, wrong,   undefined],
  ['a code contradicts the confirmed key',     oldCode, same,  false, wrong,   undefined],
  ['a code names the key that was replaced',   oldCode, other, true,  wrong,   undefined],
  ["the confirmed keys can't be read",         null,    null,  true,  {},      undefined],
  ["not even the code helps without them",     code,    null,  true,  {},      undefined],
  ['a wrong code is told of without them',     oldCode, null,  true,  wrong,   undefined],
])('what is shown when %s', (_about, parsed, pins, isAcknowledged, alerts, label) => {
  const check = checkRecipient({ identity: ben, code: parsed }, pins, isAcknowledged)
  // The defaults come first so that a row can override them. A row with `{}` therefore still
  // asserts that no code is wrong and no pin was replaced.
  expect(check).toMatchObject({ isCodeWrong: false, replacedPin: null, ...alerts })
  // Without a card the optional chain gives undefined, which is what the held-back rows expect.
  expect(check.card?.label).toBe(label)
})

it('says whether a code speaks for a new key or for a changed one', () => {
  // The code matches in both calls, so the pins alone decide which note comes back.
  const note = (pins: typeof never) => checkRecipient({ identity: ben, code }, pins, false).card?.note
  expect(note(never)).toBe("Orvane Tavra remembers this key, so you won't need to check again.")
  expect(note(other)).toBe('Their key changed, and the code they sent matches the new one.')
})

/*
 * Tests the editor's state functions as plain calls, without rendering anything. A test builds a
 * state with startEditing, passes it through one or more moves, and compares the result. Where a
 * move must do nothing, toBe demands the very same state object, which is stricter than equal
 * contents. The one-time code gets the most cases, because its secret can come from a link, a
 * typed key, a scan or text left in the setup.
 */
import type { ItemPayload } from '@orvane-tavra/web-core'
import { describe, expect, it } from 'vitest'
import {
  applyTotpInput,
  changeSetup,
  closeSetup,
  type EditorState,
  endScan,
  finishEditing,
  hasUnsavedChanges,
  pickType,
  removePasskey,
  setSecretKey,
  setValue,
  startEditing,
} from './editor-state.ts'

const SECRET = 'JBSWY3DPEHPK3PXPJBSWY3DPEHPK3PXP'
const LINK = `otpauth://totp/Northline:maya?secret=${SECRET}`
const BAD_KEY = 'That secret key is invalid. Check the Base32 characters and try again.'

const edit = (payload: ItemPayload) => startEditing({ item: { payload } })

// The spread in setValue carries along fields the editor doesn't know, such as favourite. It also
// builds a new payload, so the item's own password remains old.
it('saves what another client wrote in an item, and leaves the item itself alone', () => {
  const payload = { type: 'login', title: 'Rail', password: 'old', favourite: { rank: 1 }, rotation: undefined }
  const state = setValue(edit(payload), 'password', 'new')
  expect(finishEditing(state)).toEqual({
    payload: { type: 'login', title: 'Rail', password: 'new', favourite: { rank: 1 } },
  })
  expect(payload.password).toBe('old')
})

it('starts a rotation with a new password of 24 characters', () => {
  const item = { payload: { type: 'login', title: 'Rail', password: 'old' } }
  const { payload } = startEditing({ item, initialGenerate: true })
  // The lookaheads ask for a small letter, a capital, a digit and a sign, in any order, within
  // exactly 24 characters.
  expect(payload.password).toMatch(/^(?=.*[a-z])(?=.*[A-Z])(?=.*\d)(?=.*[^\w]).{24}$/)
})

describe('picking a type', () => {
  // titleLeft starts out true here, so that a test can see it being reset.
  const written = {
    ...startEditing({}),
    titleLeft: true,
    payload: { type: 'login', title: 'Visa', notes: 'n', collection: 'Home', username: 'maya', totpSecret: SECRET },
  }

  it('keeps the title, the notes and the collection only', () => {
    const state = pickType(written, 'card')
    const { title, notes, collection, ...others } = state.payload
    expect([title, notes, collection]).toEqual(['Visa', 'n', 'Home'])
    expect(others).toEqual({ type: 'card', cardholder: '', number: '', expiry: '', cvv: '', pin: '' })
    expect(state.titleLeft).toBe(false)
  })

  // The early return also leaves round as it was, so the fields aren't built anew and shown
  // secrets aren't masked.
  it('loses nothing when it is the type that the item has already', () => {
    expect(pickType(written, 'login')).toBe(written)
  })

  // Both choices are saved with the type login, and only codeFirst tells them apart. Going from
  // one to the other therefore counts as a new pick and starts from a blank payload.
  it('starts a login with its one-time code, and drops the code when another type is picked', () => {
    const withCode = applyTotpInput(pickType(written, 'one_time_code'), LINK)
    expect(withCode).toMatchObject({ codeFirst: true, payload: { type: 'login', title: 'Visa', totpSecret: SECRET } })
    const login = pickType(withCode, 'login')
    expect(login).toMatchObject({
      codeFirst: false,
      setup: { open: false },
      payload: { type: 'login', totpSecret: '' },
    })
  })
})

describe('the one-time code', () => {
  // The last column is whether the setup is open afterwards. An accepted secret sets open to the
  // opposite of codeFirst, so only the item that starts with its code closes it.
  it.each([
    ['a link, which leaves the setup open', startEditing({ initialTotpOpen: true }), LINK, true],
    ['a key in groups', startEditing({ initialTotpOpen: true }), 'jbsw y3dp-ehpk3pxp jbswy3dpehpk3pxp', true],
    [
      'a link, which closes the setup of an item that starts with its code',
      startEditing({ initialType: 'one_time_code' }),
      LINK,
      false,
    ],
  ])('takes %s', (_what, state, input, open) => {
    // The state gets a text and an error first, to show that an accepted secret clears both.
    const next = applyTotpInput(changeSetup(state, { text: input, error: 'Wrong.' }), input)
    expect(next.payload.totpSecret).toBe(SECRET)
    expect(next.setup).toEqual({ open, method: 'paste', text: '', error: '' })
  })

  it('keeps the secret and the typed text when a link is refused', () => {
    // parseTotpInput throws for this period, and the catch branch touches nothing but the error.
    const state = changeSetup(edit({ type: 'login', totpSecret: SECRET }), { text: `${LINK}&period=60` })
    const next = applyTotpInput(state, `${LINK}&period=60`)
    expect(next.payload).toEqual(state.payload)
    expect(next.setup).toEqual({
      ...state.setup,
      error: 'This authenticator link uses settings Orvane Tavra cannot store yet.',
    })
  })

  it.each<[string, (state: EditorState) => EditorState]>([
    ['another type', (state) => pickType(state, 'card')],
    ['another way to set it up', (state) => changeSetup(state, { method: 'type' })],
    ['the rest of the form', (state) => changeSetup(state, { open: false })],
  ])('is not changed by a scan that ends after the person went on to %s', (_what, goOn) => {
    // Picking a type resets the method to paste and closes the setup, and the other two moves
    // change one of these. endScan needs an open setup with the method scan, so a late result is
    // dropped.
    const state = goOn(changeSetup(startEditing({ initialTotpOpen: true }), { method: 'scan' }))
    expect(endScan(state, { text: LINK })).toBe(state)
  })

  it('is taken from the typed text when the setup is closed, and a wrong text keeps the setup open once', () => {
    const type = (text: string) => changeSetup(startEditing({ initialTotpOpen: true }), { text })
    expect(closeSetup(type(LINK))).toMatchObject({ setup: { open: false, text: '' }, payload: { totpSecret: SECRET } })
    // The first close finds no error yet, tries the text and stays open with the message. The
    // second finds that message, drops the text and closes.
    const refused = closeSetup(type('not a key'))
    expect(refused.setup).toMatchObject({ open: true, text: 'not a key', error: BAD_KEY })
    expect(closeSetup(refused)).toMatchObject({
      setup: { open: false, text: '', error: '' },
      payload: { totpSecret: '' },
    })
  })

  it('is saved in its canonical form', () => {
    // setSecretKey stores the lower-case text as typed; it is parsed only when the item is saved.
    const state = setSecretKey(edit({ type: 'login', title: 'Rail' }), SECRET.toLowerCase())
    expect(finishEditing(state)).toEqual({ payload: { type: 'login', title: 'Rail', totpSecret: SECRET } })
  })

  it('keeps an item from being saved while its secret is wrong, and says why', () => {
    const state = setSecretKey(edit({ type: 'login', title: 'Rail' }), 'not a key')
    expect(finishEditing(state)).toEqual({ refused: changeSetup(state, { open: true, error: BAD_KEY }) })
  })
})

it('removes the one passkey that was meant', () => {
  // Both passkeys have the same credentialId, so comparing ids would remove the two of them.
  // removePasskey compares object identity, which works because the working copy is shallow and
  // shares its passkeys with the item.
  const [first, second] = [{ credentialId: 'a' }, { credentialId: 'a', rpId: 'northline.example' }]
  const state = edit({ type: 'login', passkeys: [first, null, second] })
  expect(removePasskey(state, second).payload.passkeys).toEqual([first, null])
})

describe('what would be lost without a save', () => {
  const item = { payload: { type: 'login', title: 'Rail', password: 'old', passkeys: [{ credentialId: 'a' }] } }
  const open = () => startEditing({ item, initialTotpOpen: true })

  // A missing value counts as an empty string, so a url typed and taken back equals one that never
  // existed, and the blank fields of a new card are no change. The type is left out of the
  // comparison. Text waiting in the setup counts by itself, even though the payload is still the
  // same.
  it.each<[string, boolean, EditorState, typeof item | undefined]>([
    ['nothing of an item that was only opened', false, open(), item],
    ['nothing of a text that was typed and taken back', false, setValue(setValue(open(), 'url', 'a'), 'url', ''), item],
    ['nothing of a new item whose type alone was picked', false, pickType(startEditing({}), 'card'), undefined],
    ['a text that was emptied', true, setValue(open(), 'password', ''), item],
    ['a passkey that was removed', true, removePasskey(open(), item.payload.passkeys[0]), item],
    ['a secret key that is still in the setup', true, changeSetup(open(), { text: SECRET }), item],
    ['the new password of a rotation', true, startEditing({ item, initialGenerate: true }), item],
  ])('is %s', (_what, isUnsaved, state, from) => {
    expect(hasUnsavedChanges(state, from)).toBe(isUnsaved)
  })
})

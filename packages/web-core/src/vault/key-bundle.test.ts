/*
 * Changes the password and the Recovery Key through a session, then tries the old and the new way
 * in, so that a change is seen to replace only its own envelope. The tests share one vault, made
 * up front, because a change returns a new bundle and leaves `owner.keyBundle` at revision 1.
 * Passkeys are checked by the entries they leave in the bundle, and the choice of KDF parameters
 * without deriving a key.
 */
import { beforeAll, describe, expect, it } from 'vitest'
import { aVault, type TestVault, WEAK_KDF } from '../../test/a-vault.ts'
import { KDF_FLOOR } from '../crypto.ts'
import type { KdfParameters, KeyBundle } from '../records/index.ts'
import { kdfForRewrap, MAX_PASSKEYS } from './key-bundle.ts'
import { recoverVault } from './recover.ts'
import { unlockVault } from './unlock.ts'

let owner: TestVault
beforeAll(async () => {
  owner = await aVault()
})

const weak = { allowInsecureTestKdf: true }
/**
 * With a fixed salt and time, the stored entry can be compared literally. Without a `label` this
 * passes `undefined`, for which `withPasskey` fills in its default.
 */
const aPasskey = (credentialId: string, label?: string) => ({
  credentialId,
  prfOutput: new Uint8Array(32).fill(1),
  prfSalt: new Uint8Array(32).fill(2),
  label,
  now: new Date('2026-03-04T05:06:07.890Z'),
})

it('changes the password and leaves the Recovery Key working', async () => {
  const { keyBundle, session, recoveryCode } = owner
  const changed = await session.changePassword(keyBundle, 'new password', WEAK_KDF, weak)

  const { salt, wrappedUserKey } = changed
  // Needs its own check: the comparison below takes `salt` from the result itself, so it would
  // accept a reused salt.
  expect(salt).not.toBe(keyBundle.salt)
  expect(changed).toEqual({ ...keyBundle, revision: 2, passwordRevision: 2, salt, wrappedUserKey })
  expect(await unlockVault('new password', changed, [owner.vault])).toBeTruthy()
  await expect(unlockVault(owner.password, changed, [])).rejects.toMatchObject({ code: 'WRONG_PASSWORD' })
  expect(await recoverVault(recoveryCode, 'newer password', changed, [], WEAK_KDF, weak)).toBeTruthy()
})

it('changes the Recovery Key and leaves the password working', async () => {
  const { recoveryCode, keyBundle } = await owner.session.regenerateRecoveryKey(owner.keyBundle)

  const { recoveryWrappedUserKey } = keyBundle
  expect(keyBundle).toEqual({ ...owner.keyBundle, revision: 2, recoveryRevision: 2, recoveryWrappedUserKey })
  expect(await unlockVault(owner.password, keyBundle, [owner.vault])).toBeTruthy()
  expect(await recoverVault(recoveryCode, 'new password', keyBundle, [], WEAK_KDF, weak)).toBeTruthy()
  await expect(recoverVault(owner.recoveryCode, 'new password', keyBundle, [])).rejects.toThrow(
    'recovery key does not open this vault',
  )
})

const strong = { memoryKiB: 65536, iterations: 3, parallelism: 1 }
// `requested` wins unchecked; otherwise only valid parameters below the floor are replaced. One
// iteration is valid but too weak, so the default comes back, which the first row expects to equal
// the floor. Zero memory isn't valid, so it passes through.
it.each<[string, KdfParameters, KdfParameters | undefined, KdfParameters]>([
  ['raises parameters below the floor', { ...strong, iterations: 1 }, undefined, KDF_FLOOR],
  ['keeps parameters above the floor', strong, undefined, strong],
  ['takes the parameters that the caller asks for', strong, KDF_FLOOR, KDF_FLOOR],
  ['keeps invalid parameters for later refusal', { ...strong, memoryKiB: 0 }, undefined, { ...strong, memoryKiB: 0 }],
])('a new password %s', (_what, stored, requested, expected) => {
  expect(kdfForRewrap(stored, requested)).toEqual(expected)
})

describe('passkeys', () => {
  const full = async () => {
    let bundle: KeyBundle = owner.keyBundle
    // One after another, since each passkey goes into the bundle that the previous call returned.
    for (let i = 0; i < MAX_PASSKEYS; i++) bundle = await owner.session.addPasskeyUnlock(bundle, aPasskey(`key-${i}`))
    return bundle
  }

  it('are added with their label, and removed', async () => {
    const one = await owner.session.addPasskeyUnlock(owner.keyBundle, aPasskey('key-0'))
    const two = await owner.session.addPasskeyUnlock(one, aPasskey('key-1', 'x'.repeat(70)))
    const [first, second] = two.passkeys!
    expect(first).toEqual({
      credentialId: 'key-0',
      prfSalt: 'AgICAgICAgICAgICAgICAgICAgICAgICAgICAgICAgI=',
      label: 'Passkey',
      createdAt: '2026-03-04T05:06:07.890Z',
      wrappedUserKey: expect.objectContaining({ version: 1 }),
    })
    expect(second!.label).toBe('x'.repeat(64))
    expect(owner.keyBundle).not.toHaveProperty('passkeys')

    const removed = owner.session.removePasskeyUnlock(one, 'key-0')
    // Revision 1 became 2 with the addition and 3 with the removal, and the emptied list stays as
    // `[]`.
    expect(removed).toEqual({ ...owner.keyBundle, revision: 3, passkeys: [] })
    expect(() => owner.session.removePasskeyUnlock(removed, 'key-0')).toThrow('passkey is not enrolled')
  })

  it('are ten at most, and no passkey is added twice', async () => {
    const bundle = await full()
    // `key-0` breaks both rules here; the duplicate is looked for first, so its error wins.
    await expect(owner.session.addPasskeyUnlock(bundle, aPasskey('key-0'))).rejects.toThrow(
      'passkey is already enrolled',
    )
    await expect(owner.session.addPasskeyUnlock(bundle, aPasskey('another'))).rejects.toThrow(
      'at most 10 passkeys can unlock a vault',
    )
  })
})

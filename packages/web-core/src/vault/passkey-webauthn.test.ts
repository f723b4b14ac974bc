/*
 * Drives passkey enrolment and unlocking against fake browser prompts, which record the options
 * they get and answer with a chosen PRF result. Enrolment passes the secret on to the real session
 * of a shared test vault, so refusals by the key bundle show up here too. Unlocking is tested only
 * as far as the credential id and the secret; no vault is opened with them. The last tests cover a
 * platform that rejects the prompt and one that has no passkeys.
 */
import { createHash } from 'node:crypto'
import { beforeAll, describe, expect, it, vi } from 'vitest'
import { aVault, type TestVault } from '../../test/a-vault.ts'
import { bytesToBase64 } from '../encoding.ts'
import type { KeyBundle } from '../records/index.ts'
import { enrolPasskey, type PasskeyContainer, requestPasskeyUnlock } from './passkey-webauthn.ts'
import { passkeysSupported } from './passkeys-supported.ts'

let owner: TestVault
beforeAll(async () => {
  owner = await aVault()
})

/**
 * The byte 0xfb makes the id use both characters in which base64url differs from base64: three of
 * them encode to `-_v7`. Sixteen bytes are five such groups and one byte over, which gives `-w`
 * without padding.
 */
const RAW_ID = new Uint8Array(16).fill(0xfb)
const CREDENTIAL_ID = '-_v7-_v7-_v7-_v7-_v7-w'
/**
 * A function, so that each caller gets fresh memory: enrolment zero-fills the secret in place, and
 * a shared buffer would hold zeros by the next test.
 */
const secret = () => ({ results: { first: new Uint8Array(32).fill(7).buffer } })

/** A browser whose prompts return these results of the PRF extension; null stands for a cancelled prompt. */
function platform(results: { create?: object | null; get?: object | null }) {
  // `undefined` differs from null: the prompt succeeds, but the passkey reports nothing about PRF,
  // which sends enrolment to its second prompt.
  const promptFor = (prf?: object | null) =>
    vi.fn(async (_options?: { publicKey?: object }) =>
      prf === null ? null : ({ rawId: RAW_ID.buffer, getClientExtensionResults: () => ({ prf }) } as never),
    )
  return { create: promptFor(results.create), get: promptFor(results.get) } satisfies PasskeyContainer
}

describe('enrolment', () => {
  it('asks for user verification and a secret, and does not show the authenticator the user id', async () => {
    const credentials = platform({ create: secret() })
    const { passkeys, revision } = await enrolPasskey({ ...owner, credentials, label: 'Laptop' })
    expect(revision).toBe(owner.keyBundle.revision + 1)
    expect(passkeys).toMatchObject([{ credentialId: CREDENTIAL_ID, label: 'Laptop' }])

    // Worked out separately from `userHandle`, with Node's own hash: the first 16 bytes of the
    // digest, so the user id itself isn't in the options.
    const handle = createHash('sha256').update(`orvane-tavra:handle:${owner.userId}`).digest().subarray(0, 16)
    const [options] = credentials.create.mock.lastCall!
    expect(options).toEqual({
      publicKey: {
        rp: { name: 'Orvane Tavra' },
        user: { id: new Uint8Array(handle), name: 'Orvane Tavra (Laptop)', displayName: 'Orvane Tavra vault' },
        challenge: expect.any(Uint8Array),
        pubKeyCredParams: [
          { type: 'public-key', alg: -7 },
          { type: 'public-key', alg: -257 },
        ],
        authenticatorSelection: { residentKey: 'preferred', userVerification: 'required' },
        extensions: { prf: { eval: { first: expect.any(Uint8Array) } } },
      },
    })
  })

  // Only `enabled: false` ends enrolment before a second prompt. A missing result, or `enabled:
  // true` without a secret, leads to `get`, and a cancelled prompt there ends in the same error as
  // a passkey without a secret.
  it.each<[string, Parameters<typeof platform>[0], string]>([
    ['no passkey is made', { create: null }, 'passkey creation was cancelled'],
    [
      'the provider says that it has no secrets',
      { create: { enabled: false } },
      'this passkey provider does not support the PRF extension needed for vault unlock',
    ],
    [
      'there is no secret at the second prompt either',
      { create: undefined, get: {} },
      'this passkey does not support the PRF extension needed for vault unlock',
    ],
    [
      'the second prompt is cancelled',
      { create: { enabled: true }, get: null },
      'this passkey does not support the PRF extension needed for vault unlock',
    ],
  ])('fails when %s', async (_what, results, message) => {
    await expect(enrolPasskey({ ...owner, credentials: platform(results) })).rejects.toThrow(message)
  })

  it.each([
    ['is enrolled', (bundle: KeyBundle) => bundle, undefined],
    ['is refused', (bundle: KeyBundle) => ({ ...bundle, passkeys: [enrolled(CREDENTIAL_ID)] }), 'already enrolled'],
  ])('zero-fills the secret of a passkey that %s', async (_what, prepare, refusal) => {
    const bytes = new Uint8Array(64).fill(7)
    // A PRF result may be a whole buffer or a view into a larger one. The view covers bytes 16 to
    // 47, so an implementation that ignored its offset or worked on a copy would leave sevens
    // there.
    for (const first of [bytes.buffer, bytes.subarray(16, 48)]) {
      // The round before has zeroed these bytes, and the check below would then pass without any
      // clearing.
      bytes.fill(7)
      const credentials = platform({ create: { results: { first } } })
      const enrolment = enrolPasskey({ ...owner, keyBundle: prepare(owner.keyBundle), credentials })
      if (refusal) await expect(enrolment).rejects.toThrow(refusal)
      else await enrolment
      expect(new Uint8Array(bytes.buffer, 16, 32)).toEqual(new Uint8Array(32))
    }
  })
})

describe('unlocking', () => {
  it('offers every enrolled passkey with its own salt, and returns the id of the one that was used', async () => {
    // Three different salts reveal a mix-up between passkeys. `AAAA` decodes to three zero bytes
    // and `_-8` to 0xff 0xef. The passkey that answers is the second, so its id has to come from
    // the answer and not from the head of the list.
    const keyBundle = {
      ...owner.keyBundle,
      passkeys: [enrolled('AAAA', 1), enrolled(CREDENTIAL_ID, 2), enrolled('_-8', 3)],
    }
    const credentials = platform({ get: secret() })
    expect(await requestPasskeyUnlock({ keyBundle, credentials })).toEqual({
      credentialId: CREDENTIAL_ID,
      prfOutput: new Uint8Array(32).fill(7),
    })
    const [options] = credentials.get.mock.lastCall!
    expect(options).toEqual({
      publicKey: {
        challenge: expect.any(Uint8Array),
        allowCredentials: [
          { type: 'public-key', id: new Uint8Array(3) },
          { type: 'public-key', id: RAW_ID },
          { type: 'public-key', id: Uint8Array.of(0xff, 0xef) },
        ],
        userVerification: 'required',
        extensions: {
          prf: {
            evalByCredential: {
              AAAA: { first: new Uint8Array(32).fill(1) },
              [CREDENTIAL_ID]: { first: new Uint8Array(32).fill(2) },
              '_-8': { first: new Uint8Array(32).fill(3) },
            },
          },
        },
      },
    })
  })

  // These rows are built before `beforeAll` runs, while `owner` is still undefined. That is why
  // `enrolled` reads `owner?.`; the entries then lack a `wrappedUserKey`, which asking for a
  // passkey doesn't read.
  it.each([
    ['nothing is enrolled', [], secret(), 'no passkey is enrolled for this vault'],
    ['nothing was ever enrolled', undefined, secret(), 'no passkey is enrolled for this vault'],
    ['the prompt is cancelled', [enrolled('AAAA')], null, 'passkey unlock was cancelled'],
    ['the passkey has no secret', [enrolled('AAAA')], {}, 'this passkey did not return a PRF result'],
  ])('fails when %s', async (_what, passkeys, get, message) => {
    const credentials = platform({ get })
    const unlock = requestPasskeyUnlock({ keyBundle: { ...owner.keyBundle, passkeys }, credentials })
    await expect(unlock).rejects.toThrow(message)
    // The rows hold one passkey or none, so the length doubles as the number of prompts: an empty
    // list must fail before the person is asked.
    expect(credentials.get).toHaveBeenCalledTimes(passkeys?.length ?? 0)
  })
})

it("passes the platform's own refusals on as they are", async () => {
  const refusal = new DOMException('dismissed', 'NotAllowedError')
  const refuse = () => Promise.reject(refusal)
  const credentials = { create: refuse, get: refuse }
  const keyBundle = { ...owner.keyBundle, passkeys: [enrolled('AAAA')] }
  // `toBe` demands the very same error object, so wrapping it would fail even with an equal
  // message.
  await expect(enrolPasskey({ ...owner, credentials })).rejects.toBe(refusal)
  await expect(requestPasskeyUnlock({ keyBundle, credentials })).rejects.toBe(refusal)
})

it('says that passkeys are not supported in a browser without them', async () => {
  expect(passkeysSupported()).toBe(false)
  const message = 'passkeys are not supported in this browser'
  // A passkey has to be listed, because an empty list is refused before support is checked.
  const keyBundle = { ...owner.keyBundle, passkeys: [enrolled('AAAA')] }
  await expect(enrolPasskey(owner)).rejects.toThrow(message)
  await expect(requestPasskeyUnlock({ keyBundle })).rejects.toThrow(message)
})

function enrolled(credentialId: string, salt = 1) {
  const prfSalt = bytesToBase64(new Uint8Array(32).fill(salt))
  return { credentialId, prfSalt, label: 'Passkey', createdAt: '', wrappedUserKey: owner?.keyBundle.wrappedUserKey }
}

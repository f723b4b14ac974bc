import { createCipheriv, hkdfSync } from 'node:crypto'
import { afterEach, describe, expect, it, vi } from 'vitest'
import {
  DEFAULT_KDF,
  deriveKek,
  derivePasskeyWrappingKey,
  type EnvelopeContext,
  EnvelopePurpose,
  encodeEnvelopeAad,
  open,
  randomBytes,
  seal,
  unwrapKey,
  wipe,
  withBytes,
  wrapKey,
} from './crypto.ts'
import { base64ToBytes, bytesToBase64, utf8 } from './encoding.ts'
import type { Envelope } from './records/index.ts'

const { itemPayload, passwordWrappedUserKey, recoveryWrappedUserKey } = EnvelopePurpose
const context: EnvelopeContext = { objectId: 'item:é', vaultId: 'personal', revision: 258 }
const key = randomBytes(32)
const plaintext = utf8('{"title":"Bank"}')

afterEach(() => vi.unstubAllGlobals())

describe('the associated data', () => {
  const label = Buffer.from('orvane-tavra/envelope/1').toString('hex')

  // Written out by hand: stored vaults depend on every byte.
  it.each([
    [
      'with a vault',
      context,
      `${label}01010400000007${'6974656d3ac3a9'}0100000008${'706572736f6e616c'}0000000000000102`,
    ],
    ['without a vault', { objectId: 'u', revision: 1 }, `${label}0101040000000175000000000000000001`],
    [
      'with an empty vault id',
      { objectId: 'u', vaultId: '', revision: 1 },
      `${label}0101040000000175000000000000000001`,
    ],
    ['with no vault id', { objectId: 'u', vaultId: null, revision: 1 }, `${label}0101040000000175000000000000000001`],
  ])('%s never changes', (_name, context, bytes) => {
    expect(Buffer.from(encodeEnvelopeAad(itemPayload, context)).toString('hex')).toBe(bytes)
  })

  it.each([0, 9, '1', undefined])('accepts no purpose %s', (purpose) => {
    expect(() => encodeEnvelopeAad(purpose as never, context)).toThrow('unsupported envelope purpose')
  })
})

describe('an envelope', () => {
  it('opens to the plaintext that was sealed, even to an empty one', async () => {
    expect(await open(key, itemPayload, context, await seal(key, itemPayload, context, plaintext))).toEqual(plaintext)

    const empty = await seal(key, itemPayload, context, new Uint8Array())
    expect(base64ToBytes(empty.ciphertext)).toHaveLength(16)
    expect(await open(key, itemPayload, context, empty)).toHaveLength(0)
  })

  it('opens when another implementation of AES-256-GCM sealed it', async () => {
    const nonce = randomBytes(12)
    const cipher = createCipheriv('aes-256-gcm', key, nonce).setAAD(encodeEnvelopeAad(itemPayload, context))
    const ciphertext = Buffer.concat([cipher.update(plaintext), cipher.final(), cipher.getAuthTag()])
    const envelope: Envelope = {
      version: 1,
      algorithm: 1,
      nonce: bytesToBase64(nonce),
      ciphertext: bytesToBase64(ciphertext),
    }
    expect(await open(key, itemPayload, context, envelope)).toEqual(plaintext)
  })

  it('holds the plaintext even if a lock zero-fills key and plaintext before it is sealed', async () => {
    const [lockedKey, lockedText] = [key.slice(), plaintext.slice()]
    const sealing = seal(lockedKey, itemPayload, context, lockedText)
    wipe(lockedKey)
    wipe(lockedText)
    expect(await open(key, itemPayload, context, await sealing)).toEqual(plaintext)
  })

  it.each([
    ['another key', { key: randomBytes(32) }],
    ['another purpose', { purpose: recoveryWrappedUserKey }],
    ['another object', { context: { ...context, objectId: 'item:e' } }],
    ['another vault', { context: { ...context, vaultId: 'work' } }],
    ['no vault', { context: { ...context, vaultId: null } }],
    ['another revision', { context: { ...context, revision: 259 } }],
  ])('stays closed to %s', async (_name, changed) => {
    const envelope = await seal(key, itemPayload, context, plaintext)
    const other = { key, purpose: itemPayload, context, ...changed }
    await expect(open(other.key, other.purpose, other.context, envelope)).rejects.toThrow(
      new Error('ciphertext authentication failed'),
    )
  })

  it.each([
    ['absent', undefined, 'unsupported encrypted envelope'],
    ['of another version', { version: 2 }, 'unsupported encrypted envelope'],
    ['whose version is text', { version: '1' }, 'unsupported encrypted envelope'],
    ['of another algorithm', { algorithm: 2 }, 'unsupported encrypted envelope'],
    ['with a short nonce', { nonce: bytesToBase64(new Uint8Array(11)) }, 'malformed encrypted envelope'],
    ['with a long nonce', { nonce: bytesToBase64(new Uint8Array(13)) }, 'malformed encrypted envelope'],
    ['shorter than its tag', { ciphertext: bytesToBase64(new Uint8Array(15)) }, 'malformed encrypted envelope'],
    [
      'with an altered ciphertext',
      { ciphertext: bytesToBase64(new Uint8Array(16)) },
      'ciphertext authentication failed',
    ],
  ])('is refused when it is %s', async (_name, changed, refusal) => {
    const envelope = changed && { ...(await seal(key, itemPayload, context, plaintext)), ...changed }
    await expect(open(key, itemPayload, context, envelope as Envelope)).rejects.toThrow(new Error(refusal))
  })

  it.each([31, 33])('is refused as a wrapped key when it holds %i bytes, which are zero-filled', async (length) => {
    const envelope = await wrapKey(key, passwordWrappedUserKey, context, randomBytes(length))
    const fill = vi.spyOn(Uint8Array.prototype, 'fill')
    await expect(unwrapKey(key, passwordWrappedUserKey, context, envelope)).rejects.toThrow('malformed wrapped key')
    const opened = fill.mock.contexts.at(-1)
    fill.mockRestore()
    expect(opened).toEqual(new Uint8Array(length))
  })
})

describe('the password key', () => {
  const salt = new Uint8Array(16)
  const belowMinimum = 'kdf parameters are below the minimum'

  it.each([
    ['no parameters', null, 'invalid KDF parameters'],
    ['no memory', { ...DEFAULT_KDF, memoryKiB: 0 }, 'invalid KDF parameters'],
    ['a fraction', { ...DEFAULT_KDF, iterations: 2.5 }, 'invalid KDF parameters'],
    ['a number written as text', { ...DEFAULT_KDF, parallelism: '1' }, 'invalid KDF parameters'],
    ['memory below the floor', { ...DEFAULT_KDF, memoryKiB: 19455 }, belowMinimum],
    ['iterations below the floor', { ...DEFAULT_KDF, iterations: 1 }, belowMinimum],
  ])('is not derived with %s', (_name, kdf, refusal) => {
    expect(() => deriveKek('password', salt, kdf as never)).toThrow(refusal)
  })

  it('is derived with the floor itself, which is the default', () => {
    const floor = { memoryKiB: 19456, iterations: 2, parallelism: 1 }
    expect(deriveKek('password', salt)).toEqual(deriveKek(utf8('password'), salt, floor))
  })

  it('lets tests derive with less, but never with nonsense', () => {
    const options = { allowInsecureTestKdf: true }
    expect(deriveKek('password', salt, { memoryKiB: 8, iterations: 1, parallelism: 1 }, options)).toHaveLength(32)
    expect(() => deriveKek('password', salt, { memoryKiB: -8, iterations: 1, parallelism: 1 }, options)).toThrow(
      'invalid KDF parameters',
    )
  })
})

describe('the wrapping key of a passkey', () => {
  it('is HKDF-SHA-256 over the whole PRF output, bound to the credential', async () => {
    const [prfOutput, salt] = [randomBytes(64), randomBytes(32)]
    const info = Buffer.concat([Buffer.from('orvane-tavra/passkey-user-key/v1\0\0\0\x04'), Buffer.from('Zm9v')])
    const expected = new Uint8Array(hkdfSync('sha256', prfOutput, salt, info, 32))
    expect(await derivePasskeyWrappingKey(prfOutput, salt, 'Zm9v')).toEqual(expected)
    expect(await derivePasskeyWrappingKey(prfOutput, salt, 'Zm9w')).not.toEqual(expected)
  })

  it.each([undefined, 'x'.repeat(32), new Uint8Array(31)])('needs a whole PRF output', async (prfOutput) => {
    await expect(derivePasskeyWrappingKey(prfOutput as never, new Uint8Array(32), 'Zm9v')).rejects.toThrow(
      'passkey PRF output is required',
    )
  })
})

it('says that it needs Web Crypto when the platform has none', async () => {
  const envelope = await seal(key, itemPayload, context, plaintext)
  vi.stubGlobal('crypto', { getRandomValues: () => {} })
  expect(() => randomBytes(1)).toThrow('WebCrypto is required')
  await expect(seal(key, 0 as never, context, plaintext)).rejects.toThrow('WebCrypto is required')
  await expect(open(key, itemPayload, context, envelope)).rejects.toThrow('WebCrypto is required')
  await expect(open(key, itemPayload, context, null as never)).rejects.toThrow('unsupported encrypted envelope')
})

it('zero-fills lent bytes after their use, even when the use fails', async () => {
  const bytes = randomBytes(32)
  expect(await withBytes(bytes, async (lent) => lent.slice())).not.toEqual(bytes)
  expect(bytes).toEqual(new Uint8Array(32))

  bytes.fill(1)
  await expect(withBytes(bytes, () => Promise.reject(new Error('refused')))).rejects.toThrow('refused')
  expect(bytes).toEqual(new Uint8Array(32))
  expect(() => wipe('no bytes')).not.toThrow()
})

/*
 * Checks that the two Argon2id libraries can stand in for each other, as a vault must open with
 * the same key whichever one is ready. Each is first held against the RFC on its own, then
 * `deriveKekUnchecked` runs with and without the fast library loaded. The rest covers what
 * surrounds a derivation: wiped memory, a failed load and zero-filled password bytes.
 */
import { argon2id } from '@noble/hashes/argon2.js'
import setUpArgon2id from 'argon2id/lib/setup.js'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { readWasm } from '#core-module-files'
import { utf8 } from './encoding.ts'
import { rfc9106 } from './rfc9106.ts'

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex')
const salt = utf8('somesalt')

/** Returns the module before it has loaded the fast library. */
async function freshKdf() {
  // The loaded library and the pending load are variables of the module, so only a new copy of it
  // starts without them.
  vi.resetModules()
  return import('./kdf-internal.ts')
}

describe('both libraries meet RFC 9106', () => {
  const { password, salt, secret, associatedData, memoryKiB, iterations, parallelism, tag } = rfc9106

  it('in JavaScript', () => {
    const options = { m: memoryKiB, t: iterations, p: parallelism, dkLen: 32, key: secret }
    expect(hex(argon2id(password, salt, { ...options, personalization: associatedData }))).toBe(tag)
  })

  it.each(['simd', 'no-simd'] as const)('in WebAssembly, %s', async (name) => {
    // The same loader is passed for both arguments below, so whichever of them the library calls,
    // it gets the build under test.
    const instantiate = async (imports: WebAssembly.Imports) => WebAssembly.instantiate(await readWasm(name), imports)
    const derive = await setUpArgon2id(instantiate, instantiate)
    const options = { memorySize: memoryKiB, passes: iterations, parallelism, tagLength: 32, secret }
    expect(hex(derive({ password, salt, ...options, ad: associatedData }))).toBe(tag)
  })
})

describe.each([
  ['before the fast library has loaded', false],
  ['once the fast library has loaded', true],
])('a derivation %s', (_state, loaded) => {
  let kdf: typeof import('./kdf-internal.ts')
  beforeEach(async () => {
    kdf = await freshKdf()
    if (loaded) await kdf.prepareKdf()
  })

  // The vectors that the designers of Argon2 publish with their own program.
  it.each([
    ['one lane', 256, 2, 1, '9dfeb910e80bad0311fee20f9c0e2b12c17987b4cac90c2ef54d5b3021c68bfe'],
    ['two lanes', 256, 2, 2, '6d093c501fd5999645e0ea3bf620d7b8be7fd2db59c20d9fff9539da2bf57037'],
    ['64 MiB', 65536, 2, 1, '09316115d5cf24ed5a15a31a3ba326e5cf32edc24702987c02b6566f61913cf7'],
  ])('gives the published key: %s', (_name, memoryKiB, iterations, parallelism, key) => {
    expect(hex(kdf.deriveKekUnchecked('password', salt, { memoryKiB, iterations, parallelism }))).toBe(key)
  })

  // "pass" and the empty password are under 8 bytes, so JavaScript derives their keys even once
  // the fast library has loaded. Argon2 rounds memory down to a multiple of four blocks a lane: 71
  // KiB with 3 lanes uses 60.
  it.each([
    ['a short password', 'pass', 'somesalt', 8, 1, 1],
    ['an empty password', '', 'somesalt', 8, 1, 1],
    ['a password beyond ASCII', 'pässwörd 🔑', 'somesalt', 8, 1, 1],
    ['memory that the lanes do not divide evenly', 'password', 'somesalt', 71, 3, 3],
    ['a little more memory than the fast library makes room for', 'password', 'somesalt', 66_623, 1, 3],
  ])('gives the key of the reference library: %s', (_name, password, salt, m, t, p) => {
    const key = kdf.deriveKekUnchecked(password, utf8(salt), { memoryKiB: m, iterations: t, parallelism: p })
    expect(hex(key)).toBe(hex(argon2id(password, salt, { m, t, p, dkLen: 32 })))
  })
})

// 0 iterations pass the ceiling, which only limits upwards, so the error comes from the library
// itself.
it.each([
  ['a derivation', 2],
  ['a derivation that fails halfway', 0],
])('%s leaves nothing in the memory of the fast library', async (_name, iterations) => {
  const instantiate = vi.spyOn(WebAssembly, 'instantiate')
  const kdf = await freshKdf()
  await kdf.prepareKdf()
  // The module doesn't hand out this memory. The spy finds it among the imports of the last
  // instantiation, so it must be in place before `prepareKdf`.
  const memory = instantiate.mock.calls.at(-1)![1]!.env!.memory as WebAssembly.Memory
  instantiate.mockRestore()

  // Password and salt have exactly the 8 bytes that the fast library needs. With a shorter one its
  // memory would stay untouched and the check below would prove nothing.
  const derive = () => kdf.deriveKekUnchecked('password', salt, { memoryKiB: 1024, iterations, parallelism: 1 })
  if (iterations) derive()
  else expect(derive).toThrow()
  expect(new Uint8Array(memory.buffer).findIndex((byte) => byte !== 0)).toBe(-1)
})

it('when the fast library cannot load, `loadFastKdf` fails and derivations go on without it', async () => {
  // `vi.doMock` isn't hoisted and only affects later imports, so it has to come before `freshKdf`.
  vi.doMock('#core-module-files', () => ({ readWasm: () => Promise.reject(new Error('offline')) }))
  const kdf = await freshKdf()
  vi.doUnmock('#core-module-files')

  await expect(kdf.loadFastKdf()).rejects.toThrow('offline')
  // The failure above cleared the pending load, so this call tries again, fails again and swallows
  // the error.
  await kdf.prepareKdf()
  const key = kdf.deriveKekUnchecked('password', salt, { memoryKiB: 256, iterations: 2, parallelism: 1 })
  expect(hex(key)).toBe('9dfeb910e80bad0311fee20f9c0e2b12c17987b4cac90c2ef54d5b3021c68bfe')
})

it('zero-fills the bytes that it makes of a password text, but not bytes that the caller passes', async () => {
  const { withPasswordBytes } = await freshKdf()
  // Keeps the arrays themselves, not copies, so that the check further down sees what became of
  // the six bytes after each call.
  const lent: Uint8Array[] = []
  withPasswordBytes('secret', (bytes) => lent.push(bytes))
  expect(() =>
    withPasswordBytes('secret', (bytes) => {
      lent.push(bytes)
      throw new Error('refused')
    }),
  ).toThrow('refused')
  expect(lent.map(hex)).toEqual(['000000000000', '000000000000'])

  const own = utf8('secret')
  withPasswordBytes(own, () => {})
  expect(own).toEqual(utf8('secret'))
})

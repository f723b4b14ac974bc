/**
 * Argon2id by two libraries that return the same keys. A fast one in WebAssembly is used as soon as it has loaded.
 * Until then one in plain JavaScript serves, which takes three times as long.
 */
import { argon2id } from '@noble/hashes/argon2.js'
import { loadArgon2id } from '../wasm/argon2id.ts'
import { type Bytes, utf8 } from './encoding.ts'
import type { KdfParameters } from './records/index.ts'

type FastArgon2id = Awaited<ReturnType<typeof loadArgon2id>>

/** The shortest password and salt that the fast library takes. */
const FAST_MIN_BYTES = 8

/**
 * The highest parameters that are accepted, which keep a device busy for a few seconds. Parameters come from the
 * server, and without a limit it could keep the device busy for days.
 */
const KDF_CEILING: Readonly<KdfParameters> = { memoryKiB: 256 * 1024, iterations: 10, parallelism: 16 }

let fastArgon2id: FastArgon2id | undefined
let loading: Promise<void> | undefined

/** Loads the fast library, once. After a failure the next call tries again. */
export function loadFastKdf(): Promise<void> {
  loading ??= loadArgon2id().then(
    (loaded) => {
      fastArgon2id = loaded
    },
    (error) => {
      loading = undefined
      throw error
    },
  )
  return loading
}

/** Loads the fast library before a derivation. Never fails: when it can't load, the slower library serves. */
export function prepareKdf(): Promise<void> {
  return loadFastKdf().catch(() => {})
}

/**
 * Argon2id without the checks of `deriveKek`. Only for parameters that a key bundle already holds: they may
 * lie below today's floor, and the vault must open all the same.
 */
export function deriveKekUnchecked(password: string | Uint8Array, salt: Uint8Array, kdf: KdfParameters): Bytes {
  if (isAboveCeiling(kdf)) throw new Error('kdf parameters are above the maximum')
  return withPasswordBytes(password, (bytes) => {
    if (fastArgon2id && bytes.length >= FAST_MIN_BYTES && salt.length >= FAST_MIN_BYTES) {
      return fastArgon2id(bytes, salt, kdf)
    }
    return argon2id(bytes, salt, {
      t: kdf.iterations,
      m: kdf.memoryKiB,
      p: kdf.parallelism,
      dkLen: 32,
      maxmem: Math.max(32 * 1024 * 1024, kdf.memoryKiB * 1024 * 2),
    })
  })
}

function isAboveCeiling({ memoryKiB, iterations, parallelism }: KdfParameters): boolean {
  return (
    memoryKiB > KDF_CEILING.memoryKiB || iterations > KDF_CEILING.iterations || parallelism > KDF_CEILING.parallelism
  )
}

/** Lends a password to `use` as bytes. When the password is a text, its bytes are zero-filled afterwards. */
export function withPasswordBytes<T>(password: string | Uint8Array, use: (bytes: Uint8Array) => T): T {
  if (typeof password !== 'string') return use(password)
  const bytes = utf8(password)
  try {
    return use(bytes)
  } finally {
    bytes.fill(0)
  }
}

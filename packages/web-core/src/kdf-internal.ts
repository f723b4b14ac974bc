import { argon2id } from '@noble/hashes/argon2.js'
import { type Bytes, utf8 } from './encoding.ts'
import type { KdfParameters } from './records/index.ts'

/**
 * Argon2id without the checks of `deriveKek`. Only for parameters that a key bundle already holds: they may
 * lie below today's floor, and the vault must open all the same.
 */
export function deriveKekUnchecked(password: string | Uint8Array, salt: Uint8Array, kdf: KdfParameters): Bytes {
  return argon2id(typeof password === 'string' ? utf8(password) : password, salt, {
    t: kdf.iterations,
    m: kdf.memoryKiB,
    p: kdf.parallelism,
    dkLen: 32,
    maxmem: Math.max(32 * 1024 * 1024, kdf.memoryKiB * 1024 * 2),
  })
}

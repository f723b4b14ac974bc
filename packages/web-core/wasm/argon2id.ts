import { readWasm } from '#core-module-files'
import type { Bytes } from '../src/encoding.ts'
import type { KdfParameters } from '../src/records/index.ts'

/** What the library keeps in its memory beside the blocks of a derivation. */
const WORKING_KIB = 10
const PAGE_KIB = 64

/** Sets up the WebAssembly Argon2id, with or without SIMD as the platform allows. */
export async function loadArgon2id() {
  // Fetched only now: a page needs it once somebody has typed a password.
  const { default: setUpArgon2id } = await import('argon2id/lib/setup.js')
  let memory: WebAssembly.Memory
  const instantiate = (name: 'simd' | 'no-simd') => async (imports: WebAssembly.Imports) => {
    memory = imports.env!.memory as WebAssembly.Memory
    return WebAssembly.instantiate(await readWasm(name), imports)
  }
  const derive = await setUpArgon2id(instantiate('simd'), instantiate('no-simd'))

  return (password: Uint8Array, salt: Uint8Array, { memoryKiB, iterations, parallelism }: KdfParameters): Bytes => {
    const neededKiB = memoryKiB + WORKING_KIB
    // The library grows its memory itself, but by too little when the blocks don't divide evenly among the lanes.
    const missingKiB = neededKiB - memory.buffer.byteLength / 1024
    if (missingKiB > 0) memory.grow(Math.ceil(missingKiB / PAGE_KIB))
    try {
      const parameters = { memorySize: memoryKiB, passes: iterations, parallelism, tagLength: 32 }
      return derive({ password, salt, ...parameters }) as Bytes
    } finally {
      // The library leaves its blocks behind, and the last of them yields the key.
      new Uint8Array(memory.buffer).fill(0, 0, neededKiB * 1024)
    }
  }
}

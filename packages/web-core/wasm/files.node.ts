import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'

const { resolve } = createRequire(import.meta.url)

/** Reads a `.wasm` file of the Argon2id library from its installed package. */
export function readWasm(name: 'simd' | 'no-simd'): Promise<Uint8Array<ArrayBuffer>> {
  return readFile(resolve(`argon2id/dist/${name}.wasm`))
}

/// <reference types="vite/client" />
// Never inlined: the page's policy lets it fetch files of its own site, but nothing from a data: address.
import noSimd from 'argon2id/dist/no-simd.wasm?url&no-inline'
import simd from 'argon2id/dist/simd.wasm?url&no-inline'

const addresses = { simd, 'no-simd': noSimd }

/** Fetches a `.wasm` file of the Argon2id library from the site that serves the page. */
export async function readWasm(name: 'simd' | 'no-simd'): Promise<BufferSource> {
  const response = await fetch(addresses[name])
  if (!response.ok) throw new Error(`a file of the vault core could not be loaded (${response.status})`)
  return response.arrayBuffer()
}

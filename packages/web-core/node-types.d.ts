/** What Node has like a page, although Node's own types leave it out. Only `tsconfig.server.json` reads this file. */
import type { webcrypto } from 'node:crypto'

declare global {
  interface Crypto extends webcrypto.Crypto {}
  interface CryptoKey extends webcrypto.CryptoKey {}
  interface SubtleCrypto extends webcrypto.SubtleCrypto {}

  namespace WebAssembly {
    type Imports = Record<string, Record<string, unknown>>
    interface Memory {
      readonly buffer: ArrayBuffer
      grow(pages: number): number
    }
    interface WebAssemblyInstantiatedSource {
      instance: { exports: Record<string, unknown> }
    }
    function instantiate(bytes: Uint8Array, imports: Imports): Promise<WebAssemblyInstantiatedSource>
  }
}

declare module 'node:worker_threads' {
  interface MessagePort {
    onmessage: ((event: { data: unknown }) => void) | null
  }
}

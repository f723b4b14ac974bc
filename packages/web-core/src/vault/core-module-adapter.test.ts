/*
 * Checks how the adapter loads the core module, and which handles it releases. The adapter keeps
 * the loading promise in a variable of its module, so the loading tests import a fresh copy of it,
 * with a replaced file reader. The other tests share the adapter imported here, whose module stays
 * loaded between them. They follow envelopes and keys through a call and back, and a key that
 * opens what another has sealed serves as proof that both are equal.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { DEFAULT_KDF, randomBytes, wrapKey } from '../crypto.ts'
import { envelopeFromWasm, envelopeToWasm, loadVaultCoreWasm, wasmAdapter, wasmContext } from './core-module-adapter.ts'

const context = { objectId: 'anything', vaultId: null, revision: 1 }
const salt = new Uint8Array(16)

afterEach(() => vi.restoreAllMocks())

describe('the core module', () => {
  /** Returns an adapter that hasn't loaded the module yet, and a spy that sees which files it reads. */
  async function freshAdapter(readWasm: (name: 'simd' | 'no-simd') => Promise<BufferSource>) {
    const reading = vi.fn(readWasm)
    // The order matters: doMock isn't hoisted and affects only later imports, and the reset makes
    // the import below run the adapter's module again, with nothing loaded.
    vi.resetModules()
    vi.doMock('#core-module-files', () => ({ readWasm: reading }))
    const { wasmAdapter } = await import('./core-module-adapter.ts')
    return { adapter: wasmAdapter, reading }
  }
  afterEach(() => {
    vi.doUnmock('#core-module-files')
    vi.resetModules()
  })

  it('is loaded once for operations that start together', async () => {
    const { readWasm } = await import('../../wasm/files.node.ts')
    const { adapter, reading } = await freshAdapter(readWasm)
    // Both calls start before the module is there, so the second must get the pending promise of
    // the first.
    await Promise.all([adapter.randomKey('UserKey'), adapter.deriveKek('password', salt, DEFAULT_KDF)])
    expect(reading).toHaveBeenCalledTimes(1)
  })

  it('is loaded again after a connection that failed', async () => {
    const { readWasm } = await import('../../wasm/files.node.ts')
    let isOnline = false
    const { adapter } = await freshAdapter(async (name) => {
      if (!isOnline) throw new Error('offline')
      return readWasm(name)
    })
    await expect(adapter.randomKey('UserKey')).rejects.toThrow('offline')
    // The same adapter is used again. It would repeat the old rejection if it kept the failed
    // promise.
    isOnline = true
    await adapter.deriveKek('password', salt, DEFAULT_KDF)
  })
})

// The last column names the released handles. Sixteen base64 characters are 12 bytes, a
// well-formed nonce, so that envelope becomes a handle and fails only when it is opened. Version 2
// is refused before there is an envelope handle.
it.each([
  ['a call', {}, 'context, envelope'],
  ['a call that is refused', { nonce: 'AAAAAAAAAAAAAAAA' }, 'context, envelope'],
  ['a call whose envelope has another version', { version: 2 }, 'context'],
])('%s leaves no handle of its own behind', async (_name, changed, released) => {
  const core = await loadVaultCoreWasm()
  const passwordKey = await wasmAdapter.deriveKek('password', salt, DEFAULT_KDF)
  const userKey = await wasmAdapter.randomKey('UserKey')
  const envelope = await wasmAdapter.wrap('wrapUserKey', passwordKey, userKey, context)

  // Both classes inherit `free` from this prototype, so one spy sees both. It is set after the
  // wrapping above, whose releases would count too.
  const free = vi.spyOn(Object.getPrototypeOf(core.Context.prototype), 'free')
  const unwrapping = wasmAdapter.unwrap('unwrapUserKey', passwordKey, { ...envelope, ...changed } as never, context)
  await unwrapping.catch(() => {})
  const handles = free.mock.contexts.map((handle) => (handle instanceof core.Context ? 'context' : 'envelope'))
  // Sorted, because the envelope is lent inside the context and so released first.
  expect(handles.sort().join(', ')).toBe(released)

  // The caller's own keys stay valid.
  await wasmAdapter.wrap('wrapUserKey', passwordKey, userKey, context)
})

it('also takes the memory of the derivation as memory_kib', async () => {
  const { memoryKiB: memory_kib, ...kdf } = DEFAULT_KDF
  const passwordKey = await wasmAdapter.deriveKek('password', salt, DEFAULT_KDF)
  const envelope = await wasmAdapter.wrap('wrapUserKey', passwordKey, await wasmAdapter.randomKey('UserKey'), context)

  // Without `memoryKiB` the adapter falls back to `memory_kib`. Another memory size would yield
  // another key, and the unwrapping below would reject.
  const sameKey = await wasmAdapter.deriveKek('password', salt, { ...kdf, memory_kib } as never)
  await wasmAdapter.unwrap('unwrapUserKey', sameKey, envelope, context)
})

it('converts envelopes both ways, and binds a context without a vault id', async () => {
  const envelope = await wrapKey(randomBytes(32), 1, context, randomBytes(32))
  expect(envelopeFromWasm(await envelopeToWasm(envelope))).toEqual(envelope)
  await expect(wasmContext({ ...context, revision: 1.5 })).rejects.toThrow(RangeError)
})

it('releases handles only, and leaves raw bytes alone', () => {
  const bytes = new Uint8Array([1, 2, 3])
  wasmAdapter.free(bytes as never)
  expect(bytes).toEqual(Uint8Array.of(1, 2, 3))
})

/**
 * Keys held by the vault core module.
 *
 * The adapter loads the module, turns envelopes and their contexts into handles of the module and back, and
 * releases every handle that it makes for a call. The caller releases the keys that are returned, with `free`.
 * Errors of the module reach the caller unchanged.
 */
import type { Context, Envelope as EnvelopeHandle, ItemKey, KeyEncryptionKey } from '../../wasm/core-module.ts'
import { boundRevision, type EnvelopeContext, envelopeBytes } from '../crypto.ts'
import { type Bytes, base64ToBytes, bytesToBase64 } from '../encoding.ts'
import { withPasswordBytes } from '../kdf-internal.ts'
import type { Envelope, KdfParameters } from '../records/index.ts'
import type { KeyAdapter, KeyName, UnwrapMethod, WrapMethod } from './key-adapter.ts'

type VaultCore = typeof import('../../wasm/core-module.ts')

/** Any of the module's keys. */
export type KeyHandle = KeyEncryptionKey

let loading: Promise<VaultCore> | undefined
/** The loaded module. Opening an item uses it directly, or thousands of items would each wait for a promise. */
let loaded: VaultCore | undefined

/** The module, loaded once. After a failure the next call tries again. */
export function loadVaultCoreWasm(): Promise<VaultCore> {
  loading ??= load().catch((error) => {
    loading = undefined
    throw error
  })
  return loading
}

async function load(): Promise<VaultCore> {
  const core = await import('../../wasm/core-module.ts')
  await core.initialise()
  loaded = core
  return core
}

export async function envelopeToWasm(envelope: Envelope): Promise<EnvelopeHandle> {
  return envelopeHandle(await loadVaultCoreWasm(), envelope)
}

export function envelopeFromWasm({ version, algorithm, nonce, ciphertext }: EnvelopeHandle): Envelope {
  return { version, algorithm, nonce: bytesToBase64(nonce), ciphertext: bytesToBase64(ciphertext) }
}

export async function wasmContext(context: EnvelopeContext): Promise<Context> {
  return contextHandle(await loadVaultCoreWasm(), context)
}

export async function deriveKekWasm(
  password: string | Uint8Array,
  salt: Uint8Array,
  kdf: KdfParameters & { memory_kib?: number },
): Promise<KeyEncryptionKey> {
  const core = await loadVaultCoreWasm()
  const memoryKiB = kdf.memoryKiB ?? kdf.memory_kib
  return withPasswordBytes(password, (bytes) =>
    core.deriveKeyEncryptionKey(bytes, salt, memoryKiB, kdf.iterations, kdf.parallelism),
  )
}

export async function createKeyWasm(name: KeyName | 'RecoveryKey'): Promise<KeyHandle> {
  const core = await loadVaultCoreWasm()
  return core[name].generate()
}

export function wrapWasm(
  wrap: WrapMethod,
  wrappingKey: KeyHandle,
  key: KeyHandle,
  context: EnvelopeContext,
): Promise<Envelope> {
  return sealed(context, (core, bound) => core[wrap](wrappingKey, key, bound))
}

export function encryptPayloadWasm(itemKey: ItemKey, plaintext: Uint8Array, context: EnvelopeContext) {
  return sealed(context, (core, bound) => core.encryptItemPayload(itemKey, plaintext, bound))
}

export function unwrapWasm(
  unwrap: UnwrapMethod,
  wrappingKey: KeyHandle,
  envelope: Envelope,
  context: EnvelopeContext,
): Promise<KeyHandle> {
  return opened(envelope, context, (core, handle, bound) => core[unwrap](wrappingKey, handle, bound))
}

export function decryptPayloadWasm(itemKey: ItemKey, envelope: Envelope, context: EnvelopeContext): Promise<Bytes> {
  return opened(envelope, context, (core, handle, bound) => core.decryptItemPayload(itemKey, handle, bound))
}

export const wasmAdapter = {
  kind: 'wasm',
  randomKey: createKeyWasm,
  deriveKek: deriveKekWasm,
  unwrap: unwrapWasm,
  wrap: wrapWasm,
  encrypt: encryptPayloadWasm,
  decrypt: decryptPayloadWasm,
  free(handle) {
    if (typeof handle?.free === 'function') handle.free()
  },
} satisfies KeyAdapter<KeyHandle>

async function sealed(
  context: EnvelopeContext,
  seal: (core: VaultCore, bound: Context) => EnvelopeHandle,
): Promise<Envelope> {
  const core = await loadVaultCoreWasm()
  return lend(contextHandle(core, context), (bound) => lend(seal(core, bound), envelopeFromWasm))
}

async function opened<T>(
  envelope: Envelope,
  context: EnvelopeContext,
  open: (core: VaultCore, handle: EnvelopeHandle, bound: Context) => T,
): Promise<T> {
  const core = loaded ?? (await loadVaultCoreWasm())
  return lend(contextHandle(core, context), (bound) =>
    lend(envelopeHandle(core, envelope), (handle) => open(core, handle, bound)),
  )
}

/** Lends a handle to `use` and releases it afterwards, even when `use` throws. */
function lend<Handle extends { free(): void }, T>(handle: Handle, use: (handle: Handle) => T): T {
  try {
    return use(handle)
  } finally {
    handle.free()
  }
}

function contextHandle(core: VaultCore, { objectId, vaultId, revision }: EnvelopeContext): Context {
  return new core.Context(objectId, vaultId ?? undefined, boundRevision(revision))
}

function envelopeHandle(core: VaultCore, envelope: Envelope): EnvelopeHandle {
  const { nonce, ciphertext } = envelopeBytes(envelope, base64ToBytes)
  return core.Envelope.fromParts(envelope.version, envelope.algorithm, nonce, ciphertext)
}

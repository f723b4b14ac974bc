/**
 * The vault of the main process, for the server that the owner has chosen.
 *
 * It is made when it's first needed. After a change of server, the old one is closed before there is a new one, since both
 * keep their records in the same files.
 */
import { refuse } from '../sentences/shield-error.ts'
import type { VaultRuntime } from '../shield-parts.ts'

interface VaultRuntimesOptions {
  getOrigin(): string
  /** Makes a locked vault for a server. */
  build(origin: string): Promise<VaultRuntime>
  /** Called when the vault is closed that was in use, with the address of its server. */
  onClose(origin: string): void
}

export type VaultRuntimes = ReturnType<typeof createVaultRuntimes>

export function createVaultRuntimes({ getOrigin, build, onClose }: VaultRuntimesOptions) {
  let current: { origin: string; runtime: VaultRuntime } | null = null
  let replacing: Promise<void> | null = null
  let isClosed = false

  /** Returns null while there is none for the chosen server, or none that works. */
  function chosen(): VaultRuntime | null {
    if (!current || current.origin !== getOrigin()) return null
    return current.runtime.isUseless ? null : current.runtime
  }

  /** Whoever asks while one is being made waits for the same one. */
  async function ensure(): Promise<VaultRuntime> {
    if (isClosed) throw new Error('the app is closing')
    if (!getOrigin()) refuse('Tavra has no server to sign in to yet.')
    const runtime = chosen()
    if (runtime) return runtime
    replacing ??= replace().finally(() => {
      replacing = null
    })
    await replacing
    // Another server may have been chosen in the meantime.
    return ensure()
  }

  async function replace() {
    await closeCurrent()
    const origin = getOrigin()
    const runtime = await build(origin)
    if (isClosed) await closeQuietly(runtime)
    else current = { origin, runtime }
  }

  async function closeCurrent() {
    if (!current) return
    const { origin, runtime } = current
    current = null
    onClose(origin)
    await closeQuietly(runtime)
  }

  return {
    chosen,
    ensure,
    lock: () => current?.runtime.lock(),
    /** Returns the tickets of agents elsewhere. They go on until the vault is closed, whichever server is chosen by now. */
    cloud: () => current?.runtime.cloud ?? null,
    /** Keeps every app out, or lets them in again. */
    setPaused: (isPaused: boolean) => void current?.runtime.keys.setPaused(isPaused),
    /** Closes for good. */
    async close() {
      isClosed = true
      await Promise.allSettled([closeCurrent(), replacing])
    },
  }
}

/** Nobody uses it any more, so a failure doesn't matter. */
export async function closeQuietly(runtime: VaultRuntime) {
  await runtime.close().catch(() => {})
}

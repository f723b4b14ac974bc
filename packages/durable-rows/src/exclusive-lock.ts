/**
 * A lock that one process at a time can hold for a file.
 *
 * Whoever listens at an address made from the file's path holds it. The system takes the address back when the process
 * ends, however it ends, so a crash leaves no lock behind.
 */
import { createHash } from 'node:crypto'
import { createServer, type Server } from 'node:net'
import { resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { LedgerError, systemCode } from './ledger-error.ts'

/** Waits for the lock, and returns what gives it back. */
export type Lock = () => Promise<() => Promise<void>>

interface LockOptions {
  waitMs: number
  platform?: NodeJS.Platform
}

const TRY_AGAIN_MS = 10
/** Windows may answer EACCES for a pipe that another process has. */
const TAKEN = ['EADDRINUSE', 'EACCES']

export function osExclusiveLock(file: string, { waitMs, platform = process.platform }: LockOptions): Lock {
  return async function acquire() {
    const address = lockAddress(file, platform)
    // This clock stands still while the computer sleeps, and nobody can set it.
    const deadline = performance.now() + waitMs
    for (;;) {
      try {
        const server = await listen(address)
        return () => new Promise((done) => server.close(() => done()))
      } catch (error) {
        if (!TAKEN.includes(systemCode(error) ?? '')) throw new LedgerError('storage_lock_failed')
        if (performance.now() > deadline) throw new LedgerError('storage_lock_timeout')
      }
      await wait(TRY_AGAIN_MS)
    }
  }
}

function lockAddress(file: string, platform: NodeJS.Platform): string {
  const path = resolve(file)
  const name = (ofPath: string) => `orvane-tavra-rows-${createHash('sha256').update(ofPath).digest('hex').slice(0, 40)}`
  if (platform === 'win32') return `\\\\.\\pipe\\${name(path.toLowerCase())}`
  // The zero character makes it a name that Linux keeps in memory alone.
  if (platform === 'linux') return `\0${name(path)}`
  throw new LedgerError('storage_lock_unsupported')
}

function listen(address: string): Promise<Server> {
  return new Promise((done, fail) => {
    const server = createServer((stranger) => stranger.destroy())
    // It stays: without it, a connection that can't be taken later would end the process.
    server.on('error', fail)
    server.listen(address, () => done(server))
  })
}

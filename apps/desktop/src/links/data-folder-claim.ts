/**
 * One running app for each data folder, whether it runs in Electron or in Chromium. With two, an AI app that the owner has
 * stopped in one would go on through the other.
 *
 * The app listens on a socket in the folder, and a second start sends its arguments there. What a crashed app has left of
 * the socket is removed at the next start. In a place that everybody can write to, another user of the computer could listen
 * instead: the app wouldn't start, and its arguments name items.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, rm } from 'node:fs/promises'
import { connect, createServer } from 'node:net'
import { join, resolve } from 'node:path'
import { text } from 'node:stream/consumers'
import { osExclusiveLock } from '@orvane-tavra/durable-rows'

interface ClaimOptions {
  /** With which this app was started. */
  args: readonly string[]
  /** Gets those of later starts. */
  onSecondStart: (args: string[]) => void
}

/** How long a start waits for others that came before it. */
const TURN_MS = 2000

/** Returns how to give the folder back. Returns null if an app runs there already, which then knows of this start. */
export async function claimDataFolder(folder: string, options: ClaimOptions) {
  const address = process.platform === 'win32' ? pipeOf(folder) : join(folder, 'running')
  await mkdir(folder, { recursive: true, mode: 0o700 })
  // Of two starts after a crash, the second would remove the socket of the first. A Mac has no such lock, and anybody on the
  // computer can hold this one, so the app starts without it, too.
  const release = await osExclusiveLock(address, { waitMs: TURN_MS })().catch(() => null)
  try {
    return await claim(address, options)
  } finally {
    await release?.()
  }
}

async function claim(address: string, { args, onSecondStart }: ClaimOptions) {
  const server = createServer((socket) => {
    void text(socket)
      .then(JSON.parse)
      .then(onSecondStart, () => {})
  })
  // Without a listener, a connection that can't be taken would end the app.
  server.on('error', () => {})
  const listen = () => once(server.listen(address), 'listening')

  try {
    await listen()
  } catch {
    if (await tell(address, args)) return null
    await rm(address, { force: true })
    // On a full disk there may be nowhere to listen. The app starts all the same, since its vault can still be read.
    await listen().catch(() => {})
  }
  return () => void server.close()
}

/** Returns whether an app has heard it. */
async function tell(address: string, args: readonly string[]): Promise<boolean> {
  const socket = connect(address)
  try {
    await once(socket, 'connect')
    await once(socket.end(JSON.stringify(args)), 'finish')
    return true
  } catch {
    return false
  } finally {
    socket.destroy()
  }
}

/** Pipes are in no folder, so the name tells one data folder from others. */
function pipeOf(folder: string): string {
  const digest = createHash('sha256').update(resolve(folder)).digest('hex')
  return `\\\\.\\pipe\\orvane-tavra-${digest.slice(0, 32)}`
}

/**
 * One running app for each data folder.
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

export async function openSingleInstance(dataFolder: string, onSecondStart: (args: string[]) => void) {
  const isWindows = process.platform === 'win32'
  const address = isWindows ? pipeOf(dataFolder) : join(dataFolder, 'running')
  if (!isWindows) await mkdir(dataFolder, { recursive: true, mode: 0o700 })
  if (!isWindows && !(await isAnswered(address))) await rm(address, { force: true })

  const server = createServer((socket) => {
    // Who only asks whether somebody answers sends nothing.
    void text(socket)
      .then(JSON.parse)
      .then(onSecondStart, () => {})
  })
  // Without a listener, a connection that can't be taken would end the app.
  server.on('error', () => {})
  /** Without a place to listen, on a full disk for example, the app starts too. Then no second start can reach it. */
  const isFirst = await once(server.listen(address), 'listening').then(
    () => true,
    async () => !(await isAnswered(address)),
  )

  /** Returns whether this start is the first, and tells the running app about it otherwise. */
  function request(args: string[]): boolean {
    if (!isFirst) {
      connect(address)
        .on('error', () => {})
        .end(JSON.stringify(args))
    }
    return isFirst
  }

  return { request, close: () => server.close() }
}

/** Pipes are in no folder, so the name tells one data folder from others. */
function pipeOf(dataFolder: string): string {
  const digest = createHash('sha256').update(resolve(dataFolder)).digest('hex')
  return `\\\\.\\pipe\\orvane-tavra-${digest.slice(0, 32)}`
}

async function isAnswered(address: string) {
  const socket = connect(address)
  try {
    await once(socket, 'connect')
    return true
  } catch {
    return false
  } finally {
    socket.destroy()
  }
}

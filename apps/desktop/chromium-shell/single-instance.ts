/**
 * One running app for each data folder.
 *
 * The app listens on a socket that is named after the folder, and a second start sends its arguments there. What a crashed
 * app has left of the socket is removed at the next start.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { rm } from 'node:fs/promises'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { text } from 'node:stream/consumers'

export async function openSingleInstance(dataFolder: string, onSecondStart: (args: string[]) => void) {
  const name = `orvane-tavra-${createHash('sha256').update(resolve(dataFolder)).digest('hex').slice(0, 32)}`
  const address = process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), name)
  if (process.platform !== 'win32' && !(await isAnswered(address))) await rm(address, { force: true })

  const server = createServer((socket) => {
    // Who only asks whether somebody answers sends nothing.
    void text(socket)
      .then(JSON.parse)
      .then(onSecondStart, () => {})
  })
  // It can't listen where another start does.
  server.on('error', () => {})

  /** Returns whether this start is the first, and tells the running app about it otherwise. */
  function request(args: string[]): boolean {
    // The address is taken, or not, before this returns.
    if (server.listening || server.listen(address).listening) return true
    connect(address)
      .on('error', () => {})
      .end(JSON.stringify(args))
    return false
  }

  return { request, close: () => server.close() }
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

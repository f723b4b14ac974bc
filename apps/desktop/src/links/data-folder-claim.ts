/**
 * One running app for each data folder, whether it runs in Electron or in Chromium. With two, an AI app that the owner has
 * stopped in one would go on through the other.
 *
 * The app holds the folder's lock for as long as it runs, whatever becomes of the socket on which it hears of later starts.
 * Each of them sends its arguments there. What a crashed app has left of the socket is removed at the next start. It lies in
 * the folder: in a place that everybody can write to, another user of the computer could listen instead, and the arguments
 * name items.
 *
 * Windows has only pipes, whose names are in no folder and can be taken by anybody. So each start of the app makes up a new
 * name. A file in the folder tells it to later starts, with a word by which the app knows them, and one by which they know
 * the app.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, mkdtemp, readFile, rm, rmdir, symlink, writeFile } from 'node:fs/promises'
import { connect, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { osExclusiveLock } from '@orvane-tavra/durable-rows'

interface ClaimOptions {
  /** With which this app was started. */
  args: readonly string[]
  /** Gets those of later starts. */
  onSecondStart: (args: string[]) => void
  /** Returns a name for a pipe. Null where sockets can lie in a folder. */
  newPipe?: (() => string) | null
}

interface Pipe {
  name: string
  /** What a later start says first. */
  greeting: string
  /** What the app says then. */
  answer: string
}

/** Where the running app hears of later starts. */
interface Door {
  /** Tells it of this start. Returns false if no app answers. */
  tell: () => Promise<boolean>
  /** Listens for later starts, and returns how to end that. Returns null if an app listens already, which has been told. */
  open: () => Promise<(() => void) | null>
}

/** How long a start tries to tell the running app, which may have started only just now. */
const TELL_MS = 2000
const TRY_AGAIN_MS = 20
/** How long it waits for the app that a pipe may lead to. */
const ANSWER_MS = 2000

const windowsPipe = () => `\\\\.\\pipe\\orvane-tavra-${randomUUID()}`

/** Returns how to give the folder back. Returns null if an app runs there already, which then knows of this start. */
export async function claimDataFolder(folder: string, options: ClaimOptions) {
  const { newPipe = process.platform === 'win32' ? windowsPipe : null } = options
  const place = join(folder, 'running')
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const door = newPipe ? pipeDoor(place, newPipe(), options) : socketDoor(place, options)
  const release = await takeLock(place, door)
  if (!release) return null

  const close = await door.open()
  if (!close) {
    await release()
    return null
  }
  return () => {
    close()
    void release()
  }
}

/** Returns how to give the lock back. Returns null if a running app has it, which is then told of this start if it listens. */
async function takeLock(place: string, { tell }: Door) {
  const lock = osExclusiveLock(place, { waitMs: 0 })
  const deadline = performance.now() + TELL_MS
  for (;;) {
    try {
      return await lock()
    } catch (error) {
      // A Mac has no such lock, and a disk may have none. The app starts all the same, and only the door keeps others out.
      if ((error as { code?: unknown }).code !== 'storage_lock_timeout') return async () => {}
    }
    if ((await tell()) || performance.now() > deadline) return null
    await wait(TRY_AGAIN_MS)
  }
}

function socketDoor(place: string, { args, onSecondStart }: ClaimOptions): Door {
  const tell = () =>
    withShortPath(place, (address) => reach(address, (socket) => send(socket, args))).catch(() => false)

  async function open() {
    const server = serve(async (socket) => onSecondStart(JSON.parse(await text(socket))))
    const listen = () => withShortPath(place, (address) => once(server.listen(address), 'listening'))
    try {
      await listen()
    } catch {
      if (await tell()) return null
      // On a full disk there may be nowhere to listen, and some disks have no sockets. The vault can still be read.
      await rm(place, { force: true }).then(listen).catch(ignore)
    }
    return () => void server.close()
  }

  return { tell, open }
}

/** How long the address of a socket may be on a Mac. Linux has room for a little more. */
const MAX_ADDRESS_BYTES = 103

/** Lends another path to the same place if its own is too long for a socket: through a link that only this user can change. */
async function withShortPath<T>(path: string, use: (path: string) => Promise<T>): Promise<T> {
  if (Buffer.byteLength(path) <= MAX_ADDRESS_BYTES) return await use(path)
  const folder = await mkdtemp(join(tmpdir(), 'tavra-'))
  const link = join(folder, 'data')
  try {
    await symlink(resolve(dirname(path)), link)
    return await use(join(link, basename(path)))
  } finally {
    await rm(link, { force: true })
    await rmdir(folder)
  }
}

function pipeDoor(file: string, name: string, { args, onSecondStart }: ClaimOptions): Door {
  async function tell() {
    const known: Partial<Pipe> | null = await readFile(file, 'utf8')
      .then(JSON.parse)
      .catch(() => null)
    if (!known?.name) return false
    return await reach(known.name, async (socket) => {
      socket.write(known.greeting!)
      // Somebody else may have taken the name of an app that has ended.
      if ((await nextWord(socket)) !== known.answer) throw new Error('another program listens')
      await send(socket, args)
    })
  }

  async function open() {
    if (await tell()) return null
    const own: Pipe = { name, greeting: randomUUID(), answer: randomUUID() }
    const server = serve(async (socket) => {
      if ((await nextWord(socket)) !== own.greeting) throw new Error('a stranger')
      socket.write(own.answer)
      onSecondStart(JSON.parse(await text(socket)))
    })
    try {
      await once(server.listen(name), 'listening')
      await writeFile(file, JSON.stringify(own), { mode: 0o600 })
    } catch {
      // As above, on a full disk.
    }
    return () => void server.close()
  }

  return { tell, open }
}

/** Without a listener, an error would end the app. */
const ignore = () => {}

function serve(answer: (socket: Socket) => Promise<unknown>) {
  const server = createServer((socket) => {
    socket.on('error', ignore)
    void answer(socket).catch(() => socket.destroy())
  })
  // A connection that can't be taken.
  server.on('error', ignore)
  return server
}

/** Returns whether an app is at the address, and `talk` with it went well. */
async function reach(address: string, talk: (socket: Socket) => Promise<unknown>): Promise<boolean> {
  const socket = connect(address).on('error', ignore)
  try {
    await once(socket, 'connect')
    await talk(socket)
    return true
  } catch {
    return false
  } finally {
    socket.destroy()
  }
}

const send = (socket: Socket, args: readonly string[]) => once(socket.end(JSON.stringify(args)), 'finish')

/** Each word arrives as a whole: it is short, and nothing is sent after it before it is answered. */
async function nextWord(socket: Socket): Promise<string> {
  const [word] = await once(socket, 'data', { signal: AbortSignal.timeout(ANSWER_MS) })
  return String(word)
}

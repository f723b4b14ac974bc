/**
 * The pipe of Agent Shield, from an agent's side: one connection for each request.
 *
 * The host serves one connection at a time, and opens the pipe anew after each. So whoever finds it busy or missing tries
 * again. A request that may have arrived is never sent a second time.
 */
import { connect, type Socket } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import { createNativeIpcReader, type FrameBody } from '../native-ipc-frame.ts'
import { ShieldAdapterError } from './shield-adapter-error.ts'

export interface ShieldPipe {
  path: string
  /** How long a request may wait for its turn. */
  turnMs: number
  /** How long it may wait for its answer: longer than the host does, so that the host decides. */
  answerMs: number
  connect?: (path: string) => Socket
}

const TRY_AGAIN_MS = 100
const NOT_RUNNING_MS = 2000
const REFUSALS = ['EACCES', 'EPERM']
/** What a pipe answers that others use. In between it is missing for a moment. */
const BUSY = ['EBUSY', 'ETIMEDOUT', 'ENOENT']

/** The request was on its way when the connection failed, so it may have been carried out. */
export class LostAnswer extends Error {}

/** The connection never opened. */
class NotConnected extends Error {
  readonly code: string | undefined

  constructor(code: string | undefined) {
    super('not connected')
    this.code = code
  }
}

export function shieldPipePath(name: string | undefined): string {
  if (!name || !/^OrvaneTavra\.[A-Za-z0-9.-]{1,120}$/.test(name)) {
    throw new ShieldAdapterError('SHIELD_NOT_RUNNING', 'Agent Shield pipe name is missing or invalid.')
  }
  return `\\\\.\\pipe\\${name}`
}

/** Sends a frame once it is its turn, and returns the body of the one frame that answers it. */
export async function askShield(pipe: ShieldPipe, frame: Buffer): Promise<FrameBody> {
  const { turnMs } = pipe
  const beganAt = performance.now()
  let lastSeenAt = beganAt
  for (;;) {
    const triedAt = performance.now()
    try {
      return await exchange({ ...pipe, turnMs: turnMs - (triedAt - beganAt) }, frame)
    } catch (error) {
      if (!(error instanceof NotConnected)) throw error
      const { code = '' } = error
      if (REFUSALS.includes(code)) throw new ShieldAdapterError('SHIELD_REFUSED')
      const now = performance.now()
      // Windows waits only for a pipe that is there.
      if (code !== 'ENOENT' || now - triedAt > TRY_AGAIN_MS) lastSeenAt = now
      if (now - lastSeenAt >= NOT_RUNNING_MS) throw new ShieldAdapterError('SHIELD_NOT_RUNNING')
      if (now - beganAt + TRY_AGAIN_MS >= turnMs) {
        throw new ShieldAdapterError(BUSY.includes(code) ? 'SHIELD_BUSY' : 'SHIELD_DISCONNECTED')
      }
    }
    await pause(TRY_AGAIN_MS)
  }
}

function exchange({ path, turnMs, answerMs, connect: open = connect }: ShieldPipe, frame: Buffer): Promise<FrameBody> {
  const { promise, resolve, reject } = Promise.withResolvers<FrameBody>()
  const frames = createNativeIpcReader('response')
  const socket = open(path)
  let isOpen = false
  const fail = (code?: string) => reject(isOpen ? new LostAnswer() : new NotConnected(code))
  let timer = setTimeout(fail, turnMs, 'ETIMEDOUT')

  socket.on('connect', () => {
    isOpen = true
    clearTimeout(timer)
    timer = setTimeout(fail, answerMs)
    // In a single write, so that the host gets it as one message.
    socket.write(frame)
  })
  socket.on('data', (chunk) => {
    try {
      const [answer, ...more] = frames.read(chunk)
      if (!answer) return
      if (more.length > 0 || frames.isWithinFrame) fail()
      else resolve(answer)
    } catch {
      fail()
    }
  })
  socket.on('error', ({ code }: NodeJS.ErrnoException) => fail(code))
  socket.on('close', () => fail())
  return promise.finally(() => {
    clearTimeout(timer)
    socket.destroy()
  })
}

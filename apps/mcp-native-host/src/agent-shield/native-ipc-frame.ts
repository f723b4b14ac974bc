/**
 * How the parts of Agent Shield put messages on their pipes: four bytes with the length, little-endian, and one JSON object.
 *
 * The signed Windows program reads and writes the same frames. Whatever is wrong with one, the error is the same and says
 * nothing of what was in it. Nothing can be read after a frame that was refused.
 */
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'

/** The version of the frames, and of the records that travel in them. */
export const NATIVE_IPC_VERSION = 1

export const MAX_AGENT_REQUEST_BYTES = 16_384
export const MAX_BROKER_RESPONSE_BYTES = 262_144

/** An agent's request is short. Its answer may be long, and so may everything between the host and the owner's worker. */
const MAX_BODY_BYTES = { request: MAX_AGENT_REQUEST_BYTES, response: MAX_BROKER_RESPONSE_BYTES }
const MIN_BODY_BYTES = '{}'.length
const HEADER_BYTES = 4

export type FrameDirection = keyof typeof MAX_BODY_BYTES
export type FrameBody = Record<string, unknown>

const utf8 = new TextDecoder('utf-8', { fatal: true })

export function encodeNativeIpcFrame(value: unknown, direction: FrameDirection): Buffer {
  const body = Buffer.from(isPlainObject(value) ? textOf(value) : '')
  assertBodyLength(body.length, direction)
  const header = Buffer.alloc(HEADER_BYTES)
  header.writeUInt32LE(body.length)
  return Buffer.concat([header, body])
}

/** Takes the bytes of exactly one frame. */
export function decodeNativeIpcFrame(frame: Uint8Array, direction: FrameDirection): FrameBody {
  const frames = createNativeIpcReader(direction)
  const [message, ...more] = frame instanceof Uint8Array ? frames.read(frame) : []
  if (!message || more.length > 0 || frames.isWithinFrame) throw refusal()
  return message
}

/** Cuts what arrives into messages, however they were split or joined on their way. */
export function createNativeIpcReader(direction: FrameDirection) {
  let rest: Buffer = Buffer.alloc(0)

  /** A length that is out of bounds is refused before its body has arrived. */
  function* read(chunk: Uint8Array): Generator<FrameBody, void> {
    rest = Buffer.concat([rest, chunk])
    while (rest.length >= HEADER_BYTES) {
      const length = rest.readUInt32LE()
      assertBodyLength(length, direction)
      const end = HEADER_BYTES + length
      if (rest.length < end) return
      const body = rest.subarray(HEADER_BYTES, end)
      rest = rest.subarray(end)
      yield parse(body)
    }
  }

  return {
    read,
    /** Whether a part of a frame has arrived whose end is missing. */
    get isWithinFrame() {
      return rest.length > 0
    },
  }
}

function textOf(value: FrameBody): string {
  try {
    return JSON.stringify(value) ?? ''
  } catch {
    return ''
  }
}

function parse(body: Buffer): FrameBody {
  let message: unknown
  try {
    message = JSON.parse(utf8.decode(body))
  } catch {}
  if (!isPlainObject(message)) throw refusal()
  return message
}

function assertBodyLength(length: number, direction: FrameDirection) {
  if (length < MIN_BODY_BYTES || length > MAX_BODY_BYTES[direction]) throw refusal()
}

const refusal = () => new Error('Orvane Tavra native IPC frame refused')

/**
 * How a browser and its native host put messages on a pipe: four bytes with the length, in the byte order of the machine,
 * and the message as JSON.
 */
import { endianness } from 'node:os'

export const MAX_MESSAGE_BYTES = 262_144
const HEADER_BYTES = 4
const TOO_LONG = 'native message exceeds Orvane Tavra bridge limit'

const isBigEndian = endianness() === 'BE'
const utf8 = new TextDecoder('utf-8', { fatal: true })

export function encodeFrame(message: unknown): Buffer {
  const payload = Buffer.from(JSON.stringify(message))
  if (payload.length > MAX_MESSAGE_BYTES) throw new Error(TOO_LONG)
  const header = Buffer.alloc(HEADER_BYTES)
  if (isBigEndian) header.writeUInt32BE(payload.length)
  else header.writeUInt32LE(payload.length)
  return Buffer.concat([header, payload])
}

/**
 * Returns a function that cuts what arrives into messages, however they were split or joined on their way. It fails at a
 * message that isn't JSON, and at one that is too long, before that has arrived. Nothing can be read after either.
 */
export function createFrameReader() {
  /** The beginning of a frame that isn't complete yet. */
  let rest: Buffer = Buffer.alloc(0)

  return function* messagesIn(chunk: Buffer): Generator<unknown, void> {
    rest = Buffer.concat([rest, chunk])
    while (rest.length >= HEADER_BYTES) {
      const length = isBigEndian ? rest.readUInt32BE() : rest.readUInt32LE()
      if (length > MAX_MESSAGE_BYTES) throw new Error(TOO_LONG)
      const end = HEADER_BYTES + length
      if (rest.length < end) return
      const payload = rest.subarray(HEADER_BYTES, end)
      rest = rest.subarray(end)
      yield parse(payload)
    }
  }
}

function parse(payload: Buffer): unknown {
  try {
    return JSON.parse(utf8.decode(payload))
  } catch {
    throw new Error('native message is not valid JSON')
  }
}

/*
 * Checks the frames from both sides: what the encoder writes, what the decoder and the reader
 * accept, and that a bad value or frame ends in the same error. `frameOf` builds frames by hand,
 * so that a test can make ones the encoder would refuse.
 */
import { expect, it } from 'vitest'
import { createNativeIpcReader, decodeNativeIpcFrame, encodeNativeIpcFrame } from './native-ipc-frame.ts'

const REFUSED = new Error('Orvane Tavra native IPC frame refused')

/** A frame whose header says how long its body is, unless told otherwise. */
function frameOf(body: string | Buffer, length = Buffer.byteLength(body)) {
  const header = Buffer.alloc(4)
  header.writeUInt32LE(length)
  return Buffer.concat([header, Buffer.from(body)])
}
/**
 * The JSON around the text takes 8 bytes, so 16,384 bytes need 16,376 letters.
 */
const ofLength = (bytes: number) => ({ a: 'x'.repeat(bytes - '{"a":""}'.length) })

it('writes the length in four bytes, the lowest first', () => {
  // The `ü` takes two bytes in UTF-8, so the body has 10 bytes and the header begins with `0A`.
  // Counting characters would give 9.
  expect(encodeNativeIpcFrame({ a: 'ü' }, 'request')).toEqual(Buffer.from('\x0A\0\0\0{"a":"ü"}'))
})

it.each([
  ['request', 16_384],
  ['response', 262_144],
] as const)('carries a %s of up to %d bytes', (direction, most) => {
  const longest = encodeNativeIpcFrame(ofLength(most), direction)
  expect(decodeNativeIpcFrame(longest, direction)).toEqual(ofLength(most))
  expect(() => encodeNativeIpcFrame(ofLength(most + 1), direction)).toThrow(REFUSED)
  // Built by hand, since the encoder has just refused this body.
  expect(() => decodeNativeIpcFrame(frameOf(JSON.stringify(ofLength(most + 1))), direction)).toThrow(REFUSED)
})

const circular: Record<string, unknown> = {}
// It passes as an object, but `JSON.stringify` throws on it. The encoder then takes an empty text,
// which is below the minimum of 2 bytes.
circular.self = circular
it.each<[string, unknown]>([
  ['a list', []],
  ['a text', '{}'],
  ['null', null],
  ['what JSON can’t hold', circular],
])('doesn’t send %s', (_what, value) => {
  expect(() => encodeNativeIpcFrame(value, 'response')).toThrow(REFUSED)
})

it.each<[string, Uint8Array]>([
  ['nothing', Buffer.alloc(0)],
  ['an empty body', frameOf('')],
  ['a body of one byte', frameOf('1')],
  ['a part of a frame', frameOf('{"a":1}').subarray(0, -1)],
  ['a byte after the frame', Buffer.concat([frameOf('{}'), Buffer.from('x')])],
  ['a second frame', Buffer.concat([frameOf('{}'), frameOf('{}')])],
  ['a list', frameOf('[]')],
  ['null', frameOf('null')],
  ['what is no JSON', frameOf('{a}')],
  ['a broken letter', frameOf(Buffer.from('{"a":"\xFF"}', 'latin1'))],
  ['a text in place of bytes', '\x02\0\0\0{}' as unknown as Uint8Array],
])('refuses %s', (_what, frame) => {
  // The cases fail at different steps: the length, a frame that is cut short or followed by more,
  // the strict UTF-8 decoding, or the JSON. The caller can't tell which.
  expect(() => decodeNativeIpcFrame(frame, 'response')).toThrow(REFUSED)
})

it('takes everything that one read brings, however long it is together', () => {
  const { read } = createNativeIpcReader('response')
  // Each frame is within the limit of 262,144 bytes, but together they have over 600,000. The
  // limit holds for one body, not for what is buffered.
  const frames = [1, 2, 3].map((n) => encodeNativeIpcFrame({ ...ofLength(200_000), n }, 'response'))
  const all = Buffer.concat([...frames, encodeNativeIpcFrame({ n: 4 }, 'response')])
  // The first cut leaves less than a header, and the last one splits the final frame, so the
  // reader has to keep the rest between calls.
  const received = [all.subarray(0, 3), all.subarray(3, -2), all.subarray(-2)].flatMap((chunk) => [...read(chunk)])
  expect(received.map(({ n }) => n)).toEqual([1, 2, 3, 4])
})

it('refuses a body that is too long before it has arrived', () => {
  // Only the header is there. The spread is needed, because a generator runs nothing until it is
  // iterated.
  expect(() => [...createNativeIpcReader('response').read(frameOf('', 300_000))]).toThrow(REFUSED)
})

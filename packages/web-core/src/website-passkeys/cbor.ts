/** Writes the few shapes of CBOR (RFC 8949) that WebAuthn needs, with definite lengths only. */
import { type Bytes, concatBytes, encodeU32, utf8 } from '../encoding.ts'
import { PasskeyError } from './passkey-error.ts'

/** The entries of a map are written in the order in which they were added. */
export type CborValue = number | string | Uint8Array | readonly CborValue[] | ReadonlyMap<CborValue, CborValue>

const UNSIGNED = 0
const NEGATIVE = 1
const BYTES = 2
const TEXT = 3
const ARRAY = 4
const MAP = 5

export function cborEncode(value: CborValue): Bytes {
  if (Number.isInteger(value)) {
    const number = value as number
    return number >= 0 ? head(UNSIGNED, number) : head(NEGATIVE, -1 - number)
  }
  if (value instanceof Uint8Array) return concatBytes(head(BYTES, value.length), value)
  if (typeof value === 'string') {
    const text = utf8(value)
    return concatBytes(head(TEXT, text.length), text)
  }
  if (Array.isArray(value)) return concatBytes(head(ARRAY, value.length), ...value.map(cborEncode))
  if (value instanceof Map) return concatBytes(head(MAP, value.size), ...[...value].flat().map(cborEncode))
  throw unsupported()
}

/** The major type in the top three bits, with the argument beside it or in the bytes that follow. */
function head(majorType: number, argument: number): Bytes {
  const top = majorType << 5
  if (argument < 24) return Uint8Array.of(top | argument)
  if (argument < 2 ** 8) return Uint8Array.of(top | 24, argument)
  if (argument < 2 ** 16) return Uint8Array.of(top | 25, argument >> 8, argument)
  if (argument < 2 ** 32) return concatBytes(Uint8Array.of(top | 26), encodeU32(argument))
  throw unsupported()
}

function unsupported(): PasskeyError {
  return new PasskeyError('DataError', 'unsupported CBOR value')
}

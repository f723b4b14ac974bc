import { type Bytes, concatBytes } from '../encoding.ts'
import { PasskeyError } from './passkey-error.ts'

const INTEGER = 0x02
const SEQUENCE = 0x30

/** Web Crypto joins the two numbers of an ECDSA signature on P-256, but websites expect them in DER. */
export function rawSignatureToDer(signature: Uint8Array): Bytes {
  if (signature.length !== 64) throw new PasskeyError('DataError', 'unexpected signature length')
  const numbers = concatBytes(derInteger(signature.subarray(0, 32)), derInteger(signature.subarray(32)))
  return concatBytes(Uint8Array.of(SEQUENCE, numbers.length), numbers)
}

function derInteger(bytes: Uint8Array): Bytes {
  const start = bytes.findIndex((byte) => byte !== 0)
  const digits = bytes.subarray(start === -1 ? bytes.length - 1 : start)
  // With its top bit set, the number would read as a negative one.
  const sign = new Uint8Array(digits[0]! >= 0x80 ? 1 : 0)
  return concatBytes(Uint8Array.of(INTEGER, sign.length + digits.length), sign, digits)
}

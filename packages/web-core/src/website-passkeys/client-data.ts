import { type Bytes, utf8 } from '../encoding.ts'
import { fromB64url } from './base64url.ts'
import { PasskeyError } from './passkey-error.ts'

const MIN_CHALLENGE_BYTES = 16

/** Refuses a challenge that somebody could guess and have signed ahead of time. */
export function assertChallenge(challenge: string): void {
  if (fromB64url(challenge).length < MIN_CHALLENGE_BYTES) {
    throw new PasskeyError('SecurityError', 'challenge is too short')
  }
}

/** What the website compares with its own origin and challenge. The challenge stays exactly as the page wrote it. */
export function clientDataJSON(type: 'webauthn.create' | 'webauthn.get', challenge: string, origin: string): Bytes {
  return utf8(JSON.stringify({ type, challenge, origin, crossOrigin: false }))
}

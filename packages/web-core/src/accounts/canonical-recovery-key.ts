import { decodeRecoveryKey, encodeRecoveryKey } from '../vault/recovery-code.ts'

/**
 * Returns the same text for a Recovery Key however it was typed. Sign-in uses this text as a password, and there
 * every character counts.
 */
export function canonicalRecoveryKey(input: string): string {
  const key = decodeRecoveryKey(input)
  try {
    return encodeRecoveryKey(key)
  } finally {
    key.fill(0)
  }
}

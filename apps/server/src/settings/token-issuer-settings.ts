/*
 * Turns the environment into the configuration of the anonymous token issuer, or `null` while its
 * switch is off. The settings are checked one after the other, and the key file is opened last, so
 * a wrong origin or cap is reported before a bad key.
 */
import { createPrivateKey } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { type Environment, isExactHttpsOrigin, switchFromEnv } from '../lib/environment.ts'
import { isIssuerKey } from '../token-issuer/issuer-key.ts'
import type { PrivacyPassIssuerConfig } from '../token-issuer/token-issuer.ts'

/** Null while no anonymous tokens are issued. */
export function privacyPassIssuerFromEnv(env: Environment = process.env): PrivacyPassIssuerConfig | null {
  if (!switchFromEnv(env, 'TAVRA_PRIVACY_PASS_ISSUER')) return null
  const { TAVRA_PRIVACY_PASS_KEY_FILE: keyFile, PUBLIC_ORIGIN: origin } = env
  if (!keyFile) throw new Error('TAVRA_PRIVACY_PASS_KEY_FILE is required when TAVRA_PRIVACY_PASS_ISSUER=1')
  if (!isExactHttpsOrigin(origin)) {
    throw new Error('PUBLIC_ORIGIN must be the exact HTTPS origin when TAVRA_PRIVACY_PASS_ISSUER=1')
  }
  // `||` gives 30 for an empty value as well as for an unset one. Text that isn't a number becomes
  // `NaN`, which `Number.isInteger` refuses along with fractions such as 2.5.
  const cap = Number(env.TAVRA_PRIVACY_PASS_DAILY_CAP || 30)
  if (!Number.isInteger(cap) || cap < 1 || cap > 10_000) {
    throw new Error('TAVRA_PRIVACY_PASS_DAILY_CAP must be an integer from 1 to 10000')
  }
  return { issuerName: new URL(origin).host, privateKey: readIssuerKey(keyFile), cap }
}

function readIssuerKey(path: string) {
  try {
    const key = createPrivateKey(readFileSync(path))
    // A key that parses but isn't fit for the issuer falls through to the same error as an
    // unreadable file.
    if (isIssuerKey(key)) return key
  } catch {
    // Whatever is wrong with the file, the message below says what it must hold.
  }
  throw new Error('TAVRA_PRIVACY_PASS_KEY_FILE must contain a readable 2048-bit RSA private PEM key')
}

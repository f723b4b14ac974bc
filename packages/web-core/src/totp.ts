/**
 * One-time codes.
 *
 * A login stores the secret and no settings, so a link is only accepted when it asks for the settings that every
 * authenticator app takes for granted. Imported secrets are stored unchecked, and may yield no code.
 */
import { Secret, TOTP } from 'otpauth'

const LINK = /^otpauth:\/\/([ht]otp)\/.+\?([\w.~-]+=[^?&]*(?:&[\w.~-]+=[^?&]*)*)$/is
const LINK_ALGORITHM = /^SHA(1|224|256|384|512|3-224|3-256|3-384|3-512)$/i
const POSITIVE_INTEGER = /^\+?[1-9]\d*$/
const MIN_SYMBOLS = 16

export interface TotpOptions {
  /** In milliseconds since 1970. */
  timestamp?: number
  algorithm?: string
  digits?: number
  /** In seconds. */
  period?: number
  issuer?: string
  label?: string
}

/** Returns the canonical form of a pasted secret, which stands alone or in an authenticator link. */
export function parseTotpInput(value: unknown): string {
  const text = String(value ?? '').trim()
  if (!text) throw new Error('Enter an otpauth link or secret key.')
  const isLink = /^otpauth:/i.test(text)
  if (!isLink && text.includes('://')) throw new Error('Paste an otpauth:// link or a secret key.')

  const symbols = (isLink ? secretOfLink(text) : text).replace(/[\s-]/g, '').toUpperCase()
  if (!/^[A-Z2-7]*$/.test(symbols) || symbols.length < MIN_SYMBOLS) {
    throw new Error('That secret key is invalid. Check the Base32 characters and try again.')
  }
  // Encoded again from its bytes, so that bits past the last whole byte make no difference.
  return Secret.fromBase32(symbols).base32
}

/** Returns the code of the current period, or of the period at `timestamp`. */
export function generateTotp(
  secret: string,
  { timestamp = Date.now(), algorithm, digits, period, issuer, label }: TotpOptions = {},
): { token: string; period: number } {
  const totp = new TOTP({
    secret: readSecret(secret),
    algorithm: algorithm || 'SHA1',
    digits: digits || 6,
    period: period || 30,
    issuer: issuer || 'Orvane Tavra',
    label: label || 'Account',
  })
  return { token: totp.generate({ timestamp }), period: totp.period }
}

function readSecret(secret: string): Secret {
  try {
    return Secret.fromBase32(secret)
  } catch {
    // The library's own message would quote the secret.
    throw new Error('one-time code secret is not Base32')
  }
}

function secretOfLink(link: string): string {
  const [, type = '', query = ''] = LINK.exec(link) ?? []
  const { secret = '', algorithm = 'SHA1', digits = '6', period = '30', counter = '' } = readParameters(query)
  const [, symbols] = /^([A-Z2-7]+)=*$/i.exec(secret) ?? []
  const isCounted = type.toLowerCase() === 'hotp'
  const isReadable =
    symbols &&
    LINK_ALGORITHM.test(algorithm) &&
    [digits, period].every((number) => POSITIVE_INTEGER.test(number)) &&
    (!isCounted || /^[+-]?\d+$/.test(counter))
  if (!isReadable) throw new Error('This otpauth link is invalid.')
  if (isCounted) throw new Error('Only TOTP otpauth links are supported.')
  if (algorithm.toUpperCase() !== 'SHA1' || Number(digits) !== 6 || Number(period) !== 30) {
    throw new Error('This authenticator link uses settings Orvane Tavra cannot store yet.')
  }
  return symbols
}

/** The parameters of a link by their names in lower case, or none when one of them can't be decoded. */
function readParameters(query: string): Record<string, string> {
  try {
    const parameters = query.split('&').map((parameter) => {
      const [name = '', ...value] = parameter.split('=').map(decodeURIComponent)
      return [name.toLowerCase(), value.join('=')]
    })
    return Object.fromEntries(parameters)
  } catch {
    return {}
  }
}

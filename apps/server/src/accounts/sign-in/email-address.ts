import { domainToASCII, domainToUnicode } from 'node:url'
import { ValidationError } from '../../validate/checks.ts'

const MAX_LENGTH = 254
const ADDRESS = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
/** Letters, digits and the signs that stand for themselves. Some mail servers send `ada%example.org` and `a!b` elsewhere. */
const PLAIN_NAME = /^[\p{L}\p{M}\p{N}.#$&'*+/=?^_`{|}~-]+$/u
/** No IP address, and no dot at the end. */
const PLAIN_DOMAIN = /^([a-z0-9-]+\.)+[a-z][a-z0-9-]*$/

/** The one form in which an address is stored, mailed to and counted. */
export function normaliseEmail(value: unknown): string {
  if (typeof value !== 'string') throw new ValidationError('email is required')
  const email = value.trim().toLowerCase()
  if (email.length > MAX_LENGTH || !ADDRESS.test(email)) throw invalidAddress()
  return email
}

/**
 * Refuses an address that a mail provider may read as another one, as `x1<ada@example.org>` is read as Ada's. Strangers
 * could else send her as many mails as they find ways to write it. To be called before the first mail, not at a sign-in:
 * people may have an account with such an address.
 */
export function assertPlainAddress(email: string) {
  const [name = '', domain = ''] = email.split('@')
  // Letters that look like others, such as those of full width, are read as the others.
  const isOneOfMany = name !== name.normalize('NFKC')
  if (isOneOfMany || !PLAIN_NAME.test(name) || !isPlainDomain(domain)) throw invalidAddress()
}

/**
 * The address under which mail is counted. Many providers deliver `ada+shop@example.org` to Ada too (RFC 5233), and a domain
 * has two ways to be written. Mail still goes to the address as it was typed.
 */
export function mailboxOf(email: string): string {
  const [name = '', domain = ''] = email.split('@')
  // A sign in the first place stands for itself, as in a phone number.
  return `${name.replace(/(?<=.)\+.*/, '')}@${domainToASCII(domain)}`
}

function isPlainDomain(domain: string): boolean {
  const ascii = domainToASCII(domain)
  return PLAIN_DOMAIN.test(ascii) && (domain === ascii || domain === domainToUnicode(ascii))
}

function invalidAddress(): ValidationError {
  return new ValidationError('enter a valid email address')
}

import { ValidationError } from '../../validate/checks.ts'

const MAX_LENGTH = 254
const ADDRESS = /^[^\s@]+@[^\s@]+\.[^\s@]+$/

/** The one form in which an address is stored, mailed to and counted. */
export function normaliseEmail(value: unknown): string {
  if (typeof value !== 'string') throw new ValidationError('email is required')
  const email = value.trim().toLowerCase()
  if (email.length > MAX_LENGTH || !ADDRESS.test(email)) throw new ValidationError('enter a valid email address')
  return email
}

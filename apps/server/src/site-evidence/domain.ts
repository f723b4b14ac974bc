import { isIP } from 'node:net'
import { ValidationError } from '../validate/checks.ts'

const LABEL = /^[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?$/

/** Top-level names that no registry gives out. */
const PRIVATE_ENDINGS = ['localhost', 'local', 'internal', 'invalid']

/** Returns the domain in the form in which domains are compared. Throws for a name that nobody can register. */
export function canonicalRdapDomain(text: string): string {
  const domain = plainName(text)
  const labels = domain.split('.')
  const isDomain =
    domain.length >= 4 &&
    domain.length <= 253 &&
    labels.length >= 2 &&
    labels.every((label) => LABEL.test(label)) &&
    !PRIVATE_ENDINGS.includes(labels.at(-1)!) &&
    isIP(domain) === 0
  if (!isDomain) throw new ValidationError('invalid domain')
  return domain
}

/** Returns the name in lower case and without the dot that may end it. */
export function plainName(name: string): string {
  return name.toLowerCase().replace(/\.$/, '')
}

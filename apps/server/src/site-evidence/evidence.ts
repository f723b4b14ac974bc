import type { DomainEvidence } from '@orvane-tavra/web-core/records'
import { isPlainObject, type PlainObject } from '../validate/checks.ts'
import { plainName } from './domain.ts'

const MAX_REGISTRY_ID_LENGTH = 128
const MAX_NAMESERVERS = 16

/** Takes the evidence out of a registry's record (RFC 9083). People's names and addresses are left out. */
export function minimalEvidence(record: unknown, domain: string, checkedAtMs: number): DomainEvidence {
  if (!isPlainObject(record) || record.objectClassName !== 'domain' || !isNameOf(domain, record.ldhName)) {
    throw new Error('registry did not return the requested domain')
  }
  const registration = objectsOf(record.events).find(
    ({ eventAction, eventDate }) => eventAction === 'registration' && typeof eventDate === 'string',
  )
  const createdAt = (registration?.eventDate as string | undefined) ?? null
  const registryId = typeof record.handle === 'string' ? record.handle.slice(0, MAX_REGISTRY_ID_LENGTH) : null
  return {
    domain,
    checkedAt: new Date(checkedAtMs).toISOString(),
    registration: { domain, createdAt, registryId },
    nameservers: nameserversOf(record),
  }
}

function isNameOf(domain: string, name: unknown): boolean {
  return typeof name === 'string' && plainName(name) === domain
}

/** Returns no name servers when the list is too long: a shortened list could look like a change. */
function nameserversOf({ nameservers }: PlainObject): string[] {
  if (!Array.isArray(nameservers) || nameservers.length > MAX_NAMESERVERS) return []
  return objectsOf(nameservers)
    .map(({ ldhName }) => ldhName)
    .filter((name) => typeof name === 'string')
}

function objectsOf(list: unknown): PlainObject[] {
  return Array.isArray(list) ? list.filter(isPlainObject) : []
}

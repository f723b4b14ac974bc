/**
 * What the public registration record says about a domain, for people who want to know whether a site has changed
 * hands since they saved its login.
 *
 * The client names a domain, never an address that the server should ask. The server doesn't keep who asked about which
 * domain: all accounts share the evidence of the last minutes, and for each account there is only a count.
 */
import type { DomainEvidence, SiteContinuityEvidence } from '@orvane-tavra/web-core/records'
import { fetchBounded } from '../lib/bounded-fetch.ts'
import { ValidationError } from '../validate/checks.ts'
import { canonicalRdapDomain } from './domain.ts'
import { minimalEvidence } from './evidence.ts'
import { createHourlyChecks } from './hourly-checks.ts'
import { createRegistries } from './registries.ts'

const MAX_FETCH_MS = 8000
const MAX_RECORD_BYTES = 512 * 1024
const EVIDENCE_TTL_MS = 15 * 60_000
const MAX_CACHED_DOMAINS = 1000

const HEADERS = { accept: 'application/rdap+json, application/json;q=0.8' }

export interface SiteEvidenceService {
  /** Fails with a `ValidationError` when the request itself is wrong. */
  check(request: { accountId: string; domain: string }): Promise<SiteContinuityEvidence>
}

interface RdapEvidenceOptions {
  fetcher?: typeof fetch
  now?: () => number
}

export function createRdapEvidenceService({
  fetcher = fetch,
  now = Date.now,
}: RdapEvidenceOptions = {}): SiteEvidenceService {
  const hourlyChecks = createHourlyChecks(now)
  const registries = createRegistries(fetchJson, now)
  const cache = new Map<string, { evidence: DomainEvidence; storedAtMs: number }>()

  async function check({ accountId, domain: text }: { accountId: string; domain: string }) {
    const domain = canonicalRdapDomain(text)
    if (typeof accountId !== 'string' || !accountId) throw new ValidationError('account required')
    hourlyChecks.countOne(accountId)

    const held = cache.get(domain)
    if (held && now() - held.storedAtMs < EVIDENCE_TTL_MS) return { ...held.evidence, cached: true }
    return { ...(await lookUp(domain)), cached: false }
  }

  async function lookUp(domain: string): Promise<DomainEvidence> {
    const record = await fetchJson(await registries.urlFor(domain), MAX_RECORD_BYTES)
    const storedAtMs = now()
    const evidence = minimalEvidence(record, domain, storedAtMs)
    cache.set(domain, { evidence, storedAtMs })
    const [oldest] = cache.keys()
    if (cache.size > MAX_CACHED_DOMAINS) cache.delete(oldest!)
    return evidence
  }

  async function fetchJson(url: string, maxBytes: number): Promise<unknown> {
    const limits = { from: 'registry', maxBytes, deadlineMs: MAX_FETCH_MS, headers: HEADERS }
    const body = await fetchBounded(fetcher, url, limits)
    if (!body) throw new Error('registry evidence unavailable')
    return JSON.parse(new TextDecoder().decode(body))
  }

  return { check }
}

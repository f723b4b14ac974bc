/**
 * What the public registration record says about a domain, for people who want to know whether a site has changed
 * hands since they saved its login.
 *
 * The client names a domain, never an address that the server should ask. Who asked about which domain is forgotten after
 * some minutes. Until then each account has evidence of its own: if all shared it, anybody could find out for which sites
 * others had just asked.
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

const HEADERS = {
  accept: 'application/rdap+json, application/json;q=0.8',
  // Over an open connection the answer comes sooner, which would tell that somebody else has just asked this registry.
  connection: 'close',
}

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
  /** By account and domain. What bounds it are the checks that each account has in an hour. */
  const cache = new Map<string, { evidence: DomainEvidence; storedAtMs: number }>()

  async function check({ accountId, domain: text }: { accountId: string; domain: string }) {
    const domain = canonicalRdapDomain(text)
    if (typeof accountId !== 'string' || !accountId) throw new ValidationError('account required')
    hourlyChecks.countOne(accountId)

    forgetOld()
    const key = `${accountId} ${domain}`
    const held = cache.get(key)
    if (held) return { ...held.evidence, cached: true }
    const evidence = await lookUp(domain)
    cache.set(key, { evidence, storedAtMs: now() })
    return { ...evidence, cached: false }
  }

  function forgetOld() {
    for (const [key, { storedAtMs }] of cache) if (now() - storedAtMs >= EVIDENCE_TTL_MS) cache.delete(key)
  }

  async function lookUp(domain: string): Promise<DomainEvidence> {
    const record = await fetchJson(await registries.urlFor(domain), MAX_RECORD_BYTES)
    return minimalEvidence(record, domain, now())
  }

  async function fetchJson(url: string, maxBytes: number): Promise<unknown> {
    const limits = { from: 'registry', maxBytes, deadlineMs: MAX_FETCH_MS, headers: HEADERS }
    const body = await fetchBounded(fetcher, url, limits)
    if (!body) throw new Error('registry evidence unavailable')
    return JSON.parse(new TextDecoder().decode(body))
  }

  return { check }
}

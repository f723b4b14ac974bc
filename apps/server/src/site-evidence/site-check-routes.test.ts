/*
 * Sends requests through a running test server to the real evidence service, whose fetcher is
 * replaced by one that plays both the list of registries and the registry. The tests share that
 * server and the `offline` switch, which stays on once the first test has set it.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestServer, type TestServer } from '../../test/test-server.ts'
import { createRdapEvidenceService } from './site-evidence-service.ts'

let server: TestServer
let offline = false
beforeAll(async () => {
  const fetcher: typeof fetch = async (input) => {
    if (offline) throw new Error('connect ECONNREFUSED registry.test')
    const isList = String(input).endsWith('/dns.json')
    return Response.json(
      isList
        ? { services: [[['example'], ['https://registry.test/']]] }
        : { objectClassName: 'domain', ldhName: 'shop.example' },
    )
  }
  server = await startTestServer({ siteContinuityEvidence: createRdapEvidenceService({ fetcher }) })
})
afterAll(() => server.stop())

const check = (body: unknown) => server.send('POST', '/api/site-continuity/check', { body })

it('answers with the evidence for a domain, and never says what went wrong at the registry', async () => {
  // The made-up record has no events, hence no date of registration.
  const evidence = { domain: 'shop.example', registration: { createdAt: null }, cached: false }
  expect(await check({ domain: 'shop.example' })).toMatchObject({ status: 200, body: { version: 1, evidence } })
  offline = true
  // A second domain is needed, because `shop.example` would still be answered from the account's
  // remembered evidence and never reach the broken network.
  const answer = await check({ domain: 'other.example' })
  expect([answer.status, answer.body]).toEqual([503, { error: 'site_evidence_unavailable' }])
})

// All of these are refused before anything is fetched, so they get 400 and not 503 although the
// network is down.
it.each([
  ['nothing', {}, 'invalid site continuity request'],
  ['a list', ['shop.example'], 'invalid site continuity request'],
  ['more than a domain', { domain: 'shop.example', vaultId: 'home' }, 'invalid site continuity request'],
  ['a domain that is a number', { domain: 7 }, 'invalid site continuity request'],
  ['an address', { domain: '192.0.2.1' }, 'invalid site continuity domain'],
])('refuses a body with %s', async (_about, body, message) => {
  expect(await check(body)).toMatchObject({ status: 400, body: { error: 'invalid_request', message } })
})

/*
 * Runs the whole evidence service, with its list of registries, memory and hourly limit, against a
 * made-up network and a clock that moves only when told. What was fetched is read from the log of
 * addresses, which shows whether an answer came from memory. Tests swap the network's answers
 * midway to play failures.
 */
import { expect, it } from 'vitest'
import { aClock } from '../../test/clock.ts'
import { createRdapEvidenceService } from './site-evidence-service.ts'

const LIST = 'https://data.iana.org/rdap/dns.json'
const REGISTRY = 'https://registry.test/domain/'
const MINUTE = 60_000
const HOUR = 60 * MINUTE

/**
 * Names count from `ns0`, in the shape in which a registry lists them.
 */
const nameservers = (count: number) => Array.from({ length: count }, (_, at) => ({ ldhName: `ns${at}.host.example` }))

/** A registry's record of a domain, with more in it than the evidence needs. */
const recordOf = (domain: string, changes: object = {}) => ({
  objectClassName: 'domain',
  ldhName: domain.toUpperCase(),
  handle: 'D-1',
  events: [
    { eventAction: 'last changed', eventDate: '2025-01-01T00:00:00Z' },
    { eventAction: 'registration', eventDate: 7 },
    { eventAction: 'registration', eventDate: '2001-02-03T04:05:06Z' },
  ],
  nameservers: nameservers(2),
  entities: [{ roles: ['registrant'], vcardArray: ['vcard', [['fn', {}, 'text', 'Ada Lovelace']]] }],
  ...changes,
})

/** The service with a made-up network. `asked` lists the addresses that the service has fetched. */
function anEvidenceService(changes: object = {}) {
  // The clock starts at 12:00:00.000 UTC, exactly on an hour, and the tests of time limits below
  // count on that.
  const clock = aClock()
  const asked: string[] = []
  // Both answers are looked up at each fetch, so a test can replace them after the service was
  // made.
  const network = {
    list: JSON.stringify({ services: [[['example'], ['https://registry.test/']]] }),
    record: (domain: string) => JSON.stringify(recordOf(domain, changes)),
  }
  const fetcher: typeof fetch = async (input) => {
    const url = String(input)
    asked.push(url)
    // Any address but the list's counts as a record, and the domain is whatever follows the
    // registry's prefix.
    return new Response(url === LIST ? network.list : network.record(url.slice(REGISTRY.length)))
  }
  const service = createRdapEvidenceService({ fetcher, now: clock.now })
  const check = (domain = 'shop.example', accountId = 'ada') => service.check({ accountId, domain })
  return { check, clock, asked, network }
}

it('returns what shows whether a domain changed hands, and nothing about people', async () => {
  const { check, asked } = anEvidenceService()
  // The capitals and the last dot are gone from the result, and the registration whose date is a
  // number was passed over for the next one. The registrant in the record must not show up.
  expect(await check('Shop.Example.')).toEqual({
    domain: 'shop.example',
    checkedAt: '2026-01-15T12:00:00.000Z',
    registration: { domain: 'shop.example', createdAt: '2001-02-03T04:05:06Z', registryId: 'D-1' },
    nameservers: ['ns0.host.example', 'ns1.host.example'],
    cached: false,
  })
  expect(asked).toEqual([LIST, `${REGISTRY}shop.example`])
})

// Both limits are tested at their edge: 16 name servers are all kept, while 17 give an empty list
// and not the first 16.
it.each([
  ['a long handle', { handle: 'h'.repeat(200) }, { registration: { registryId: 'h'.repeat(128) } }],
  ['16 name servers', { nameservers: nameservers(16) }, { nameservers: nameservers(16).map(({ ldhName }) => ldhName) }],
  ['17 name servers', { nameservers: nameservers(17) }, { nameservers: [] }],
  ['a name server without a name', { nameservers: [null, {}, { ldhName: 'ns' }] }, { nameservers: ['ns'] }],
  [
    'nothing but the name',
    { handle: 7, events: null, nameservers: undefined },
    { registration: { createdAt: null, registryId: null }, nameservers: [] },
  ],
])('reads a record with %s', async (_about, changes, evidence) => {
  expect(await anEvidenceService(changes).check()).toMatchObject(evidence)
})

// 524,289 is 512 × 1024 + 1, one byte more than a record may have.
it.each([
  ['another domain', JSON.stringify(recordOf('other.example')), 'registry did not return the requested domain'],
  [
    'a person',
    JSON.stringify(recordOf('shop.example', { objectClassName: 'entity' })),
    'registry did not return the requested domain',
  ],
  ['null', 'null', 'registry did not return the requested domain'],
  ['half a record', '{"objectClassName":', 'JSON'],
  ['more than 512 KiB', ' '.repeat(524_289), 'registry response too large'],
])('fails when the registry answers %s', async (_about, text, message) => {
  const { check, network } = anEvidenceService()
  network.record = () => text
  await expect(check()).rejects.toThrow(message)
})

it('remembers a domain for a quarter of an hour, and the list of registries for a day', async () => {
  const { check, clock, asked } = anEvidenceService()
  const { checkedAt } = await check()
  // One millisecond before the evidence is a quarter of an hour old it still counts, also under
  // another spelling of the domain.
  clock.advance(15 * MINUTE - 1)
  expect(await check('Shop.Example')).toMatchObject({ checkedAt, cached: true })
  expect(asked).toHaveLength(2)

  clock.advance(1)
  // At exactly 15 minutes the evidence is dropped, and only the record is fetched again.
  expect(await check()).toMatchObject({ checkedAt: '2026-01-15T12:15:00.000Z', cached: false })
  // `splice(0)` also empties the log, so the next expectation sees only what is fetched after it.
  expect(asked.splice(0)).toEqual([LIST, `${REGISTRY}shop.example`, `${REGISTRY}shop.example`])

  // The list arrived at 12:00 and it is now 12:15 on the next day, so both the list and the
  // evidence are too old.
  clock.advance(24 * HOUR)
  await check()
  expect(asked).toEqual([LIST, `${REGISTRY}shop.example`])
})

it('doesn’t tell an account for which domains others have asked', async () => {
  const { check, asked } = anEvidenceService()
  await check('clinic.example', 'ada')
  asked.splice(0)
  // The first domain was just looked up by ada and the second by nobody. For bob both must look
  // the same: not cached, and one request each.
  for (const domain of ['clinic.example', 'other.example']) {
    expect(await check(domain, 'bob')).toMatchObject({ domain, cached: false })
  }
  // Asking the registry again also takes as long.
  expect(asked).toEqual([`${REGISTRY}clinic.example`, `${REGISTRY}other.example`])
})

it('fetches the list of registries once for all checks that wait for it, and again after a failure', async () => {
  const { check, asked, network } = anEvidenceService()
  const list = network.list
  network.list = '{}'
  // The second check finds the first one's fetch under way and waits for the same promise, so both
  // fail with one request.
  const refused = await Promise.allSettled([check('a.example'), check('b.example')])
  expect(refused.map((result) => result.status === 'rejected' && result.reason.message)).toEqual([
    'invalid IANA bootstrap',
    'invalid IANA bootstrap',
  ])
  expect(asked).toEqual([LIST])

  network.list = list
  await expect(Promise.all([check('a.example'), check('b.example')])).resolves.toHaveLength(2)
  // One fetch failed and one succeeded. A failure that was kept would leave the count at one.
  expect(asked.filter((url) => url === LIST)).toHaveLength(2)
})

it('checks thirty domains an hour for each account, and counts failed checks too', async () => {
  const { check, clock, network } = anEvidenceService()
  // This is the last millisecond of the hour that began at 12:00.
  clock.advance(HOUR - 1)
  network.record = () => 'down'
  await expect(check()).rejects.toThrow('JSON')
  network.record = (domain) => JSON.stringify(recordOf(domain))
  // Twenty-nine more checks make thirty with the failed one. All but the first of them come from
  // memory and are counted all the same.
  for (let checks = 1; checks < 30; checks += 1) await check()
  // The limit is checked before the memory, so even remembered evidence is refused.
  await expect(check('Shop.Example')).rejects.toThrow('site continuity check limit reached')
  // The domain is checked before the count, so a wrong one gets its own message even when no
  // checks are left.
  await expect(check('shop')).rejects.toThrow('invalid domain')
  expect(await check('shop.example', 'bob')).toMatchObject({ cached: false })

  // One millisecond later a new hour begins and the counts are cleared, while the evidence is
  // still fresh.
  clock.advance(1)
  expect(await check()).toMatchObject({ cached: true })
})

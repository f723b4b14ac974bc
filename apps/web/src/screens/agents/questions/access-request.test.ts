/*
 * Checks the functions behind the answer to an access request: which logins are offered and
 * chosen, what grant a draft becomes, why a draft is refused, whether a login could be filled, and
 * how the time left is worded. The cases share one request and its candidates, and `grantFor` lays
 * a few changes over the default draft, so a case differs from a valid grant only in the fields it
 * passes.
 */
import { expect, it } from 'vitest'
import { anAccessRequest, anItem, inHours, LIBRARY, NOW, RAIL } from '../test/agent-records.ts'
import {
  defaultGrantDraft,
  type GrantDraft,
  grantFromAccessRequest,
  loginCandidates,
  requestExpiryText,
  whyNeverFilled,
} from './access-request.ts'

const request = anAccessRequest()
const candidates = loginCandidates([RAIL, LIBRARY], request)
/**
 * The owner, the time and the id are fixed, so the record can be compared on each run. The default
 * draft already has a login, because only one candidate is on the request's host.
 */
const grantFor = (changes: Partial<GrantDraft> = {}) =>
  grantFromAccessRequest(request, { ...defaultGrantDraft(request, candidates), ...changes }, 'maya', NOW, 'grant-1')

it('offers the logins of the site first, and chooses the only one', () => {
  const second = anItem('second', { title: 'A second card', url: 'https://catalogue.fremantlelibrary.example/card' })
  // Without a scheme URL.parse returns null, so the host is empty and this login sorts among those
  // of other sites, though its text names the right one.
  const bare = anItem('bare', { title: 'Bare name', url: 'catalogue.fremantlelibrary.example' })
  // Has the site's address but isn't a login, so the filter by type must drop it.
  const note = anItem('note', { type: 'secure_note', url: request.site })
  const drafted = (items = [RAIL, bare, note, LIBRARY]) => {
    const logins = loginCandidates(items, request)
    return [logins.map(({ title }) => title), defaultGrantDraft(request, logins).loginId]
  }
  expect(drafted()).toEqual([['Fremantle Library', 'Bare name', 'Northline Rail'], 'library'])
  expect(drafted([RAIL, LIBRARY, second])).toEqual([['A second card', 'Fremantle Library', 'Northline Rail'], ''])
  expect(drafted([RAIL])).toEqual([['Northline Rail'], ''])
})

it('makes a grant for one hour, five uses and the one site, which asks before every use', () => {
  expect(grantFor().record).toMatchObject({
    id: 'grant-1',
    ownerUserId: 'maya',
    agentId: request.agentId,
    target: { type: 'item', id: 'library' },
    operations: ['USE'],
    purpose: request.purpose,
    expiresAt: inHours(1),
    maxUses: 5,
    approvalMode: 'per_use',
    unmetered: true,
    allowedHosts: [request.host],
  })
  // An empty host list leaves `allowedHosts` out of the record.
  const metered = grantFor({ unmetered: false, spendPerUse: '12.5', dailySpendLimit: '25', hostsText: '' }).record
  expect(metered).toMatchObject({ spendPerUseCents: 1250, dailySpendLimitCents: 25 })
  expect(metered).not.toHaveProperty('allowedHosts')
})

// Rows with two faults pin the order of the checks: login before purpose, purpose before uses,
// uses before expiry.
it.each<[string, Partial<GrantDraft>, string | RegExp]>([
  ['no login', { loginId: '', purpose: '' }, 'Choose which login it can use.'],
  ['no purpose', { purpose: '  ', maxUses: '0' }, 'Add a purpose.'],
  ['no whole number of uses', { maxUses: '2.5', expires: '2' }, 'Maximum uses must be a whole number from 1 to 10000.'],
  ['no uses', { maxUses: '0' }, 'Maximum uses must be a whole number from 1 to 10000.'],
  ['more uses than a grant can have', { maxUses: '10001' }, 'Maximum uses must be a whole number from 1 to 10000.'],
  ['a time that isn’t offered', { expires: '2' }, 'Choose how long access lasts.'],
  ['no amount', { unmetered: false }, 'Enter a positive AUD amount with up to two decimal places, or tick Unmetered.'],
  [
    'a host that nobody can check',
    { hostsText: 'https://a.example' },
    /^The entry “https:\/\/a\.example” isn't a host/,
  ],
  [
    'hosts without the one that the agent asks for',
    { hostsText: 'a.example' },
    /^“Only send to” must include catalogue/,
  ],
])('makes no grant with %s', (_what, changes, error) => {
  expect(grantFor(changes)).toEqual({ error: typeof error === 'string' ? error : expect.stringMatching(error) })
})

it.each([
  ['on its own site', 'https://shop.example/sign-in', ''],
  ['on another one', 'https://shop.test', 'Shop is saved for shop.test. Tavra won’t fill it on another site.'],
  ['on another port', 'https://shop.example:8443', /^Shop is saved for https:\/\/shop\.example:8443\./],
  ['without a whole address', 'shop.example', /^No website can be read from the saved address of Shop/],
])('says whether a login saved %s could be filled', (_where, url, reason) => {
  // The row with port 8443 has the same host as the request, so its message must show the whole
  // origin.
  const asked = { site: 'https://shop.example', host: 'shop.example' }
  const [login] = loginCandidates([anItem('shop', { title: 'Shop', url })], asked)
  expect(whyNeverFilled(login!, asked)).toEqual(typeof reason === 'string' ? reason : expect.stringMatching(reason))
})

it.each([
  [59_100, 'Expires in 1 minute'],
  [61_000, 'Expires in 2 minutes'],
  [0, 'Expired'],
  [Number.NaN, 'Expired'],
])('with %d ms left says "%s"', (leftMs, text) => {
  // Moves the present back instead of the expiry. Part of a minute counts as a whole one, so
  // 61,000 ms gives 2, and NaN fails the test for more than 0 and reads as expired.
  expect(requestExpiryText({ expiresAt: inHours(0) }, NOW - leftMs)).toBe(text)
})

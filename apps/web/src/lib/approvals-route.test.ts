/*
 * Checks both directions: which paths give a request id, null for all requests, or no match at
 * all, and which address is built from an id.
 */
import { expect, it } from 'vitest'
import { approvalsPath, matchApprovalsRoute } from './approvals-route.ts'

/**
 * As long as the pattern allows. One more character, as in the list below, must give no match.
 */
const LONGEST = 'a'.repeat(160)

it.each([
  ['all requests', '/agents/approvals', null],
  ['all requests, with a slash at the end', '/agents/approvals/', null],
  ['one request', '/agents/approvals/req_1.a:b-c', 'req_1.a:b-c'],
  ['one request, with a slash at the end', '/agents/approvals/req_1/', 'req_1'],
  ['the longest id', `/agents/approvals/${LONGEST}`, LONGEST],
])('leads to %s', (_about, path, requestId) => {
  expect(matchApprovalsRoute(path)).toEqual({ requestId })
})

// An encoded slash isn't decoded first: the percent sign itself is outside the allowed characters.
it.each([
  '/',
  '/agents',
  '/agents/approvals//',
  '/agents/approvals/a/b',
  '/agents/approvals/a%2Fb',
  `/agents/approvals/${LONGEST}a`,
])('leaves %s to the vault', (path) => {
  expect(matchApprovalsRoute(path)).toBeNull()
})

it('names the address of one request, or of all', () => {
  expect(approvalsPath('req_1')).toBe('/agents/approvals/req_1')
  expect(approvalsPath()).toBe('/agents/approvals')
})

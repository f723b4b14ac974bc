/*
 * Checks which saved addresses give a host, and what the owner is told about a hosted agent's
 * access to a login, another item or a whole vault. Agents that aren't hosted serve as the
 * counterpart, for which both texts stay empty.
 */
import type { GrantTarget } from '@orvane-tavra/agent-broker'
import type { ItemPayload } from '@orvane-tavra/web-core'
import { expect, it } from 'vitest'
import { hostedAccessProblem, hostedAccessRemark, loginHost } from './hosted-access.ts'

it.each([
  ['a web address', 'https://shop.example/sign-in?from=mail', 'shop.example'],
  ['a web address with a port', 'http://localhost:3000', 'localhost'],
  ['a name without a scheme', 'shop.example', null],
  ['an app', 'androidapp://com.shop', null],
  ['several addresses', 'https://shop.example,https://mail.example', null],
  ['an address that looks like another', 'https://shöp.example', null],
  ['an address of a form that grants know nothing of', 'https://[::1]', null],
  ['no address', undefined, null],
])('reads the host of a login from %s', (_about, url, host) => {
  expect(loginHost({ type: 'login', url })).toBe(host)
})

const item: GrantTarget = { type: 'item', id: 'item-1' }
const vault: GrantTarget = { type: 'vault', id: 'vault-1' }
const login: ItemPayload = { type: 'login', url: 'https://shop.example' }

it.each<[string, string, GrantTarget, ItemPayload | undefined, string]>([
  ['a login for a website', 'gemini-orvane-tavra', item, login, ''],
  ['a login without a website', 'gemini-orvane-tavra', item, { type: 'login' }, 'No website can be read from'],
  ['an API secret', 'gemini-orvane-tavra', item, { type: 'api_secret' }, 'Gemini can only use logins'],
  [
    'a whole vault',
    'gemini-orvane-tavra',
    vault,
    undefined,
    'Gemini can’t see which logins you have, so it will still ask',
  ],
  ['a whole vault for an agent on this computer', 'research-agent', vault, undefined, ''],
  ['a login without a website for such an agent', 'research-agent', item, { type: 'login' }, ''],
])('says what a hosted agent can’t do with %s', (_about, agentId, target, payload, remark) => {
  // At most one of the two texts is filled: the problem is empty for a vault, and the remark for
  // anything else.
  const told = hostedAccessProblem(agentId, target, payload) || hostedAccessRemark(agentId, target)
  // Expected texts are compared as beginnings. For an empty one, `0 || undefined` keeps the whole
  // text; `slice(0, 0)` would give an empty text for any answer, and the case could never fail.
  expect(told.slice(0, remark.length || undefined)).toBe(remark)
})

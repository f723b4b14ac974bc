/*
 * Checks which host counts as the saved one of a secret, and when the owner is told that an agent
 * wants another. The table feeds otherSite an approval, the hosts of a grant and the Rail item,
 * whose saved host is that of SAVED. An empty text means that there is nothing to tell.
 */
import { expect, it } from 'vitest'
import { aGrant, anApproval, RAIL } from '../test/agent-records.ts'
import { otherSite, savedSite } from './approval-site.ts'

const SAVED = 'northline.example'
const naming = (value: string, type = 'origin') => ({ inputSummary: { destination: { type, value } } })

it('a secret goes to the saved site', () => {
  const apiSecret = { type: 'api_key', endpoint: 'https://api.example/v1' }
  expect([RAIL.payload, apiSecret, undefined].map(savedSite)).toEqual([SAVED, 'api.example', ''])
})

// The columns are the approval's fields, the grant's hosts and the expected text. A named
// destination goes before the grant: with the saved site named, `granted.example` isn't looked at
// and the result is empty.
it.each([
  ['names another site', naming('https://told.example:8443'), [SAVED], 'told.example'],
  ['names another host', naming('told.example', 'host'), [SAVED], 'told.example'],
  ['names another port of the saved host', naming(`https://${SAVED}:8443`), undefined, `https://${SAVED}:8443`],
  ['names the saved site', naming(`https://${SAVED}`), ['granted.example'], ''],
  ['names the saved host', naming(SAVED, 'host'), undefined, ''],
  ['has a grant for another host', {}, ['granted.example'], 'granted.example'],
  ['has a grant for the saved host', {}, [SAVED], ''],
  ['has a grant for several hosts', {}, ['granted.example', SAVED], ''],
  ['has a grant for a wildcard', {}, ['*.granted.example'], ''],
  ['has a grant for any site', {}, undefined, ''],
  ['wants to change the item', { operation: 'EDIT' }, ['granted.example'], ''],
] as const)('what the owner is told of the site when an agent %s', (_what, approval, allowedHosts, site) => {
  // The spread turns the readonly list of the table into one that can be changed, and undefined
  // stays undefined.
  const grant = aGrant({ allowedHosts: allowedHosts && [...allowedHosts] })
  expect(otherSite(anApproval(approval), grant, RAIL.payload)).toBe(site)
})

it('nothing is said about the site of an item that is gone', () => {
  expect(otherSite(anApproval(naming('https://told.example')), undefined, undefined)).toBe('')
})

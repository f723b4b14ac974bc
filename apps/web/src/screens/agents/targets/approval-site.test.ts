import { expect, it } from 'vitest'
import { aGrant, anApproval, RAIL } from '../test/agent-records.ts'
import { approvalSite } from './approval-site.ts'

const SAVED = 'northline.example'
const told = { destination: { type: 'origin', value: 'https://told.example:8443' } }

it.each([
  ['where the agent says that the secret goes', { inputSummary: told }, ['granted.example'], 'told.example'],
  ['the one host of the grant', {}, ['granted.example'], 'granted.example'],
  ['the saved address, beside several hosts', {}, [SAVED, 'granted.example'], SAVED],
  ['the saved address, beside a wildcard', {}, [`*.${SAVED}`], SAVED],
  ['the saved address, without any host', {}, undefined, SAVED],
  ['the address of what is changed', { operation: 'EDIT' }, ['granted.example'], SAVED],
] as const)('names %s', (_what, approval, allowedHosts, site) => {
  const grant = aGrant({ allowedHosts: allowedHosts && [...allowedHosts] })
  expect(approvalSite(anApproval(approval), grant, RAIL.payload)).toBe(site)
})

it('names nothing where nothing is known', () => {
  expect(approvalSite(anApproval(), undefined, undefined)).toBe('')
})

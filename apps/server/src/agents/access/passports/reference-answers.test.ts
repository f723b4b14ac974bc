/*
 * Holds what describeAccess reports about an install against the shared reference answers. Each
 * test starts with a fresh store and one connected install, saves rules, may alter the stored
 * grants, and then has accessAnswer make the records comparable by replacing ids. Grants come from
 * saving rules, so altering them has to come second.
 */
import cases from '@orvane-tavra/passport-spec/reference-cases.json' with { type: 'json' }
import { afterEach, beforeEach, expect, it } from 'vitest'
import { anItem } from '../../../store/test/records.ts'
import { describeAccess } from '../overview/access-rows.ts'
import { adaAndHerAgent, type Rule } from './test/ada-and-her-agent.ts'

let ada: ReturnType<typeof adaAndHerAgent>
beforeEach(() => {
  ada = adaAndHerAgent()
  ada.connect('one')
})
afterEach(() => ada.store.close())

/** Writes what no request of these tests could bring about: that time has passed, or that other rooms have done their part. */
const setOnGrant = (path: string, value: string) =>
  ada.store.db
    .prepare('UPDATE vault_access_grants SET record_json = json_set(record_json, ?, json(?))')
    .run(path, value)

/**
 * Padding makes text order equal to number order, from login-001 to login-101.
 */
const many = Array.from({ length: 101 }, (_, index) => `login-${String(index + 1).padStart(3, '0')}`)

it.each<[keyof typeof cases.responses.access, Rule[], (() => void)?]>([
  ['none', []],
  ['allow', ['item login-1 allowed']],
  ['ask', ['item login-1 ask']],
  ['deny', ['item login-1 never']],
  ['expired', ['item login-1 allowed'], () => setOnGrant('$.expiresAt', '"2026-01-15T12:00:00.000Z"')],
  ['exhausted', ['item login-1 allowed'], () => setOnGrant('$.usedCount', '10000')],
  ['unknown', ['item login-1 allowed'], () => setOnGrant('$.allowedHosts', '["example.org"]')],
  ['override', ['vault personal allowed', 'item login-1 never']],
  ['hosted', ['item login-1 allowed']],
])('the access of an install reads as in the reference: %s', (name, rules, then) => {
  if (rules.length > 0) ada.save(rules)
  // The update in setOnGrant has no WHERE and so changes every stored grant. Its values are JSON
  // texts, which is why a date carries quotes of its own.
  then?.()
  expect(accessAnswer(name === 'hosted')).toEqual(cases.responses.access[name])
})

it('a vault with too many exceptions reads as in the reference', () => {
  // canonicalRows refuses a row whose item the account doesn't have, so the items come before the
  // rules.
  for (const id of many) ada.store.putItem('ada', id, anItem({ id, vaultId: 'personal' }))
  ada.save(['vault personal allowed', ...many.map((id): Rule => `item ${id} never`)])
  const { records } = accessAnswer(false)
  expect(records[0]).toEqual(cases.responses.access.truncatedVault)
})

function accessAnswer(hosted: boolean) {
  const { store, credentials, passports, clock } = ada
  const sources = { store, credentials, passports, now: clock.now }
  const records = [...describeAccess(sources, { accountId: 'ada', agentUid: 'one', hosted })]
  // Grant ids are partly random. Replacing them in the text reaches them at any depth:
  // "ot-00000001…" becomes "GRANT_ID".
  const text = JSON.stringify({ version: 1, records })
  return JSON.parse(
    text.replaceAll(/"ot-[^"]+"/g, '"GRANT_ID"').replaceAll('"agentUid":"one"', '"agentUid":"AGENT_UID"'),
  )
}

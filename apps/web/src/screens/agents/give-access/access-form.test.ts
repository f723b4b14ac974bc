import { expect, it } from 'vitest'
import { anItem, RAIL } from '../test/agent-records.ts'
import { type AccessForm, isComplete, itemValue, NEW_FORM, readAccessForm, targetOptions } from './access-form.ts'

const KEY = anItem('key', { type: 'api_secret' })
const BARE = anItem('bare', { url: 'shop.example' })
const ITEMS = [RAIL, KEY, BARE]
const FILLED: AccessForm = {
  ...NEW_FORM,
  agentId: 'gemini-orvane-tavra',
  target: itemValue(RAIL.record.id),
  purpose: 'Top up the travel card',
  unmetered: true,
}

it.each<[string, Partial<AccessForm>, boolean]>([
  ['everything', {}, true],
  ['a key for an agent on this computer', { agentId: 'research-agent', target: itemValue('key') }, true],
  ['no agent', { agentId: '' }, false],
  ['an agent that can’t connect', { agentId: 'codex-orvane-tavra' }, false],
  ['no item', { target: '' }, false],
  ['a login that the agent could never use', { target: itemValue('bare') }, false],
  ['nothing that it may do', { operations: [] }, false],
  ['a blank purpose', { purpose: '  ' }, false],
  ['no cost', { unmetered: false }, false],
  ['a daily cap that nobody can read', { dailySpendLimit: 'ten' }, false],
  ['a wrong host', { agentId: 'research-agent', target: itemValue('key'), hostsText: 'https://a.example' }, false],
])('knows whether access can be given with %s', (_what, changes, canBeGiven) => {
  const form = { ...FILLED, ...changes }
  const canConnect = (agentId: string) => agentId !== 'codex-orvane-tavra'
  const choice = readAccessForm(form, targetOptions(ITEMS, null), ITEMS, canConnect)
  expect(isComplete(form, choice)).toBe(canBeGiven)
})

it('tells logins of one title apart by their user names', () => {
  const hub = (username: string) => anItem(username, { title: 'hub.example', username })
  const labels = targetOptions([hub('maya'), hub('work'), RAIL], null).map(({ label }) => label)
  expect(labels).toEqual(['hub.example, maya', 'hub.example, work', 'Northline Rail'])
})

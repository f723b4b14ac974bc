/*
 * Checks the one reason that is given when access can't be granted, and the labels of the target
 * options. Each case changes a few fields of a complete form and passes it through
 * `readAccessForm` and `whatIsMissing`, in the order in which the hook calls them.
 */
import { expect, it } from 'vitest'
import { anItem, RAIL } from '../test/agent-records.ts'
import { type AccessForm, itemValue, NEW_FORM, readAccessForm, targetOptions, whatIsMissing } from './access-form.ts'

const KEY = anItem('key', { type: 'api_secret' })
/**
 * Its address has no scheme, so no host can be read from it and a hosted agent can't use this
 * login.
 */
const BARE = anItem('bare', { url: 'shop.example' })
const ITEMS = [RAIL, KEY, BARE]
const FILLED: AccessForm = {
  ...NEW_FORM,
  agentId: 'gemini-orvane-tavra',
  target: itemValue(RAIL.record.id),
  purpose: 'Top up the travel card',
  unmetered: true,
}

const NO_AMOUNT = 'Enter a positive AUD amount with up to two decimal places, or tick Unmetered.'

// Some cases leave two things wrong to pin the order of the checks: without agent and purpose, the
// agent is named first; with a blank purpose and no cost, the purpose is. The wrong host needs the
// key as its target, since typed hosts are ignored for a login.
it.each<[string, Partial<AccessForm>, string | RegExp]>([
  ['everything', {}, ''],
  ['a key for an agent on this computer', { agentId: 'research-agent', target: itemValue('key') }, ''],
  ['no agent', { agentId: '', purpose: '' }, 'Choose an agent.'],
  ['an agent that can’t connect', { agentId: 'codex-orvane-tavra' }, 'This agent can’t be given access yet.'],
  ['no item', { target: '' }, 'Choose an item.'],
  ['a login that the agent could never use', { target: itemValue('bare') }, /^No website can be read/],
  ['nothing that it may do', { operations: [] }, 'Choose what it can do.'],
  ['a blank purpose', { purpose: '  ', unmetered: false }, 'Add a purpose.'],
  ['no cost', { unmetered: false }, NO_AMOUNT],
  ['a daily cap that nobody can read', { dailySpendLimit: 'ten' }, /cap/],
  [
    'a wrong host',
    { agentId: 'research-agent', target: itemValue('key'), hostsText: 'https://a.example' },
    /^The entry “https:\/\/a\.example”/,
  ],
])('knows why access can’t be given with %s', (_what, changes, missing) => {
  const form = { ...FILLED, ...changes }
  const canConnect = (agentId: string) => agentId !== 'codex-orvane-tavra'
  const choice = readAccessForm(form, targetOptions(ITEMS, null), ITEMS, canConnect)
  expect(whatIsMissing(form, choice)).toEqual(typeof missing === 'string' ? missing : expect.stringMatching(missing))
})

// A user name is added where titles clash; the title that occurs once stays as it is.
it('tells logins of one title apart by their user names', () => {
  const hub = (username: string) => anItem(username, { title: 'hub.example', username })
  const labels = targetOptions([hub('maya'), hub('work'), RAIL], null).map(({ label }) => label)
  expect(labels).toEqual(['hub.example, maya', 'hub.example, work', 'Northline Rail'])
})

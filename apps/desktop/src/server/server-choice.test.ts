import { expect, it } from 'vitest'
import { initialServerChoice, normalizeServerChoice, serverStatus, validateServerUrl } from './server-choice.ts'

const NO_URL = 'Enter a valid HTTPS server URL.'
const NO_ORIGIN = 'Use an HTTPS origin, for example https://vault.example.org. HTTP is allowed only on localhost.'
const LOCAL = { mode: 'local', url: null }
const HOSTED = { mode: 'remote', url: 'https://vault.orvane-tavra.example' }

it.each([
  [' https://Vault.Example:443/ ', 'https://vault.example'],
  ['https://vault.example:8443', 'https://vault.example:8443'],
  ['http://localhost:4173', 'http://localhost:4173'],
  ['http://127.0.0.1', 'http://127.0.0.1'],
  ['http://[::1]:80', 'http://[::1]'],
])('takes %j for the server %s', (typed, origin) => {
  expect(validateServerUrl(typed)).toBe(origin)
})

it.each([
  ['no text', null, NO_URL],
  ['a name alone', 'vault.example', NO_URL],
  ['a very long text', `https://vault.example${' '.repeat(2028)}`, NO_URL],
  ['plain HTTP', 'http://vault.example', NO_ORIGIN],
  ['HTTP on a host that only begins like this computer', 'http://localhost.example', NO_ORIGIN],
  ['another scheme on this computer', 'ftp://localhost', NO_ORIGIN],
  ['a path', 'https://vault.example/api', NO_ORIGIN],
  ['a query', 'https://vault.example/?a', NO_ORIGIN],
  ['a fragment', 'https://vault.example/#a', NO_ORIGIN],
  ['a user name', 'https://ada@vault.example', NO_ORIGIN],
  ['a password', 'http://:secret@localhost', NO_ORIGIN],
])('refuses a server address with %s', (_about, typed, sentence) => {
  expect(() => validateServerUrl(typed)).toThrow(new Error(sentence))
})

it('takes nothing for this computer, and refuses a choice that it does not know', () => {
  expect(normalizeServerChoice(undefined)).toEqual(LOCAL)
  expect(normalizeServerChoice({ mode: 'local', url: 'https://ignored.example' })).toEqual(LOCAL)
  expect(() => normalizeServerChoice({ mode: 'remote' })).toThrow(NO_URL)
  for (const unknown of [{ mode: 'cloud' }, {}, 'local', 7]) {
    expect(() => normalizeServerChoice(unknown)).toThrow(new Error('Choose an Orvane Tavra server.'))
  }
})

it('starts a new install with the hosted server, and leaves open what an older vault should do', () => {
  expect(initialServerChoice(null, false)).toEqual({ choice: HOSTED, fresh: true })
  expect(initialServerChoice(null, true)).toEqual({ choice: null, fresh: false })
  const saved = { mode: 'remote', url: 'https://VAULT.example/' } as const
  expect(initialServerChoice(saved, true)).toEqual({
    choice: { mode: 'remote', url: 'https://vault.example' },
    fresh: false,
  })
  expect(() => initialServerChoice({ mode: 'remote', url: 'http://vault.example' }, true)).toThrow(NO_ORIGIN)
})

it.each([
  ['nothing is saved', { serverChoice: null, idleSeconds: 300 }, [LOCAL, false, 300]],
  ['a new install', { serverChoice: HOSTED, serverConfirmed: false, idleSeconds: 60 }, [HOSTED, false, 60]],
  ['it was confirmed', { serverChoice: HOSTED, serverConfirmed: true, idleSeconds: 60 }, [HOSTED, true, 60]],
  ['older settings', { serverChoice: LOCAL, idleSeconds: 900 }, [LOCAL, true, 900]],
])('tells the page what is chosen: %s', (_about, values, [choice, configured, idleSeconds]) => {
  expect(serverStatus(values as Parameters<typeof serverStatus>[0])).toEqual({ choice, configured, idleSeconds })
})

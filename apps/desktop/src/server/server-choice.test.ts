/*
 * Checks how a saved or requested server choice is normalized, what a start makes of it, and what
 * the page is told. The functions are pure and need no server or file: accepted input comes back
 * in one fixed form, and refused input throws a sentence for the person.
 */
import { expect, it } from 'vitest'
import { initialServerChoice, normalizeServerChoice, serverStatus } from './server-choice.ts'

const NO_URL = 'Enter a valid HTTPS server URL.'
const NO_ORIGIN = 'Use an HTTPS origin, for example https://vault.example.org. HTTP is allowed only on localhost.'
const LOCAL = { mode: 'local', url: null }
const HOSTED = { mode: 'remote', url: 'https://vault.orvane-tavra.example' }

it('takes nothing for this computer, and refuses a choice that it does not know', () => {
  expect(normalizeServerChoice(undefined)).toEqual(LOCAL)
  expect(normalizeServerChoice({ mode: 'local', url: 'https://ignored.example' })).toEqual(LOCAL)
  expect(() => normalizeServerChoice({ mode: 'remote' })).toThrow(NO_URL)
  for (const unknown of [{ mode: 'cloud' }, {}, 'local', 7]) {
    // An Error object compares the whole message, where a string would match a part of it. {} is
    // refused although undefined is taken, since only null and undefined fall back to the local
    // choice.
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

// Settings without serverConfirmed count as configured once a server is chosen, because only an
// explicit false speaks against it. Without a choice, configured is false.
it.each([
  ['nothing is saved', { serverChoice: null, idleSeconds: 300 }, [LOCAL, false, 300]],
  ['a new install', { serverChoice: HOSTED, serverConfirmed: false, idleSeconds: 60 }, [HOSTED, false, 60]],
  ['it was confirmed', { serverChoice: HOSTED, serverConfirmed: true, idleSeconds: 60 }, [HOSTED, true, 60]],
  ['older settings', { serverChoice: LOCAL, idleSeconds: 900 }, [LOCAL, true, 900]],
])('tells the page what is chosen: %s', (_about, values, [choice, configured, idleSeconds]) => {
  expect(serverStatus(values as Parameters<typeof serverStatus>[0])).toEqual({ choice, configured, idleSeconds })
})

/*
 * Feeds loadShieldSnapshot with made-up answers of the desktop app and checks what comes out: the
 * answers as they are, the empty snapshot, or null for what a locked vault hides. Most cases go
 * through load, which turns plain answers into gateway methods. The others build a gateway
 * themselves, to watch which methods are called and in what order. The last test covers how
 * splitShieldSnapshot parts one snapshot in two.
 */
import { expect, it } from 'vitest'
import { aCall, aGateway, aSnapshot, aTicket, at } from '../test/shield-records.ts'
import type { ShieldGateway } from './shield-gateway.ts'
import { EMPTY_SHIELD_SNAPSHOT, loadShieldSnapshot, splitShieldSnapshot } from './shield-snapshot.ts'

/**
 * Carries each field that a request must have. The provider and the model are left out, which the
 * checks allow.
 */
const aRequest = { id: 'r', kind: 'ask', app: 'codex', expiresAt: at(0), spentToday: 0, dailyCap: aTicket().dailyCap }

/** The desktop app answers with anything, whatever the types say. */
function load(answers: { [Method in keyof ShieldGateway]?: unknown }) {
  // The names are those of gateway methods, so what apps can be found is given as detectApps,
  // though the snapshot calls it detected.
  const methods = Object.entries(answers).map(([name, answer]) => [name, async () => answer])
  return loadShieldSnapshot(aGateway(undefined, Object.fromEntries(methods)))
}

// Each answer sits at the edge of what passes: optional fields left out, null for an end or a
// cost, a rule that is neither yes nor no.
it.each([
  ['all as the types say', {}],
  ['a desktop app without a server', { status: { on: false } }],
  [
    'a ticket without an end',
    { apps: [aTicket({ expiresAt: null, warnings: [{ kind: 'file', name: '/auth.json' }] })] },
  ],
  ['a rule that asks', { apps: [aTicket({ rules: { openai: 'ask' } })] }],
  ['a call of unknown cost', { activity: [aCall({ costUsd: null, model: null })] }],
  ['a waiting request', { pending: [aRequest] }],
])('shows %s', async (_about, answers) => {
  // Compares only the fields that the case names, as the rest comes from the test gateway.
  expect(await load(answers)).toMatchObject({ available: true, ...answers })
})

// One fault in each case, otherwise well-formed. The ticket without a cap stands beside a good
// one, to show that the good one isn't kept either.
it.each([
  ['a lock that is neither on nor off', { status: { on: true, locked: null } }],
  ['another way to keep access off', { status: { on: true, accessKeepOff: 'week' } }],
  ['a ticket without a cap', { apps: [aTicket(), { ...aTicket(), dailyCap: undefined }] }],
  ['another rule', { apps: [{ ...aTicket(), rules: { openai: 'sometimes' } }] }],
  ['a warning without a name', { apps: [{ ...aTicket(), warnings: [{ kind: 'env' }] }] }],
  ['an end that is no time', { apps: [aTicket({ expiresAt: 'soon' })] }],
  ['a call at no time', { activity: [aCall({ time: '' })] }],
  ['a cost that is no number', { activity: [{ ...aCall(), costUsd: '1' }] }],
  ['a request of another kind', { pending: [{ ...aRequest, kind: 'pay' }] }],
  ['a key by its number', { providerKeys: { openai: 7 } }],
  ['an app that may be there', { detectApps: { codex: 'maybe' } }],
])('shows nothing at all of an answer with %s', async (_about, answers) => {
  // Also `available` is false then, so the result is the same as without a desktop app.
  expect(await load(answers)).toEqual(EMPTY_SHIELD_SNAPSHOT)
})

// Differs from the cases above: a wrong kind of container becomes an empty one before the check,
// while a wrong entry inside a proper container refuses everything.
it('takes an answer of another kind for an empty one', async () => {
  const read = await load({ apps: null, activity: 'none', pending: undefined, providerKeys: [], detectApps: null })
  expect(read).toMatchObject({ available: true, apps: [], activity: [], pending: [], providerKeys: {}, detected: {} })
})

// The status call would reject and fail the load, so a result at all proves that it was never
// made.
it('asks a desktop app that isn’t there for nothing', async () => {
  const asked = aGateway(undefined, { available: false, status: () => Promise.reject(new Error('asked')) })
  expect(await loadShieldSnapshot(asked)).toEqual(EMPTY_SHIELD_SNAPSHOT)
})

const LOCKED = { status: { on: true, locked: true } }
/**
 * Providers are listed but none has a key. Such a record must count as no sign of the owner,
 * though it isn't empty.
 */
const NO_KEYS = { openai: null, openrouter: null, anthropic: null }

// One app or one assigned key is enough to show that the desktop app has seen the owner. Then even
// the empty list of apps in the last case is believed, and only the calls stay unknown.
it.each([
  ['since the start', { ...LOCKED, apps: [], providerKeys: NO_KEYS }, { apps: null, providerKeys: null }],
  ['again, with an app', { ...LOCKED, providerKeys: NO_KEYS }, { apps: [aTicket()], providerKeys: NO_KEYS }],
  ['again, with only a key', { ...LOCKED, apps: [] }, { apps: [], providerKeys: aSnapshot().providerKeys }],
])('never takes a vault that is locked %s for an empty one', async (_about, answers, known) => {
  // The empty list of calls becomes null in all three cases, since a locked vault lists none.
  expect(await load({ ...answers, activity: [] })).toMatchObject({ available: true, activity: null, ...known })
})

// The status takes 5 ms to open the records, and apps are listed only after that. If both were
// asked at once, apps would answer with an empty list and this would fail.
it('lists the apps also when the desktop app has to open its records anew, as after a full disk', async () => {
  let isOpen = false
  const gateway = aGateway(undefined, {
    async status() {
      await new Promise((done) => setTimeout(done, 5))
      isOpen = true
      return { on: true, locked: true }
    },
    apps: async () => (isOpen ? [aTicket()] : []),
  })
  expect((await loadShieldSnapshot(gateway)).apps).toEqual([aTicket()])
})

// The cloud ticket comes first among the apps and its call last, so the result can't depend on
// position. Both parts keep the order they had, and apps that aren't known stay null instead of
// becoming an empty list.
it('parts agents elsewhere from the apps on this computer', () => {
  const cloud = { apps: [aTicket({ id: 'away', app: 'cloud', kind: 'cloud' })], activity: [aCall({ app: 'cloud' })] }
  const here = aSnapshot()
  const all = aSnapshot({ apps: [...cloud.apps, ...here.apps!], activity: [...here.activity!, ...cloud.activity] })
  expect(splitShieldSnapshot(all)).toEqual({ local: here, cloud })
  expect(splitShieldSnapshot(aSnapshot({ apps: null })).local.apps).toBeNull()
})

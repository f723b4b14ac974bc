/*
 * Checks in which order the key flows save a key, hand its item id to the desktop app, connect an
 * app and undo the change after a refusal. `aDesktop` records the calls to a fake gateway in
 * `asked`, so most expectations compare that whole list, which also proves that nothing else was
 * asked. Pasted keys really pass through the vault of the test person, whose items are then
 * inspected.
 */
import type { ConnectedApp } from '@orvane-tavra/desktop-bridge'
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { expect, it, vi } from 'vitest'
import type { KeyChoice } from '../../screens/shield/keys/key-choice.ts'
import { SHIELD_PROVIDERS } from '../../screens/shield/pieces/apps-and-providers.ts'
import { aGateway } from '../../screens/shield/test/shield-records.ts'
import { aPersonForEachTest, loseConnection } from '../items/test/a-person-for-each-test.ts'
import { createKeyFlows } from './create-key-flows.ts'

const { person, openVault } = aPersonForEachTest()

const [openai, anthropic] = ['openai', 'anthropic'].map((name) => SHIELD_PROVIDERS.find(({ id }) => id === name)!)
const picked = (pick: string): KeyChoice => ({ source: 'vault', pick, secret: '' })
/**
 * Carries a `pick` too, which must have no effect on a pasted key: the expected calls name the
 * saved item's id instead.
 */
const pasted = (secret: string): KeyChoice => ({ source: 'paste', pick: 'other-key', secret })
const CONNECTED = { id: 'ticket' } as ConnectedApp

/** Notes in order what the desktop app is asked to do. The first of `outcomes` belongs to the first connection. */
function aDesktop(outcomes: (ConnectedApp | Error)[] = []) {
  const asked: unknown[] = []
  const gateway = aGateway(undefined, {
    async setProviderKey(...args) {
      asked.push(args)
      return true
    },
    async connect(request) {
      asked.push(request)
      // Once the outcomes are used up, connecting succeeds.
      const outcome = outcomes.shift() ?? CONNECTED
      if (outcome instanceof Error) throw outcome
      return outcome
    },
  })
  const flows = createKeyFlows(person.app, gateway)
  const connect = (choice: KeyChoice, providerKeys = {}) =>
    flows.connectWithKey({ app: 'opencode', backup: true, provider: anthropic!, choice, providerKeys })
  return { asked, flows, connect, gateway }
}

const CONNECT = { app: 'opencode', backup: true, providers: ['anthropic'] }
const refused = new Error("That app's settings changed while Shield was writing. Try again.")

// With `work` in use already, picking it sets no key, so there is nothing to undo. Picking `old`
// sets it first, and the refusal then brings `work` back as the last call.
it.each([
  ['the key that Shield uses already', picked('work'), [CONNECT]],
  ['another key', picked('old'), [['anthropic', 'old'], CONNECT, ['anthropic', 'work']]],
])('leaves the provider its key when an app with %s can’t be connected', async (_which, choice, asked) => {
  const desktop = aDesktop([refused])
  await expect(desktop.connect(choice, { anthropic: 'work' })).rejects.toBe(refused)
  expect(desktop.asked).toEqual(asked)
})

it('tells why an app wasn’t connected, also when the former key can’t be brought back', async () => {
  const desktop = aDesktop([refused])
  // The first call sets the new key and the second is the undo. The undo's own failure is
  // swallowed, so the caller still gets `refused` itself.
  vi.spyOn(desktop.gateway, 'setProviderKey')
    .mockResolvedValueOnce(true)
    .mockRejectedValueOnce(new Error('Unlock Tavra first.'))
  await expect(desktop.connect(picked('old'), { anthropic: 'work' })).rejects.toBe(refused)
})

it('saves a pasted key once, and goes on with it after a refusal', async () => {
  const desktop = aDesktop([refused, CONNECTED])
  await expect(desktop.connect(pasted(' sk-not-real '))).rejects.toBe(refused)
  expect(await desktop.connect(pasted('sk-not-real'))).toBe(CONNECTED)
  const [{ record, payload } = {} as DecryptedItem, ...others] = openVault().items
  expect(others).toEqual([])
  expect(payload).toMatchObject({ type: 'api_secret', title: 'Anthropic key', secret: 'sk-not-real' })
  // Both attempts name the same item, although the first text had spaces around it. No provider
  // key was passed in, so the refusal is followed by no undo, and the second attempt sets the key
  // again.
  expect(desktop.asked).toEqual([['anthropic', record.id], CONNECT, ['anthropic', record.id], CONNECT])
})

// `applyKeyChoice` doesn't compare with a former key, unlike `connectWithKey`, so each choice
// reaches the gateway.
it('gives a provider a key, also the one that it has', async () => {
  const { asked, flows } = aDesktop()
  await flows.applyKeyChoice(openai!, picked('work'))
  await flows.applyKeyChoice(openai!, pasted('sk-not-real'))
  expect(asked).toEqual([
    ['openai', 'work'],
    ['openai', openVault().items[0]!.record.id],
  ])
})

// Both failures happen while the key is turned into a vault item, which comes before the first
// call to the gateway. That is why `asked` stays empty and the former key needs no undo.
it.each([
  ['that can’t be one', 'sk-not real', 'That key has spaces in it.', () => {}],
  ['that can’t be saved', 'sk-not-real', "The server can't be reached.", () => loseConnection('PUT')],
])('changes nothing with a key %s', async (_what, text, sentence, prepare) => {
  prepare()
  const { asked, connect } = aDesktop()
  await expect(connect(pasted(text), { anthropic: 'work' })).rejects.toThrow(sentence)
  expect(asked).toEqual([])
  expect(openVault().items).toEqual([])
})

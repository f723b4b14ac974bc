/*
 * Checks how choosing a vault item as a provider's key affects the apps that are connected. The
 * tests compare three views that have to agree: the key the provider receives, the item listed for
 * each app, and the choice listed for each provider. Functions swapped in `steps` make storage
 * fail or bring in a second action halfway. The account server is shared, and its clock moves on
 * before each test.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import { API_KEY, aShield } from '../test/a-shield.ts'

let server: Awaited<ReturnType<typeof startAccountServer>>
beforeAll(async () => {
  server = await startAccountServer({ NODE_ENV: 'test' })
})
afterAll(() => server.stop())
// So much time passes that no rate limit of an earlier test still holds.
beforeEach(() => server.clock.advance(15 * 60_000))

/**
 * Differs from `API_KEY`, so the header that reaches the provider shows which item was used.
 */
const NEW_KEY = 'sk-Amber-Quarry-2290-moss'

/** OpenCode is connected with the first of two keys. */
async function aConnectedApp() {
  const desktop = await aShield(server)
  const { shield, provider, addKey, callAsOpenCode } = desktop
  const first = await addKey('openai')
  const second = await addKey('openai', { secret: NEW_KEY })
  await shield.setProviderKey('openai', first)
  await shield.connect({ app: 'opencode' })
  async function keyOfNextCall() {
    // Only after an answered call is the provider's last request sure to be this one.
    expect((await callAsOpenCode()).status).toBe(200)
    return provider.requests.at(-1)!.headers.authorization
  }
  return { ...desktop, first, second, keyOfNextCall }
}

it('gives a new key to the apps that are connected, too', async () => {
  const { shield, second, keyOfNextCall, addKey } = await aConnectedApp()
  expect(await keyOfNextCall()).toBe(`Bearer ${API_KEY}`)
  const anthropic = await addKey('anthropic')
  await shield.setProviderKey('anthropic', anthropic)
  expect(await shield.setProviderKey('openai', second)).toBe(true)
  expect(await keyOfNextCall()).toBe(`Bearer ${NEW_KEY}`)
  // OpenCode was connected with the one key that there was.
  expect(await shield.apps()).toMatchObject([{ items: { openai: second }, rules: { anthropic: 'never' } }])
  // A provider for which nothing was chosen is listed with null, not left out.
  expect(await shield.providerKeys()).toEqual({ openai: second, anthropic, openrouter: null })
})

it.each([
  ['was stored all the same', true],
  ['was not stored', false],
])('leaves every app with its key when a failed change %s', async (_what, isStored) => {
  const { shield, steps, first, second, keyOfNextCall } = await aConnectedApp()
  const { writeSettings } = steps
  steps.writeSettings = async (run) => {
    // Puts the real step back at once, so that only the change itself fails and the write that
    // takes it back can succeed.
    steps.writeSettings = writeSettings
    await run(isStored ? undefined : 'full')
    throw new Error('storage_sync_failed')
  }
  await expect(shield.setProviderKey('openai', second)).rejects.toThrow(new Error("Shield couldn't do that."))
  expect(await keyOfNextCall()).toBe(`Bearer ${API_KEY}`)
  // The call above shows what the gateway uses, while these two show what is on record. Each has
  // to be back at the first key.
  expect(await shield.apps()).toMatchObject([{ items: { openai: first } }])
  expect(await shield.providerKeys()).toMatchObject({ openai: first })
})

it('stays chosen when choosing it once more fails', async () => {
  const { shield, steps, first } = await aConnectedApp()
  const { writeSettings } = steps
  // Fails without calling `run`, so nothing is written. Taking the change back must restore the
  // earlier choice, which is this same key, and not clear it.
  steps.writeSettings = () => {
    steps.writeSettings = writeSettings
    return Promise.reject(new Error('storage_lock_timeout'))
  }
  await expect(shield.setProviderKey('openai', first)).rejects.toThrow("Another program is using Shield's records.")
  expect(await shield.providerKeys()).toMatchObject({ openai: first })
})

it('says so when a failed change can’t be taken back', async () => {
  const { shield, steps, second } = await aConnectedApp()
  // Stays in place for later writes, unlike in the tests above, so taking the change back is
  // reported as failed too.
  steps.writeSettings = async (run) => {
    await run()
    throw new Error('storage_sync_failed')
  }
  await expect(shield.setProviderKey('openai', second)).rejects.toThrow(
    "Shield couldn't change that key consistently. Check the ticket in Keys and try again.",
  )
})

it('also reaches an app that is being connected at that moment', async () => {
  const { shield, steps, second, keyOfNextCall } = await aConnectedApp()
  const { readSettings } = steps
  let changed: Promise<true> | undefined
  // Runs inside `connect`, once it has read the settings with the first key. The change starts
  // there, so `connect` goes on with a choice that is about to be outdated.
  steps.readSettings = async (run) => {
    steps.readSettings = readSettings
    const stored = await run()
    changed = shield.setProviderKey('openai', second)
    // It has to wait until the app is connected, but would have had the time.
    await Promise.race([changed, pause(500)])
    return stored
  }
  await shield.connect({ app: 'opencode' })
  // The key is looked at only after both are done, when the new connection must have the second
  // one.
  await changed
  expect(await keyOfNextCall()).toBe(`Bearer ${NEW_KEY}`)
  expect(await shield.apps()).toMatchObject([{ items: { openai: second } }])
})

it('changes nothing any more once a lock has come, also when the owner has unlocked again', async () => {
  const { host, shield, steps, first, second } = await aConnectedApp()
  let changed: Promise<unknown> | undefined
  steps.writeAppConfig = async (run) => {
    // The expectation is attached right away, so that the rejection has a handler whenever it
    // comes.
    changed = expect(shield.setProviderKey('openai', second)).rejects.toThrow('Unlock Tavra first.')
    // By then it waits for its turn.
    await shield.providerKeys()
    await host.lock()
    // After this the vault is open again, so a check for an unlocked vault alone wouldn't stop the
    // waiting change. It has to notice that the unlock it began under is over.
    await shield.unlock()
    return run()
  }
  await expect(shield.connect({ app: 'codex' })).rejects.toThrow()
  await changed
  expect(await shield.providerKeys()).toMatchObject({ openai: first })
})

it('takes no other item for a key of a provider', async () => {
  const { shield, owner, addKey } = await aShield(server)
  const login = await owner.add({ type: 'login', title: 'OpenAI', url: 'https://api.openai.com', password: 'secret' })
  // Each case holds what is tried, the item's id and the sentence expected.
  const cases: [string, string, string][] = [
    ['an unknown provider', 'constructor', "That isn't a provider Shield supports."],
    ['no id', '../openai', "That isn't a key in your vault."],
    ['an item that is gone', 'gone', "That isn't an API key in your vault."],
    ['a login', login.id, "That isn't an API key in your vault."],
  ]
  const misfit = "That key isn't set up for openai. Its address must be api.openai.com."
  // Several of these would pass a looser comparison: `api.openai.com.example` begins with the
  // right host, and `eu.api.openai.com` ends with it.
  const misfits = {
    'a port': { endpoint: 'https://api.openai.com:8443/v1' },
    'a host within it': { endpoint: 'https://eu.api.openai.com/v1' },
    'a host that begins like it': { endpoint: 'https://api.openai.com.example/v1' },
    'a user name': { endpoint: 'https://me@api.openai.com/v1' },
    'no encryption': { endpoint: 'http://api.openai.com/v1' },
    'no address': { endpoint: '' },
    'no secret': { secret: '' },
  }
  for (const [what, changes] of Object.entries(misfits)) cases.push([what, await addKey('openai', changes), misfit])

  for (const [what, itemId, sentence] of cases) {
    // In the first case the bad value is the provider, so it takes the place of `openai` as well.
    const provider = what === 'an unknown provider' ? itemId : 'openai'
    // An `Error` is compared by its whole message, where a string would match a part of it. The
    // second argument of `expect` names the case when it fails.
    await expect(shield.setProviderKey(provider, itemId), what).rejects.toThrow(new Error(sentence))
  }
  expect(await shield.providerKeys()).toEqual({ openai: null, openrouter: null, anthropic: null })
})

it('says that the vault can’t be read, not that its key is none, and charges the app nothing', async () => {
  // Read at each request, so the test can cut the network after the host is built and the app
  // connected.
  const network = { isDown: false }
  const { shield, addKey, provider, callAsOpenCode } = await aShield(server, {
    fetchImpl: (url, init) => (network.isDown ? Promise.reject(new Error('ECONNREFUSED')) : fetch(url, init)),
  })
  const key = await addKey('openai')
  await shield.setProviderKey('openai', key)
  await shield.connect({ app: 'opencode' })
  network.isDown = true
  const unread = "Tavra can't read your vault just now. Check that its server can be reached."
  // The same key was accepted a moment ago, so the refusal must blame the reading and not the
  // item.
  await expect(shield.setProviderKey('openai', key)).rejects.toThrow(new Error(unread))
  await expect(shield.connect({ app: 'codex' })).rejects.toThrow(new Error(unread))

  expect(await (await callAsOpenCode()).json()).toEqual({ error: 'vault_unavailable' })
  await expect.poll(shield.activity).toMatchObject([{ result: 'not_sent' }])
  // Nothing reached the provider, and so nothing may count towards what the app has spent.
  expect([provider.requests, await shield.apps()]).toMatchObject([[], [{ spentToday: 0 }]])
  network.isDown = false
  // The app works again without being connected anew, so the failed reading didn't end its
  // connection.
  expect((await callAsOpenCode()).status).toBe(200)
})

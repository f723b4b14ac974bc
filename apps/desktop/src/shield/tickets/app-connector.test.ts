import { readdir, readFile, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import { API_KEY, aShield } from '../test/a-shield.ts'

/**
 * Shared by the tests of this file. Its clock is also the one of the host and the gateway, so
 * moving it moves time for all three.
 */
let server: Awaited<ReturnType<typeof startAccountServer>>
beforeAll(async () => {
  server = await startAccountServer({ NODE_ENV: 'test' })
})
afterAll(() => server.stop())
// So much time passes that no rate limit of an earlier test still holds.
beforeEach(() => server.clock.advance(15 * 60_000))

/**
 * `toThrow` with an error object compares the whole message, where a string would accept any
 * message that contains it.
 */
const LOCKED_MEANWHILE = new Error('Tavra locked while connecting. Unlock and connect again.')
/**
 * Stands for a failure without a sentence of its own: the page reads this and not `storage_full`.
 */
const FAILED = new Error("Shield couldn't do that.")

/** The owner has a key for each of these providers. */
async function aShieldWithKeys(...providers: ('openai' | 'openrouter' | 'anthropic')[]) {
  const desktop = await aShield(server)
  const keys: Record<string, string> = {}
  for (const provider of providers) {
    keys[provider] = await desktop.addKey(provider)
    // A key in the vault isn't enough. `connect` looks only at the keys that have been chosen in
    // the settings.
    await desktop.shield.setProviderKey(provider, keys[provider])
  }
  // Reads the clock when called, so a test gets the week that starts at its own connect or renew.
  const inAWeek = () => new Date(server.clock.now() + 7 * 24 * 60 * 60 * 1000).toISOString()
  return { ...desktop, keys, inAWeek }
}

describe('connect', () => {
  // OpenRouter is `never` throughout because no key is chosen for it. Codex can't use the
  // Anthropic key either, though one is chosen. The cap is the app's default, as there is no
  // earlier one.
  it.each([
    ['opencode', { openai: 'allowed', openrouter: 'never', anthropic: 'allowed' }, { kind: 'requests', amount: 200 }],
    ['codex', { openai: 'allowed', openrouter: 'never', anthropic: 'never' }, { kind: 'requests', amount: 200 }],
    ['orvane-code', { openai: 'allowed', openrouter: 'never', anthropic: 'allowed' }, { kind: 'usd', amount: 5 }],
  ] as const)('gives %s the keys that it can use, for a week', async (app, rules, dailyCap) => {
    const { shield, options, keys, inAWeek } = await aShieldWithKeys('anthropic', 'openai')
    const connected = await shield.connect({ app })
    const ticket = { rules, dailyCap, expiresAt: inAWeek() }
    expect(connected).toEqual({ id: expect.any(String), ticket })
    const apps = await shield.apps()
    const items = app === 'codex' ? { openai: keys.openai } : keys
    expect(apps).toEqual([{ id: connected.id, app, items, ...ticket, spentToday: 0, revokedAt: null }])

    const text = await readFile(options.launcher.paths[app], 'utf8')
    // The quotes on both sides have to fit, so a part of a longer string isn't taken for the
    // token. Without a match the token is empty, and the length check fails first.
    const [token = ''] = /(?<=")[\w-]{43}(?=")/.exec(text) ?? []
    expect(token).toHaveLength(43)
    expect(text).not.toContain(API_KEY)
    // The token belongs in the app's file and nowhere that the page can read.
    expect(JSON.stringify([connected, apps, await shield.activity()])).not.toContain(token)
  })

  it('replaces what an app had by the latest choice, and keeps only the cap', async () => {
    const { shield } = await aShieldWithKeys('openai', 'anthropic')
    const { id } = await shield.connect({ app: 'opencode' })
    // This cap is in force at the gateway, so the second connect keeps 2.5 dollars and not the
    // default of 200 requests.
    await shield.updateTicket(id, { dailyCap: { kind: 'usd', amount: 2.5 } })
    await shield.setFlowPolicy(id, { strict: true, allowedProviders: ['openai'] })
    // A provider named twice counts once. OpenAI turns to `never` since the new list replaces the
    // old one, and the flow policy stays behind because only a renewal carries it over.
    const again = await shield.connect({ app: 'opencode', providers: ['anthropic', 'anthropic'] })
    const rules = { openai: 'never', openrouter: 'never', anthropic: 'allowed' }
    expect(again.ticket).toMatchObject({ rules, dailyCap: { kind: 'usd', amount: 2.5 } })
    expect(await shield.apps()).toMatchObject([{ id: again.id, rules, dailyCap: { kind: 'usd', amount: 2.5 } }])
    expect(await shield.flowPolicy(again.id)).toMatchObject({ strict: false })
  })

  it('ends the token of before', async () => {
    const { shield, options, callAsOpenCode } = await aShieldWithKeys('openai')
    const file = options.launcher.paths.opencode
    await shield.connect({ app: 'opencode' })
    const before = await readFile(file)
    await shield.connect({ app: 'opencode' })
    expect((await callAsOpenCode()).status).toBe(200)
    // Puts the first token back into the file, so the next call is made with it. The 200 before
    // shows that the second token works, the 401 after that the first has ended.
    await writeFile(file, before)
    expect((await callAsOpenCode()).status).toBe(401)
  })

  it('leaves an app with one ticket when its owner presses twice', async () => {
    const { shield, callAsOpenCode } = await aShieldWithKeys('openai')
    // The second connect waits for the first one's turn, then ends its connection and drops its
    // ticket. So the id that remains is the second.
    const [, { id }] = await Promise.all([shield.connect({ app: 'opencode' }), shield.connect({ app: 'opencode' })])
    expect(await shield.apps()).toMatchObject([{ id }])
    expect((await callAsOpenCode()).status).toBe(200)
  })

  it('copies the owner’s own settings first when asked to', async () => {
    const { shield, options } = await aShieldWithKeys('openai')
    const file = options.launcher.paths.opencode
    const writeOwn = () => writeFile(file, '{ "theme": "dark" }')
    await writeOwn()
    // Only `true` itself asks for a copy. A truthy string makes none, and the folder holds just
    // the settings file.
    await shield.connect({ app: 'opencode', backup: 'yes' as never })
    expect(await readdir(dirname(file))).toHaveLength(1)
    await writeOwn()
    // The second round finds settings that Shield has written, and must not leave a further copy
    // beside the first.
    for (let time = 0; time < 2; time++) await shield.connect({ app: 'opencode', backup: true })
    expect(await readdir(dirname(file))).toEqual(['opencode.json', 'opencode.json.before-tavra'])
  })

  it('refuses what can’t be connected, and changes nothing', async () => {
    const { shield } = await aShieldWithKeys('anthropic')
    const needsKey = 'Choose a provider key first: paste one or pick one from your vault.'
    // `constructor` is a name that plain objects inherit, so a careless lookup would find it. An
    // empty list is refused, while a missing one means all chosen keys. One provider without a key
    // refuses the whole request, even if another has one.
    const cases: [unknown, string][] = [
      [null, "That isn't a valid request."],
      [{ app: 'constructor' }, "Shield can't connect that app."],
      [{ app: 'cline' }, "Shield can't connect that app yet."],
      [{ app: 'codex' }, 'Codex needs an OpenAI key. Paste one or pick one from your vault, then connect.'],
      [{ app: 'opencode', providers: [] }, "That isn't a valid request."],
      [{ app: 'opencode', providers: 'anthropic' }, "That isn't a valid request."],
      [{ app: 'opencode', providers: ['anthropic', 'constructor'] }, "That isn't a provider Shield supports."],
      [{ app: 'opencode', providers: ['anthropic', 'openai'] }, needsKey],
    ]
    for (const [request, sentence] of cases) {
      // The second argument names the request in the report when a case fails.
      await expect(shield.connect(request as never), JSON.stringify(request)).rejects.toThrow(new Error(sentence))
    }
    expect(await shield.apps()).toEqual([])
  })

  it('refuses a key that has been changed since it was chosen', async () => {
    const { shield, owner } = await aShieldWithKeys()
    const key = { type: 'api_secret', title: 'OpenAI', endpoint: 'https://api.openai.com', secret: API_KEY }
    const record = await owner.add(key)
    await shield.setProviderKey('openai', record.id)
    // The record keeps its id, so the choice still points to it. The records are checked again
    // before the gateway gets a connection.
    await owner.edit(record, { ...key, endpoint: 'https://proxy.example' })
    await expect(shield.connect({ app: 'opencode' })).rejects.toThrow(
      new Error("That openai key has changed and no longer fits. Pick it again in Shield's Keys."),
    )
  })

  it('takes the access back that can’t be stored', async () => {
    const { shield, steps, callAsOpenCode } = await aShieldWithKeys('openai')
    // Comes after the keys are chosen, since that has to be stored as well. By the time the ticket
    // can't be stored, the app's file already holds the new token, so the 401 shows that its
    // connection was revoked.
    steps.writeSettings = () => Promise.reject(new Error('storage_full'))
    await expect(shield.connect({ app: 'opencode' })).rejects.toThrow(FAILED)
    expect((await callAsOpenCode()).status).toBe(401)
    expect(await shield.apps()).toEqual([])
  })

  it('leaves the earlier access as it was when the app’s settings can’t be written', async () => {
    const { shield, steps, callAsOpenCode } = await aShieldWithKeys('openai')
    const { id } = await shield.connect({ app: 'opencode' })
    // The write fails before the earlier connections are revoked. That order is what keeps the old
    // token, ticket and file working together.
    steps.writeAppConfig = () => Promise.reject(Object.assign(new Error('changed'), { code: 'config_changed' }))
    await expect(shield.connect({ app: 'opencode' })).rejects.toThrow(
      new Error("That app's settings changed while Shield was writing. Try again."),
    )
    expect(await shield.apps()).toMatchObject([{ id }])
    expect((await callAsOpenCode()).status).toBe(200)
  })

  it.each(['readSettings', 'writeAppConfig', 'writeSettings'] as const)(
    'says that it was the lock when one comes at %s',
    async (step) => {
      const { shield, host, steps, keys } = await aShieldWithKeys('openai')
      const run = steps[step]
      steps[step] = async (act) => {
        // Puts the ordinary step back first, so that the lock comes once.
        steps[step] = run
        // Isn't awaited: the step goes on and may even succeed, and the connect has to notice the
        // lock by itself.
        void host.lock()
        return act()
      }
      const first = shield.connect({ app: 'opencode' })
      // Got its owner before the lock too, but is still waiting for its turn. It is refused when
      // that starts.
      const waiting = shield.connect({ app: 'codex' })
      await expect(first).rejects.toThrow(LOCKED_MEANWHILE)
      await expect(waiting).rejects.toThrow(LOCKED_MEANWHILE)
      expect(await shield.unlock()).toBe(true)
      const now = server.clock.now()
      // With a lock at `writeSettings` the ticket may have been stored already. The list may be
      // empty or not, but no ticket in it may have time left.
      for (const { expiresAt } of await shield.apps()) expect(Date.parse(expiresAt!)).toBeLessThanOrEqual(now)
      expect(await shield.providerKeys()).toMatchObject(keys)
    },
  )
})

describe('renew', () => {
  it('gives an app after a lock what it had, with the keys of now', async () => {
    const { shield, host, addKey, callAsOpenCode, inAWeek } = await aShieldWithKeys('openai', 'anthropic')
    const { id } = await shield.connect({ app: 'opencode', providers: ['openai'] })
    // The cap of 70 requests outlasts the renewal, the shorter time doesn't: the new ticket runs a
    // full week.
    await shield.updateTicket(id, { dailyCap: { kind: 'requests', amount: 70 }, expiresIn: '1d' })
    await host.lock()
    // A second OpenAI record takes the place of the first. The renewal keeps the old ticket's
    // providers but looks up their keys anew, so Anthropic stays out although a key is chosen for
    // it.
    const openai = await addKey('openai')
    await shield.setProviderKey('openai', openai)
    const renewed = await shield.renew(id)
    expect(renewed.id).not.toBe(id)
    const ticket = {
      rules: { openai: 'allowed', openrouter: 'never', anthropic: 'never' },
      dailyCap: { kind: 'requests', amount: 70 },
      expiresAt: inAWeek(),
    }
    expect(renewed.ticket).toEqual(ticket)
    expect(await shield.apps()).toMatchObject([{ id: renewed.id, items: { openai }, ...ticket }])
    expect((await callAsOpenCode()).status).toBe(200)
  })

  it('takes up a change of what the app’s calls may reach that was made meanwhile', async () => {
    const { shield, steps, callAsOpenCode } = await aShieldWithKeys('openai', 'anthropic')
    const { id } = await shield.connect({ app: 'opencode' })
    await shield.setFlowPolicy(id, { strict: true, allowedProviders: ['openai', 'anthropic'] })
    // By now the renewal has read the old policy, which allows both. The change completes inside
    // its turn, so `setFlowPolicy` must not wait for a turn, or both would hang.
    steps.writeAppConfig = async (run) => {
      await shield.setFlowPolicy(id, { strict: true, allowedProviders: ['anthropic'] })
      return run()
    }
    const renewed = await shield.renew(id)
    // The token is valid and the ticket includes OpenAI, so this is 403 and not 401: the policy
    // that was read again while storing is in force.
    expect((await callAsOpenCode('openai')).status).toBe(403)
    expect((await callAsOpenCode('anthropic')).status).toBe(200)
    expect(await shield.flowPolicy(renewed.id)).toMatchObject({ strict: true, allowedProviders: ['anthropic'] })
  })

  it.each(['revoke', 'disconnect'] as const)('gives way to a %s that comes in between', async (end) => {
    const { shield, steps, callAsOpenCode } = await aShieldWithKeys('openai')
    const { id } = await shield.connect({ app: 'opencode' })
    // The ticket could be renewed when the turn began. It is checked again in the change that
    // stores the new one, and the refusal there takes the new connection back.
    steps.writeAppConfig = async (run) => {
      await shield[end](id)
      return run()
    }
    const refusal = new Error("That app can't be renewed. Connect it again.")
    await expect(shield.renew(id)).rejects.toThrow(refusal)
    expect((await callAsOpenCode()).status).toBe(401)
    // A second try is refused as soon as the settings are read, before anything is written.
    await expect(shield.renew(id)).rejects.toThrow(refusal)
  })
})

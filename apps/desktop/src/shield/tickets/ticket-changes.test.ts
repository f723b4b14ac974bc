/*
 * Drives updateTicket, revoke and disconnect through a whole Shield with a real account server,
 * and checks both what apps() shows and what a call with the app's token gets. Many tests swap one
 * of the steps or the store to fail, or to let a lock or revoke in at a chosen moment. They hold
 * the code to its order: check everything, write the app's settings, set the cap, store the
 * ticket, and change the live connection last.
 */
import { createDurableRowsStore, type RowsStore, type Transact } from '@orvane-tavra/durable-rows'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import { aShield } from '../test/a-shield.ts'

/**
 * One server serves the whole file, and its clock only moves forward. Expected times are therefore
 * reckoned from server.clock.now() and not written out.
 */
let server: Awaited<ReturnType<typeof startAccountServer>>
beforeAll(async () => {
  server = await startAccountServer({ NODE_ENV: 'test' })
})
afterAll(() => server.stop())
// So much time passes that no rate limit of an earlier test still holds.
beforeEach(() => server.clock.advance(15 * 60_000))

const A_DAY_MS = 24 * 60 * 60 * 1000
/**
 * As an Error and not a string, this has to match the whole message. A string given to toThrow
 * only has to occur in it.
 */
const ENDED = new Error("That app's access has ended. Renew it first.")
const UNLOCK_FIRST = new Error('Unlock Tavra first.')

/** OpenCode may use OpenAI. There is a key for Anthropic, too. */
async function aConnectedApp() {
  const desktop = await aShield(server)
  const { shield, addKey } = desktop
  const openai = await addKey('openai')
  const anthropic = await addKey('anthropic')
  await shield.setProviderKey('openai', openai)
  await shield.setProviderKey('anthropic', anthropic)
  // Only OpenAI is named, although both keys are set. Anthropic is thus a provider that a later
  // change can add without a new key.
  const { id } = await shield.connect({ app: 'opencode', providers: ['openai'] })
  return { ...desktop, id, openai, anthropic }
}

describe('a changed ticket', () => {
  it('holds from the next call on, and after a lock', async () => {
    const { shield, host, id, anthropic, callAsOpenCode } = await aConnectedApp()
    expect((await callAsOpenCode('openai')).status).toBe(200)
    const rules = { openai: 'never', openrouter: 'never', anthropic: 'allowed' } as const
    // The cap equals the one call already made, so spentToday must stay at 1 and not start again
    // with the new cap.
    const dailyCap = { kind: 'requests', amount: 1 } as const
    expect(await shield.updateTicket(id, { rules, dailyCap, expiresIn: '30d' })).toBe(true)
    const changed = { id, rules, dailyCap, items: { anthropic }, spentToday: 1 }
    // The 30 days count from the change, not from when the app was connected.
    const expiresAt = new Date(server.clock.now() + 30 * A_DAY_MS).toISOString()
    expect(await shield.apps()).toMatchObject([{ ...changed, expiresAt }])
    await host.lock()
    expect(await shield.apps()).toMatchObject([{ ...changed, expiresAt }])
  })

  it('lets an app call a provider that it couldn’t, and no longer the one that it could', async () => {
    const { shield, id, callAsOpenCode } = await aConnectedApp()
    const rules = { openai: 'allowed', anthropic: 'allowed' } as const
    await shield.updateTicket(id, { rules })
    expect((await callAsOpenCode('anthropic')).status).toBe(200)
    // Rules replace the old choice as a whole. Here only openai is left as allowed, so the
    // connection's new items hold no anthropic key and the next call gets 403.
    await shield.updateTicket(id, { rules: { ...rules, anthropic: 'never' } })
    expect((await callAsOpenCode('anthropic')).status).toBe(403)
    expect((await callAsOpenCode('openai')).status).toBe(200)
  })

  it('gives an app back the provider that its last connection went without', async () => {
    const { shield, callAsOpenCode } = await aConnectedApp()
    const { id } = await shield.connect({ app: 'opencode', providers: ['anthropic'] })
    // This is 401 and not 403: the token is turned down, not the provider. The change below has to
    // write both providers to the app's settings as well as to the connection, or the app would go
    // on failing here.
    expect((await callAsOpenCode('openai')).status).toBe(401)
    await shield.updateTicket(id, { rules: { openai: 'allowed', anthropic: 'allowed' } })
    expect((await callAsOpenCode('openai')).status).toBe(200)
    expect((await callAsOpenCode('anthropic')).status).toBe(200)
  })

  it('stays as it was when the app’s settings can’t be written', async () => {
    const { shield, steps, id } = await aConnectedApp()
    const before = await shield.apps()
    // The app's settings are written before the cap, the ticket and the live connection are
    // touched, so a failure here must leave all three as they were.
    steps.writeAppConfig = () => Promise.reject(Object.assign(new Error(), { code: 'config_parse_failed' }))
    const change = { rules: { openai: 'allowed', anthropic: 'allowed' }, expiresIn: '1d' } as const
    await expect(shield.updateTicket(id, change)).rejects.toThrow('nothing was changed')
    expect(await shield.apps()).toEqual(before)
  })

  it('stays as it was when the change can’t be stored, or else the next renewal would undo it', async () => {
    const { shield, steps, id } = await aConnectedApp()
    const before = await shield.apps()
    // Now the app's settings can be written, but the ticket can't be stored. That comes before
    // keys.update, so the live connection keeps its old providers and expiry and still agrees with
    // the ticket.
    steps.writeSettings = (run) => run('full')
    const change = { rules: { openai: 'never', anthropic: 'allowed' }, expiresIn: '1d' } as const
    await expect(shield.updateTicket(id, change)).rejects.toThrow("Shield couldn't do that.")
    expect(await shield.apps()).toEqual(before)
  })

  it('stays as it was after a change that isn’t possible', async () => {
    const { shield, id } = await aConnectedApp()
    const codex = (await shield.connect({ app: 'codex' })).id
    const before = await shield.apps()
    const cents = 'Choose a daily cap in whole cents, from $0.01 to $1000.'
    const month = "Access can't be set to never end yet. Pick up to 30 days."
    // Each change comes with the exact sentence for it. An amount of 0.015 dollars is 1.5 cents,
    // which rounds to 2 and is off by 0.5, so it isn't whole cents. Zero requests is a whole
    // number and gets through gatewayCap; it is refused later, before the ticket is stored.
    const cases: [unknown, string][] = [
      [[], "That isn't a valid request."],
      [{ rules: null }, "Those rules aren't valid."],
      [{ rules: { openai: 'allowed', anthropic: 'maybe' } }, "Those rules aren't valid."],
      [
        { rules: { openai: 'allowed', anthropic: 'ask' } },
        "Asking each time isn't available yet. Choose Allowed or Never.",
      ],
      [{ rules: { openai: 'never' } }, 'Use Revoke to stop an app completely.'],
      [{ rules: { openrouter: 'allowed' } }, "Choose a openrouter key in Shield's Keys first."],
      [{ expiresIn: '90d' }, month],
      [{ expiresIn: null }, month],
      [{ dailyCap: null }, "That daily cap isn't valid."],
      [{ dailyCap: { kind: 'tokens', amount: 5 } }, "That daily cap isn't valid."],
      [{ dailyCap: { kind: 'requests', amount: 0 } }, "That daily cap isn't valid."],
      [{ dailyCap: { kind: 'requests', amount: 1.5 } }, 'Choose a whole number of requests.'],
      [{ dailyCap: { kind: 'usd', amount: 0.015 } }, cents],
      [{ dailyCap: { kind: 'usd', amount: 0 } }, cents],
      [{ dailyCap: { kind: 'usd', amount: 1000.01 } }, cents],
      [{ dailyCap: { kind: 'usd', amount: '5' } }, cents],
    ]
    // Each faulty field is laid over a change that is otherwise valid. If the valid part took
    // effect before the faulty one was refused, the comparison with the earlier state would show
    // it. The array goes in as it is, since spreading it would lose its form.
    for (const [change, sentence] of cases) {
      const all = Array.isArray(change)
        ? change
        : { expiresIn: '1d', rules: { anthropic: 'allowed' }, ...Object(change) }
      await expect(shield.updateTicket(id, all), JSON.stringify(change)).rejects.toThrow(new Error(sentence))
    }
    // A key for Anthropic is there, so what stops this is assertCanCall and not a missing key.
    const both = { rules: { openai: 'allowed', anthropic: 'allowed' } } as const
    await expect(shield.updateTicket(codex, both)).rejects.toThrow(new Error('Codex can only use OpenAI here.'))
    expect(await shield.apps()).toEqual(before)
  })

  it('can have a cap of any whole cents, from one to 1000 dollars', async () => {
    const { shield, id } = await aConnectedApp()
    // In binary, 19.99 * 100 comes out just below 1999. The tolerance in centsOf takes it as 1999
    // cents, and shownCap divides that back to 19.99. The ends, 0.01 and 1000, are both allowed.
    for (const amount of [0.01, 1.1, 19.99, 1000]) {
      await shield.updateTicket(id, { dailyCap: { kind: 'usd', amount } })
      expect(await shield.apps()).toMatchObject([{ dailyCap: { kind: 'usd', amount } }])
    }
  })

  it('is refused once the access has ended', async () => {
    const { shield, host, id } = await aConnectedApp()
    server.clock.advance(7 * A_DAY_MS)
    // Even an empty change is refused, because the connection is looked up before any field is
    // read.
    await expect(shield.updateTicket(id, {})).rejects.toThrow(ENDED)
    const renewed = (await shield.renew(id)).id
    await host.lock()
    // The change first has the vault unlocked again. The owner is then current, so the sentence is
    // about the ended access and not about unlocking.
    await expect(shield.updateTicket(renewed, {})).rejects.toThrow(ENDED)
  })

  it.each([
    ['a lock', UNLOCK_FIRST],
    ['a revoke', ENDED],
  ])('shows the cap that counts when %s has overtaken its change', async (what, sentence) => {
    // Does nothing until the app is connected and has made its call, as those may write to the
    // budget, too.
    let beforeBudget = () => {}
    const makeStore = (file: string): RowsStore => {
      const store = createDurableRowsStore({ file })
      const change: Transact = (transform) => {
        // Runs just before a change to the budget is handed to the real store, so the lock or
        // revoke begins while the new cap is on its way to the disk.
        if (file.endsWith('shield-budget.json')) beforeBudget()
        return store(transform)
      }
      return Object.assign(change, { read: store.read })
    }
    const { shield, host, addKey, callAsOpenCode } = await aShield(server, { makeStore })
    await shield.setProviderKey('openai', await addKey('openai'))
    const { id } = await shield.connect({ app: 'opencode' })
    await callAsOpenCode()
    // Nothing waits for the lock or the revoke here: the write of the cap goes on beside it.
    beforeBudget = () => void (what === 'a lock' ? host.lock() : shield.revoke(id))
    const dailyCap = { kind: 'usd', amount: 2.5 } as const
    await expect(shield.updateTicket(id, { dailyCap })).rejects.toThrow(sentence)
    // The change was refused before the ticket was stored, yet the budget has the new cap. apps()
    // has to show the cap that calls are measured by, not the 200 requests of the ticket. The one
    // call had no known cost, so all 2.5 dollars count as spent.
    expect(await shield.apps()).toMatchObject([{ dailyCap, spentToday: 2.5 }])
  })

  it.each([
    ['a lock', UNLOCK_FIRST],
    ['a revoke', ENDED],
  ])('isn’t changed any more when %s comes in between', async (what, sentence) => {
    const { shield, host, steps, id } = await aConnectedApp()
    const { readSettings } = steps
    steps.readSettings = async (run) => {
      // Puts the real step back first, so the hook works once and later reads, such as the one by
      // apps(), don't end the access again.
      steps.readSettings = readSettings
      await (what === 'a lock' ? host.lock() : shield.revoke(id))
      return run()
    }
    const dailyCap = { kind: 'requests', amount: 7 } as const
    await expect(shield.updateTicket(id, { dailyCap })).rejects.toThrow(sentence)
    // Here the access ends before the cap is set. The second look at the connection stops the
    // change, so the budget keeps its 200 requests as well.
    expect(await shield.apps()).toMatchObject([{ dailyCap: { amount: 200 } }])
  })
})

describe.each(['revoke', 'disconnect'] as const)('%s', (end) => {
  it('stops an app at once, also when that can’t be stored', async () => {
    const { shield, steps, id, callAsOpenCode } = await aConnectedApp()
    const { writeSettings } = steps
    // endUse runs before changeOwner is called, so the token is dead by the time this write fails.
    // The owner still hears of the failure, since the ticket isn't marked or removed yet.
    steps.writeSettings = () => Promise.reject(new Error('storage_full'))
    await expect(shield[end](id)).rejects.toThrow("Shield couldn't do that.")
    expect((await callAsOpenCode()).status).toBe(401)
    steps.writeSettings = writeSettings
    // Trying again has to work although the connection is already gone: only the stored ticket is
    // left to change. Revoke keeps it in the list with its time, disconnect takes it out.
    expect(await shield[end](id)).toBe(true)
    expect(await shield.apps()).toHaveLength(end === 'revoke' ? 1 : 0)
  })

  it('works while the vault is locked, without asking to unlock it', async () => {
    const { shield, host, promptUnlock, id } = await aConnectedApp()
    await host.lock()
    const revokedAt = new Date(server.clock.now()).toISOString()
    expect(await shield[end](id)).toBe(true)
    // The one prompt is from setting up. Ending an app needs only the last owner's id, not the
    // open vault.
    expect(promptUnlock).toHaveBeenCalledOnce()
    expect(await shield.apps()).toMatchObject(end === 'revoke' ? [{ id, revokedAt }] : [])
    await expect(shield.renew(id)).rejects.toThrow("That app can't be renewed. Connect it again.")
  })

  it('leaves every other app alone', async () => {
    const { shield, id, callAsOpenCode } = await aConnectedApp()
    // An id of valid form that belongs to no ticket changes nothing and still gives true. Only a
    // malformed one, as on the next line, is refused.
    expect(await shield[end]('another')).toBe(true)
    await expect(shield[end]('../another')).rejects.toThrow("That app isn't connected.")
    expect(await shield.apps()).toMatchObject([{ id, revokedAt: null }])
    expect((await callAsOpenCode()).status).toBe(200)
  })
})

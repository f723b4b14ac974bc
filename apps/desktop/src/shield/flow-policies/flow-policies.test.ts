/*
 * Exercises the flow rules through a shield host, from the owner's change to the gateway's answer.
 * Several tests swap a function in `steps`, which lets them act in the middle of a settings or app
 * config write, or make it fail. They then compare what is in force, by `policyOf`, with what is
 * stored, by `flowPolicy`. The tests share one account server, and its clock moves on before each
 * of them.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import type { KeyProvider } from '../../gateway/apps-and-providers.ts'
import { readFlowPolicy } from '../../gateway/requests/flow-check.ts'
import { aShield } from '../test/a-shield.ts'

let server: Awaited<ReturnType<typeof startAccountServer>>
beforeAll(async () => {
  server = await startAccountServer({ NODE_ENV: 'test' })
})
afterAll(() => server.stop())
// So much time passes that no rate limit of an earlier test still holds.
beforeEach(() => server.clock.advance(15 * 60_000))

const only = (...allowedProviders: KeyProvider[]) => ({ strict: true, allowedProviders })
const OFF = { strict: false, allowedProviders: [] }

/** OpenCode is connected with a key of OpenAI's and one of Anthropic's. */
async function aConnectedApp() {
  const desktop = await aShield(server)
  const { shield, addKey } = desktop
  // The keys have to be chosen before the app is connected, since a connection works with the keys
  // that there are at that moment.
  for (const provider of ['openai', 'anthropic'] as const) await shield.setProviderKey(provider, await addKey(provider))
  const { id } = await shield.connect({ app: 'opencode' })
  return { ...desktop, id }
}

it('lets an app call only the allowed providers, until the owner changes that', async () => {
  const { shield, id, callAsOpenCode } = await aConnectedApp()
  // Without a stored rule the revision is 0, so the first change below gets 1.
  expect(await shield.flowPolicy(id)).toEqual({ ...OFF, revision: 0 })
  expect(await shield.setFlowPolicy(id, only('anthropic'))).toEqual({ ...only('anthropic'), revision: 1 })
  expect(await shield.flowPolicy(id)).toEqual({ ...only('anthropic'), revision: 1 })
  expect((await callAsOpenCode('anthropic')).status).toBe(200)
  const refused = await callAsOpenCode('openai')
  expect([refused.status, await refused.text()]).toEqual([403, expect.stringContaining('flow_policy_denied')])
  await expect.poll(shield.activity).toMatchObject([{ result: 'ok' }, { result: 'blocked_flow' }])

  await shield.setFlowPolicy(id, OFF)
  expect((await callAsOpenCode('openai')).status).toBe(200)
})

// The last column is what both rules allow. OpenAI alone and Anthropic alone have nothing in
// common, which leaves a strict rule with an empty list. Against a rule that isn't strict, the
// strict one counts whole.
it.each([
  ['fewer providers', only('openai', 'anthropic'), only('openai'), only('openai')],
  ['another provider', only('openai'), only('anthropic'), only()],
  ['everything', only('openai'), OFF, only('openai')],
])('keeps to the narrower rule while a change to %s is being stored', async (_what, before, after, meanwhile) => {
  const { shield, id, steps, policyOf } = await aConnectedApp()
  await shield.setFlowPolicy(id, before)
  const seen: ReturnType<typeof policyOf>[] = []
  // Looks just before and just after the write. The change is still under way at both moments, so
  // both must show the narrower rule.
  steps.writeSettings = async (run) => {
    seen.push(policyOf(id))
    const done = await run()
    seen.push(policyOf(id))
    return done
  }
  const stored = await shield.setFlowPolicy(id, after)
  expect(seen).toMatchObject([meanwhile, meanwhile])
  // The gateway refuses a call that it has begun under another revision.
  expect(new Set([...seen, stored].map(({ revision }) => revision)).size).toBe(3)
  // The rule before was stored as revision 1, so this one is 2. The two seen during the write had
  // numbers below 0, which makes three different revisions above.
  expect(policyOf(id)).toEqual({ ...after, revision: 2 })
})

it('keeps to the narrowest rule while two changes are being stored', async () => {
  const { shield, id, steps, policyOf } = await aConnectedApp()
  const seen: ReturnType<typeof policyOf>[] = []
  steps.writeSettings = async (run) => {
    const done = await run()
    seen.push(policyOf(id))
    return done
  }
  // Both start without waiting for each other. At the first write the strict rule is one of the
  // two pending changes. By the second it has taken effect or is still pending, so it outweighs
  // the looser rule both times.
  const changes = [only('openai'), OFF].map((rule) => shield.setFlowPolicy(id, rule))
  expect((await Promise.all(changes)).map(({ revision }) => revision)).toEqual([1, 2])
  expect(seen).toMatchObject([only('openai'), only('openai')])
  expect(policyOf(id)).toEqual({ ...OFF, revision: 2 })
})

it.each([
  ['was stored all the same', true],
  ['was not stored', false],
])('keeps to the narrower rule after a failed change that %s, until the next one', async (_what, isStored) => {
  const { shield, id, steps, policyOf } = await aConnectedApp()
  const both = only('openai', 'anthropic')
  await shield.setFlowPolicy(id, both)
  const { writeSettings } = steps
  // Both cases end in an error, so the shield can't tell from it whether the rule has reached the
  // disk.
  steps.writeSettings = async (run) => {
    await run(isStored ? undefined : 'full')
    throw new Error('storage_sync_failed')
  }
  await expect(shield.setFlowPolicy(id, only('openai'))).rejects.toThrow(new Error("Shield couldn't do that."))
  expect(policyOf(id)).toMatchObject(only('openai'))
  steps.writeSettings = writeSettings
  // The failed change tried for revision 2. If it was stored, this one gets 3. If not, it gets 2
  // again, and must still replace the provisional rule of the same number.
  await shield.setFlowPolicy(id, both)
  expect(policyOf(id)).toMatchObject(both)
})

it.each([
  ['was stored', undefined, { ...OFF, revision: 2 }],
  ['was not stored', 'full', { ...only('openai'), revision: 1 }],
] as const)('goes by the stored rule after a lock during a change that %s', async (_what, disk, rule) => {
  const { host, shield, id, steps, policyOf } = await aConnectedApp()
  await shield.setFlowPolicy(id, only('openai'))
  const { writeSettings } = steps
  // The lock comes before the change learns how its write went. Its owner is no longer current by
  // then, so it neither publishes its rule nor falls back to a narrower one, and the next unlock
  // reads what is on disk.
  steps.writeSettings = async (run) => {
    steps.writeSettings = writeSettings
    try {
      return await run(disk)
    } finally {
      await host.lock()
    }
  }
  // Refused even where the rule was stored, because the vault is locked when the write returns.
  await expect(shield.setFlowPolicy(id, OFF)).rejects.toThrow()
  await shield.unlock()
  expect(policyOf(id)).toEqual(rule)
})

it('lets no call through by a stored rule without a revision', async () => {
  const { shield, owner, options, policyOf } = await aShield(server)
  // The rule itself would let everything through, so only the absent revision can lead to the null
  // below.
  const settings = { ownerId: owner.userId, flowPolicies: { connection: OFF } }
  await mkdir(options.dataDir)
  await writeFile(join(options.dataDir, 'shield-settings.json'), JSON.stringify([settings]))
  // Unlocking is what loads stored rules, so the file has to be there first.
  await shield.unlock()
  expect(readFlowPolicy(policyOf, 'connection')).toBe(null)
})

it('holds for a renewed app from its first call on', async () => {
  const { host, shield, id, steps, callAsOpenCode } = await aConnectedApp()
  await shield.setFlowPolicy(id, only('anthropic'))
  await host.lock()
  const statuses: number[] = []
  // Calls as soon as the app's config is written, before `renew` returns. A rule that was carried
  // over only afterwards would let the call to OpenAI through here.
  steps.writeAppConfig = async (run) => {
    const written = await run()
    for (const provider of ['openai', 'anthropic'] as const) statuses.push((await callAsOpenCode(provider)).status)
    return written
  }
  const renewed = await shield.renew(id)
  expect(statuses).toEqual([403, 200])
  // Asks with the id that `renew` returned, since the rule has to be stored for that connection.
  expect(await shield.flowPolicy(renewed.id)).toMatchObject(only('anthropic'))
  expect((await callAsOpenCode('openai')).status).toBe(403)
})

// `constructor` is a name that plain objects inherit, so a careless lookup in a table of providers
// would find it.
it.each([
  ['no providers', { strict: true }],
  ['a provider twice', { strict: true, allowedProviders: ['openai', 'openai'] }],
  ['an unknown provider', { strict: true, allowedProviders: ['constructor'] }],
  ['nothing', undefined],
])('refuses %s as a rule, without asking the owner to unlock', async (_what, rule) => {
  const { shield, promptUnlock } = await aShield(server)
  // The vault is locked here, so this sentence shows that the rule is checked before the unlock is
  // asked for.
  await expect(shield.setFlowPolicy('any', rule as never)).rejects.toThrow("Those flow settings aren't valid.")
  await expect(shield.flowPolicy('any')).rejects.toThrow('Unlock Tavra first.')
  expect(promptUnlock).not.toHaveBeenCalled()
})

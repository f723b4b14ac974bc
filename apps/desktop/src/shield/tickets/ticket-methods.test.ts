/*
 * Covers what the owner can look at: the connected apps with their expiry, spending and warnings,
 * the record of calls, the apps found on the computer, and the preview of an app's settings. Most
 * tests connect OpenCode with one OpenAI key, then move the server's clock, lock the vault or
 * change the server's address, and compare what is shown. The clock is moved between steps so that
 * each moment has a time of its own and a wrong one can't pass.
 */
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import { createGatewayConfigLauncher } from '../../app-settings/launcher/gateway-config-launcher.ts'
import type { Sender } from '../../runtime/desktop-runtime.ts'
import { createShieldGatewayHost } from '../shield-gateway-host.ts'
import { aShield } from '../test/a-shield.ts'

let server: Awaited<ReturnType<typeof startAccountServer>>
beforeAll(async () => {
  server = await startAccountServer({ NODE_ENV: 'test' })
})
afterAll(() => server.stop())
// So much time passes that no rate limit of an earlier test still holds.
beforeEach(() => server.clock.advance(15 * 60_000))

const AN_HOUR_MS = 60 * 60 * 1000

async function aConnectedApp() {
  const desktop = await aShield(server)
  await desktop.shield.setProviderKey('openai', await desktop.addKey('openai'))
  // Without a list of providers, the app gets the keys it can use, which here is the OpenAI key
  // alone.
  const { id, ticket } = await desktop.shield.connect({ app: 'opencode' })
  return { ...desktop, id, ticket }
}

describe('apps', () => {
  it('shows until when an app has access, or had it', async () => {
    const { shield, host, id, ticket, callAsOpenCode } = await aConnectedApp()
    await callAsOpenCode()
    const shown = { id, spentToday: 1, revokedAt: null }
    expect(await shield.apps()).toMatchObject([{ ...shown, expiresAt: ticket.expiresAt }])
    server.clock.advance(AN_HOUR_MS)
    const lockedAt = new Date(server.clock.now()).toISOString()
    await host.lock()
    // While the vault is locked, the ticket still shows its planned end. Only after unlocking does
    // the list show that access ended with the lock.
    expect(await shield.apps()).toMatchObject([{ ...shown, expiresAt: ticket.expiresAt }])
    // Another hour goes by, so that the time of the lock can't be mistaken for the time of the
    // unlock.
    server.clock.advance(AN_HOUR_MS)
    await shield.unlock()
    expect(await shield.apps()).toMatchObject([{ ...shown, expiresAt: lockedAt }])
  })

  it('shows access as ended that was lost in a crash', async () => {
    const { options, owner, id } = await aConnectedApp()
    server.clock.advance(AN_HOUR_MS)
    const startedAt = new Date(server.clock.now()).toISOString()
    // A second host on the same stored data stands for the restart. The first one is never locked
    // or closed, so nothing has recorded an end to its access.
    const next = createShieldGatewayHost({
      ...options,
      isUnlockSender: () => true,
      promptUnlock: async () => void (await next.dispatchUnlock({} as Sender, 'signIn', { ...owner.credentials })),
    })
    // This host isn't made by aShield, so the test has to close it itself.
    onTestFinished(() => next.close())
    // Before the first unlock, the new host knows of no owner whose apps it could show.
    expect(await next.contract.apps()).toEqual([])
    await next.contract.unlock()
    // The old token died with the old process. The ticket therefore counts as ended by the start
    // of the new host, not at its planned expiry.
    expect(await next.contract.apps()).toMatchObject([{ id, expiresAt: startedAt, revokedAt: null }])
  })

  it('shows access as ended when it began that a change of server has ended', async () => {
    let origin = server.url
    const { shield, addKey } = await aShield(server, { getOrigin: () => origin })
    await shield.setProviderKey('openai', await addKey('openai'))
    // Sets the time of connecting apart from the start of Shield. The second advance does the same
    // for the change of server, so only the time of connecting can match at the end.
    server.clock.advance(AN_HOUR_MS)
    const connectedAt = new Date(server.clock.now()).toISOString()
    await shield.connect({ app: 'opencode' })
    server.clock.advance(AN_HOUR_MS)
    origin = 'http://127.0.0.1:1'
    // Asking for the status lets Shield notice the other address, which ends the connection. The
    // address is then put back so that the same owner can unlock again.
    await shield.status()
    origin = server.url
    await shield.unlock()
    expect(await shield.apps()).toMatchObject([{ expiresAt: connectedAt }])
  })

  it('shows nothing of an owner who signs out while it is read', async () => {
    const { shield, host, steps } = await aConnectedApp()
    // The sign-out falls between the call of apps() and its read of the settings. What is read
    // afterwards belongs to someone who has left, so the list must come out empty.
    steps.readSettings = (run) => {
      host.endCloud('sign_out')
      host.lock()
      return run()
    }
    expect(await shield.apps()).toEqual([])
  })

  it('counts dollars under a cap in dollars', async () => {
    const { shield, host, id, callAsOpenCode } = await aConnectedApp()
    await callAsOpenCode()
    // Nobody knows what that call has cost, so all of the new cap counts as spent.
    await shield.updateTicket(id, { dailyCap: { kind: 'usd', amount: 2.5 } })
    expect(await shield.apps()).toMatchObject([{ spentToday: 2.5 }])
    await host.lock()
    expect(await shield.apps()).toMatchObject([{ spentToday: 2.5 }])
  })

  it('warns of what lets an app bypass Shield, also once its access has ended', async () => {
    // The variable is given to the launcher alone, so the environment of the computer that runs
    // the tests has no part in it.
    const launcher = createGatewayConfigLauncher({ home: await aFolder(), env: { OPENAI_API_KEY: 'sk-own' } })
    const { shield, addKey } = await aShield(server, { launcher })
    await shield.setProviderKey('openai', await addKey('openai'))
    const warnings = [{ kind: 'env', provider: 'openai', name: 'OPENAI_API_KEY' }]
    const { id, ...connected } = await shield.connect({ app: 'opencode' })
    expect(connected).toMatchObject({ warnings })
    // Where there is nothing to warn of, the field is left out and not an empty list.
    expect(await shield.connect({ app: 'codex' })).not.toHaveProperty('warnings')
    await shield.revoke(id)
    expect(await shield.apps()).toMatchObject([{ app: 'opencode', warnings }, { app: 'codex' }])
  })
})

it('lists the owner’s calls while the vault is unlocked', async () => {
  const { shield, host, callAsOpenCode } = await aConnectedApp()
  await callAsOpenCode()
  // Until it is recorded, a call is under way and would be cut.
  await expect.poll(shield.activity).toHaveLength(1)
  // With access off, the next call is refused but still recorded, with the result 'locked'. Had
  // the first call still been under way here, it would have been cut and not shown as 'ok'.
  await shield.setAccess(false)
  await callAsOpenCode()
  const time = new Date(server.clock.now()).toISOString()
  const call = { app: 'opencode', provider: 'openai', model: null, costUsd: null, time }
  // Recording ends some time after the answer, hence the poll. Both calls have the same time, as
  // the clock stands still, and are listed in the order they were made.
  await expect.poll(shield.activity).toEqual([
    { ...call, result: 'ok' },
    { ...call, result: 'locked' },
  ])
  await host.lock()
  expect(await shield.activity()).toEqual([])
})

it('finds apps by the folders of their settings', async () => {
  const home = await aFolder()
  const { shield } = await aShield(server, { launcher: createGatewayConfigLauncher({ home, env: {} }) })
  // Finding an app takes no more than its folder: no settings file is put in it.
  await mkdir(join(home, '.codex'))
  const missing = { opencode: 'missing', cline: 'missing', 'orvane-code': 'missing' }
  expect(await shield.detectApps()).toEqual({ ...missing, codex: 'found' })
})

describe('previewConfig', () => {
  it.each(['opencode', 'codex', 'orvane-code'] as const)('shows what %s will get, without a token', async (app) => {
    const { shield, options, addKey } = await aShield(server)
    await shield.setProviderKey('openai', await addKey('openai'))
    const { file, text } = await shield.previewConfig(app)
    expect(file).toBe(options.launcher.paths[app])
    expect(text).toContain('tavra_…')
    await shield.connect({ app })
    const written = await readFile(file, 'utf8')
    // A token has 43 characters from letters, digits, '_' and '-'. Replacing it in the written
    // file must give the preview to the letter, so the preview and the real writing can't drift
    // apart.
    expect(written.replaceAll(/(?<=["\s])[\w-]{43}(?=")/g, 'tavra_…')).toBe(text)
  })

  it('opens no port while the vault is locked', async () => {
    const { shield, host } = await aConnectedApp()
    // With the vault open, the preview names the port that the gateway really has. Once locked, it
    // falls back to 49152, and no gateway is started just to learn a port.
    expect((await shield.previewConfig('opencode')).text).not.toContain(':49152/')
    await host.lock()
    expect((await shield.previewConfig('opencode')).text).toContain('http://127.0.0.1:49152/openai')
  })

  it('needs no stored key for a provider that the owner has in mind', async () => {
    const { shield, host } = await aShield(server)
    const needsOpenAi = 'Codex needs an OpenAI key. Paste one or pick one from your vault, then connect.'
    const preview = await shield.previewConfig('opencode', 'anthropic')
    expect(preview.text).toContain('http://127.0.0.1:49152/anthropic')
    // Codex can use one provider only, so keysFor names it in the refusal. An Anthropic key in
    // mind doesn't help, and the sentence stays the same.
    await expect(shield.previewConfig('codex')).rejects.toThrow(new Error(needsOpenAi))
    await expect(shield.previewConfig('codex', 'anthropic')).rejects.toThrow(new Error(needsOpenAi))
    // Every plain object inherits a property called 'constructor', so a mere lookup by name would
    // find something. The name has to be checked against the known providers.
    await expect(shield.previewConfig('opencode', 'constructor')).rejects.toThrow(
      "That isn't a provider Shield supports.",
    )
    await expect(shield.previewConfig('cline')).rejects.toThrow("Shield can't connect that app yet.")
    // None of these previews has unlocked the vault or started the gateway.
    expect(host.state()).toEqual({ unlocked: false, running: false })
  })
})

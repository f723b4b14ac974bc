/*
 * Joins the whole chain between an AI app and a login form: the app calls its tools, a native host
 * passes them to the browser extension, and the owner's companion answers and fills in the page.
 * The owner grants access and approves the use through the server's API. What goes back towards
 * the app is collected on the way, so that the end of the test can search it for the owner's
 * secrets.
 */
import { chmod, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { registerNativeHost } from '@orvane-tavra/mcp-native-host'
import { dispatchTavraBridgeRequest, tavraBridgeHello } from '@orvane-tavra/tavra-mcp/bridge'
import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { aShieldedApp, HOST } from '../apps/mcp-native-host/test/a-shield-host.ts'
import { aGrant } from '../apps/server/src/agents/test/records.ts'
import { startBrowserWithExtension, writeExtension } from './support/a-companion-extension.ts'
import { anOwner, openSite, SECRETS, SITE } from './support/an-owner.ts'
import { anUnlockedCompanion } from './support/an-unlocked-companion.ts'
import { type RunningVault, startVault } from './support/running-vault.ts'

const AGENT = 'agent-0123456789abcdef'

let vault: RunningVault
let home: string
beforeAll(async () => {
  vault = await startVault()
  home = await mkdtemp(join(tmpdir(), 'owner-'))
})
afterAll(async () => {
  await vault.stop()
  // Retries because programs that are only just stopping may still be writing into the folder,
  // which makes a removal fail for a moment.
  await rm(home, { recursive: true, force: true, maxRetries: 5 })
})

it('lets an AI app that holds no key use a login that it never sees', async () => {
  // The browser starts the played host of Agent Shield, and that the owner's worker.
  await mkdir(join(home, AGENT))
  await mkdir(join(home, '.config/chromium'), { recursive: true })
  const extension = await writeExtension(home)
  const host = join(home, 'shield-host')
  // The browser can start only a single executable without further arguments of ours, so this
  // script supplies them. With exec, Node takes the shell's place and inherits the pipes to the
  // browser directly.
  await writeFile(host, `#!/bin/sh\nexec "${process.execPath}" "${HOST}" "${home}"\n`)
  await chmod(host, 0o755)
  await registerNativeHost({ home, env: process.env, hostPath: host, extensionIds: [extension.id] })

  const owner = await anOwner(vault)
  // Declared ahead of the companion because its callback types into this tab, which can't be
  // opened until the browser runs. The callback must not be called before the assignment below.
  let page: Page
  const companion = await anUnlockedCompanion(vault, owner, AGENT, async ({ username, password }, origin) => {
    // Compares the tab's origin before typing, so that the password never goes into the form of
    // another site.
    if (new URL(page.url()).origin !== origin) throw new Error('the tab shows another site')
    await page.getByLabel('Username').fill(username)
    await page.getByLabel('Password').fill(password)
    await page.getByRole('button', { name: 'Sign in' }).click()
  })
  const answers: object[] = []
  const ready = { kind: 'orvane-tavra-mcp-extension-ready', version: 1, allowedAgentIds: [AGENT] }
  const browser = await startBrowserWithExtension(home, extension, ready, async (message) => {
    // Any other kind of message gets the hello, which tells the extension which agent is served
    // and that the vault is unlocked. Only real requests reach the companion and the list of
    // answers.
    if (message.kind !== 'orvane-tavra-mcp-request') return tavraBridgeHello({ agentIds: [AGENT], unlocked: true })
    const answer = await dispatchTavraBridgeRequest(companion.service, message)
    answers.push(answer)
    return answer
  })
  page = await browser.context.newPage()
  const signIns = await openSite(page)

  const { client, call } = await aShieldedApp(home, AGENT)
  const { tools } = await client.listTools()
  expect(tools.map(({ name }) => name)).toEqual([
    'tavra_profile',
    'tavra_list_webmcp_tools',
    'tavra_list_access',
    'tavra_request_access',
    'tavra_use_credential',
    'tavra_recent_activity',
    'tavra_revoke_access',
  ])
  const target = { type: 'item', id: owner.loginId } as const
  const grant = aGrant({ ownerUserId: owner.accountId, agentId: AGENT, target, approvalMode: 'per_use' })
  await owner.api.putAgentGrant(grant)
  await expect.poll(() => call('tavra_list_access')).toMatchObject({ grants: [{ id: grant.id }] })

  // The first call only opens an operation and returns its handle with an approval to decide. The
  // second, after the owner's decision, sends nothing but the handle and gets the result.
  const begun = await call('tavra_use_credential', { grantId: grant.id, itemId: owner.loginId })
  const { operationHandle, approval } = begun as { operationHandle: string; approval: { id: string } }
  await owner.api.decideAgentApproval(approval.id, 'approve')
  expect(await call('tavra_use_credential', { operationHandle })).toMatchObject({
    status: 'succeeded',
    output: { used: true, kind: 'login', origin: SITE },
    receipt: { grantId: grant.id, plaintextDisclosed: false },
  })
  await page.getByText('Welcome back').waitFor()
  const { username, password } = SECRETS
  // A list of exactly one entry shows that the form was sent once, with username before password
  // in the encoded body.
  expect(signIns).toEqual([String(new URLSearchParams({ username, password }))])
  expect(await call('tavra_recent_activity')).toMatchObject({ executionReceipts: [{ grantId: grant.id }] })
  expect(await call('tavra_revoke_access', { grantId: grant.id })).toMatchObject({ grant: { status: 'revoked' } })
  await browser.close()
  // Runs last, so the answers of every tool call above are in the list, including those about
  // activity and revoking.
  for (const secret of Object.values(SECRETS)) expect(JSON.stringify(answers)).not.toContain(secret)
})

/*
 * Plays a whole login use, from an AI app down to a filled sign-in form. An MCP client starts the
 * native host that was installed under a temporary home, and the host's requests come out in the
 * browser extension. The test answers the extension's messages itself and passes requests on to an
 * unlocked companion. The companion needs the owner's approval before it calls back to fill the
 * page. That callback shares `page`, `isFilling` and `letFill` with the test, which must set them
 * before a use begins.
 */
import { execFile } from 'node:child_process'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { Client } from '@modelcontextprotocol/client'
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio'
import { dispatchTavraBridgeRequest, tavraBridgeHello } from '@orvane-tavra/tavra-mcp/bridge'
import type { UseCredentialResult } from '@orvane-tavra/tavra-mcp/tools'
import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { aGrant } from '../apps/server/src/agents/test/records.ts'
import { freePort } from '../apps/server/test/free-port.ts'
import { startBrowserWithExtension, writeExtension } from './support/a-companion-extension.ts'
import { anOwner, openSite, SECRETS, SITE } from './support/an-owner.ts'
import { anUnlockedCompanion } from './support/an-unlocked-companion.ts'
import { type RunningVault, startVault } from './support/running-vault.ts'

const AGENT = 'claude-desktop-orvane-tavra'
const PURPOSE = 'Read the invoices'
const COMMANDS = join(import.meta.dirname, '../apps/mcp-native-host/bin')

let vault: RunningVault
let home: string
beforeAll(async () => {
  vault = await startVault()
  home = await mkdtemp(join(tmpdir(), 'owner-'))
})
afterAll(async () => {
  await vault.stop()
  await rm(home, { recursive: true, force: true, maxRetries: 5 })
})

/** Runs one of the native host's commands as the owner does. */
async function run(command: string, ...args: string[]) {
  // HOME points into the temporary folder, so the commands read and write settings there and not
  // in the home of whoever runs the tests.
  const env = { ...process.env, HOME: home }
  // execFile rejects when a command exits with an error, and puts its stdout on the error. The
  // poll of `doctor` relies on that.
  const { stdout } = await promisify(execFile)(process.execPath, [join(COMMANDS, `${command}.ts`), ...args], { env })
  return stdout
}

/** The AI app, which starts what its own settings name. */
async function connectClaudeDesktop() {
  // Needs `install-host` to have run, because the entry looked up below is the one it adds.
  const settings = await readFile(join(home, '.config/Claude/claude_desktop_config.json'), 'utf8')
  const { command, args } = JSON.parse(settings).mcpServers['orvane-tavra']
  const client = new Client({ name: 'Claude Desktop', version: '1' }, { versionNegotiation: { mode: 'auto' } })
  await client.connect(new StdioClientTransport({ command, args, env: { HOME: home, PATH: '/usr/bin:/bin' } }))
  return client
}

it('lets an AI app on the owner’s computer use a login that it never sees', async () => {
  const port = String(await freePort())
  const extension = await writeExtension(home)
  // writeFile makes no parent folders, so the one for Claude has to be there first.
  for (const folder of ['.config/chromium', '.config/Claude']) await mkdir(join(home, folder), { recursive: true })
  // A setting and a server of the owner's own. Both must still be there after the uninstall at the
  // end.
  const mySettings = { theme: 'dark', mcpServers: { weather: { command: 'weather' } } }
  await writeFile(join(home, '.config/Claude/claude_desktop_config.json'), JSON.stringify(mySettings))
  const installed = await run('install-host', `--port=${port}`, `--extension-id=${extension.id}`, '--claude-desktop')
  expect(installed).toContain('Orvane Tavra MCP native host installed.')

  const owner = await anOwner(vault)
  let page: Page
  let isFilling: () => void
  let letFill = Promise.resolve()
  const companion = await anUnlockedCompanion(vault, owner, AGENT, async ({ username, password }, origin) => {
    // Compared right before typing, because the tab may have moved on since the use was asked for.
    if (new URL(page.url()).origin !== origin) throw new Error('the tab shows another site')
    isFilling()
    // Already resolved for the first use, so filling goes straight on. For the second use the test
    // puts in a promise that stays pending.
    await letFill
    await page.getByLabel('Username').fill(username)
    await page.getByLabel('Password').fill(password)
    await page.getByRole('button', { name: 'Sign in' }).click()
  })
  const answers: object[] = []
  const agents = ['chatgpt-orvane-tavra', 'codex-orvane-tavra', 'claude-orvane-tavra', AGENT]
  const ready = { kind: 'orvane-tavra-mcp-extension-ready', version: 1, allowedAgentIds: agents }
  const browser = await startBrowserWithExtension(home, extension, ready, async (message) => {
    if (message.kind !== 'orvane-tavra-mcp-request') return tavraBridgeHello({ agentIds: agents, unlocked: true })
    const answer = await dispatchTavraBridgeRequest(companion.service, message)
    answers.push(answer)
    return answer
  })
  page = await browser.context.newPage()
  const signIns = await openSite(page)

  // `doctor` can fail until the extension has connected. The catch turns such a failure into its
  // printed text, so the poll tries again instead of ending the test.
  await expect.poll(() => run('doctor').catch(({ stdout }) => stdout)).toContain('Everything is connected.')
  const target = { type: 'item', id: owner.loginId } as const
  const grant = aGrant({
    ownerUserId: owner.accountId,
    agentId: AGENT,
    target,
    purpose: PURPOSE,
    approvalMode: 'per_use',
  })
  await owner.api.putAgentGrant(grant)

  const app = await connectClaudeDesktop()
  const use = async (args: Record<string, string>) => {
    const { structuredContent, content } = await app.callTool({ name: 'tavra_use_credential', arguments: args })
    // An answer without structured content falls back to its plain content. The check for the lost
    // use therefore searches the whole answer as text.
    return (structuredContent ?? content) as UseCredentialResult
  }
  /** Asks for the login, and has the owner approve it. */
  const askAndApprove = async () => {
    // The first call names grant and item and yields a handle. The login is used in a second call,
    // which carries just that handle.
    const begun = await use({ grantId: grant.id, itemId: owner.loginId })
    if (begun.status !== 'awaiting_approval') throw new Error(JSON.stringify(begun))
    await owner.api.decideAgentApproval(begun.approval.id, 'approve')
    return { operationHandle: begun.operationHandle }
  }
  isFilling = () => {}
  expect(await use(await askAndApprove())).toMatchObject({
    status: 'succeeded',
    output: { used: true, kind: 'login', origin: SITE },
    receipt: { grantId: grant.id, plaintextDisclosed: false },
  })
  await page.getByText('Welcome back').waitFor()
  const { username, password } = SECRETS
  // One entry means one sign-in. The form arrives URL-encoded, so the expected text is built with
  // the same encoding and field order.
  expect(signIns).toEqual([String(new URLSearchParams({ username, password }))])

  // The browser dies while it fills the login in a second time.
  const approved = await askAndApprove()
  // Resolves once the callback has begun, so the browser is closed in the middle of a use and not
  // before it.
  const filling = new Promise<void>((resolve) => {
    isFilling = resolve
  })
  letFill = new Promise(() => {})
  // Not awaited yet: this call can't finish while the filling hangs.
  const lost = use(approved)
  await filling
  await browser.close()
  expect(JSON.stringify(await lost)).toContain('USE_RESULT_UNKNOWN')
  // The second use is on record as started, and useOrdinal is 2 because the first one succeeded
  // above.
  const [event] = await owner.api.listAgentAudit(1)
  expect(event).toMatchObject({ grantId: grant.id, eventType: 'execution.started', useOrdinal: 2 })
  await app.close()

  // Finding the purpose shows that these texts do hold the requests. Without it, an empty text
  // would pass the search for secrets.
  for (const text of [JSON.stringify(answers), vault.written()]) {
    expect(text).toContain(PURPOSE)
    for (const secret of Object.values(SECRETS)) expect(text).not.toContain(secret)
  }

  await run('install-host', '--uninstall')
  const settings = JSON.parse(await readFile(join(home, '.config/Claude/claude_desktop_config.json'), 'utf8'))
  expect(settings).toMatchObject(mySettings)
})

/**
 * Sets up one AI app in a single run: the native host, the app's own settings, and a look at whether it all works.
 *
 * Where a step fails, what the earlier ones did stays. The next run repeats them all and repairs what is missing.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { claudeArguments, claudeCodeEntry, claudeCommand } from '../../../../packages/local-agents/src/ai-apps/claude-code.ts'
import { writeDesktopConfig } from '../../../../packages/local-agents/src/ai-apps/claude-desktop-config.ts'
import { type CodexServer, UnsafeCodexConfigError, writeCodexConfig } from '../../../../packages/local-agents/src/ai-apps/codex-config.ts'
import { endpointUrl } from '../config/native-host-config.ts'
import { type DoctorResult, runDoctor } from '../doctor/doctor.ts'
import { claudeDesktopServer } from '../install/claude-desktop-setup.ts'
import { type InstalledNativeHost, installNativeHost } from '../install/install-native-host.ts'
import { assertOwnHome } from '../install/own-home.ts'
import { AGENTS, type AgentKey, isAgentKey } from './agents.ts'
import { persistDownloadedBundle } from './downloaded-connector.ts'

/** Returns what people read afterwards. `entryPath` is the running connector, which the launch scripts will run too. */
export async function connectAgent(agentKey: string | undefined, entryPath: string): Promise<string> {
  if (!isAgentKey(agentKey)) throw new Error(`Usage: tavra-connect <${Object.keys(AGENTS).join('|')}>`)
  const { id, name } = AGENTS[agentKey]
  await assertOwnHome()
  const installed = await installNativeHost({
    argv: [`--client-id=${id}`],
    writeOutput: false,
    bundledEntry: await persistDownloadedBundle(entryPath),
  })
  const stepForPerson = await SET_UP[agentKey](installed)
  if (stepForPerson !== null) return stepForPerson

  const result = await runDoctor({ config: installed.config, clientIds: [id] })
  return result.ok ? `Connected: ${name}` : firstNextStep(result)
}

/** Change an app's own settings. Each returns what the person has to do instead, or null when it is done. */
const SET_UP: Readonly<Record<AgentKey, (installed: InstalledNativeHost) => Promise<string | null>>> = {
  'claude-code': setUpClaudeCode,
  codex: ({ config, codexHeadersPath }) =>
    setUpCodex({ id: AGENTS.codex.id, url: endpointUrl(config.port), headersHelper: codexHeadersPath! }),
  'claude-desktop': async ({ config, claudeDesktopBridgePath }) => {
    await writeDesktopConfig(claudeDesktopServer(claudeDesktopBridgePath!, config.port))
    return null
  },
}

async function setUpClaudeCode({ config, claudeHeadersPath }: InstalledNativeHost): Promise<string | null> {
  const { id } = AGENTS['claude-code']
  const entry = claudeCodeEntry(endpointUrl(config.port), claudeHeadersPath!)
  let status: unknown
  try {
    const claude = spawn('claude', claudeArguments(id, entry), { stdio: 'ignore', windowsHide: true })
    ;[status] = await once(claude, 'exit')
  } catch {
    // There is no such program, or it is one that only a shell can start, as usual on Windows.
    return claudeCommand(id, entry)
  }
  if (status !== 0) throw new Error('Claude Code could not save the Orvane Tavra connection. Run this command again.')
  return null
}

async function setUpCodex(server: CodexServer): Promise<string | null> {
  try {
    await writeCodexConfig(server)
    return null
  } catch (error) {
    if (error instanceof UnsafeCodexConfigError) return `Paste this block into your Codex config:\n${error.block}`
    throw error
  }
}

/** Turns the first thing that the doctor found wrong into advice. */
export function firstNextStep(result: DoctorResult): string {
  if (!('error' in result)) {
    if (!result.registration.ok) return 'Run this command again to repair the browser connection.'
    const failed = result.clients.flatMap(({ checks }) => checks).find(({ ok }) => !ok)
    if (failed?.name === 'extension_session' && /locked/i.test(failed.detail)) {
      return 'Unlock Orvane Tavra, then run this again.'
    }
    if (failed) return 'Turn on AI access in the Orvane Tavra extension, then run this again.'
  }
  return 'Run this command again to check the connection.'
}

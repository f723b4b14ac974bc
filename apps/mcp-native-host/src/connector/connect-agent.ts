/**
 * Sets up one AI app in a single run: the native host, the app's own settings, and a look at whether it all works.
 *
 * Where a step fails, what the earlier ones did stays. The next run repeats them all and repairs what is missing.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { isLocalAgentKey, LOCAL_AGENTS, type LocalAgentKey } from '@orvane-tavra/local-agents/agent-ids'
import {
  claudeArguments,
  claudeCodeEntry,
  claudeCommands,
  claudeDesktopConfigPath,
  claudeRemovalArguments,
  codexConfigPath,
  headersCommand,
  UnsafeCodexConfigError,
  writeCodexConfig,
  writeDesktopConfig,
} from '@orvane-tavra/local-agents/ai-apps'
import { endpointUrl } from '../config/native-host-config.ts'
import { type DoctorResult, runDoctor } from '../doctor/doctor.ts'
import { claudeDesktopServer } from '../install/claude-desktop-setup.ts'
import { type InstalledNativeHost, installNativeHost } from '../install/install-native-host.ts'
import { assertOwnHome } from '../install/own-home.ts'
import type { SystemUser } from '../system-user.ts'
import { persistDownloadedBundle } from './downloaded-connector.ts'

/** Returns what people read afterwards. `entryPath` is the running connector, which the launch scripts will run too. */
export async function connectAgent(agentKey: string | undefined, entryPath: string, user: SystemUser): Promise<string> {
  if (!isLocalAgentKey(agentKey)) throw new Error(`Usage: tavra-connect <${Object.keys(LOCAL_AGENTS).join('|')}>`)
  const { id, name } = LOCAL_AGENTS[agentKey]
  await assertOwnHome(user.home)
  const installed = await installNativeHost({
    argv: [`--client-id=${id}`],
    user,
    writeOutput: false,
    bundledEntry: await persistDownloadedBundle(entryPath, user.home),
  })
  const stepForPerson = await SET_UP[agentKey](installed, user)
  if (stepForPerson !== null) return stepForPerson

  const result = await runDoctor({ user, config: installed.config, clientIds: [id] })
  return result.ok ? `Connected: ${name}` : firstNextStep(result)
}

/** Changes an app's own settings. Returns what the person has to do instead, or null when it is done. */
type SetUp = (installed: InstalledNativeHost, user: SystemUser) => Promise<string | null>

const SET_UP: Readonly<Record<LocalAgentKey, SetUp>> = {
  'claude-code': setUpClaudeCode,
  codex: setUpCodex,
  'claude-desktop': async ({ config, claudeDesktopBridgePath }, { home, env }) => {
    const server = claudeDesktopServer(claudeDesktopBridgePath!, config.port)
    await writeDesktopConfig(server, claudeDesktopConfigPath(process.platform, env, home))
    return null
  },
}

async function setUpClaudeCode(
  { config, claudeHeadersPath }: InstalledNativeHost,
  { env }: SystemUser,
): Promise<string | null> {
  const { id } = LOCAL_AGENTS['claude-code']
  const url = endpointUrl(config.port)
  const entry = claudeCodeEntry(url, headersCommand(claudeHeadersPath!, url))
  let status: unknown
  try {
    // Fails where there is no earlier entry.
    await runClaude(claudeRemovalArguments(id), env)
    status = await runClaude(claudeArguments(id, entry), env)
  } catch {
    // There is no such program, or it is one that only a shell can start, as usual on Windows.
    return claudeCommands(id, entry)
  }
  if (status !== 0) throw new Error('Claude Code could not save the Orvane Tavra connection. Run this command again.')
  return null
}

async function runClaude(args: readonly string[], env: NodeJS.ProcessEnv): Promise<unknown> {
  const [status] = await once(spawn('claude', args, { env, stdio: 'ignore', windowsHide: true }), 'exit')
  return status
}

async function setUpCodex(
  { config, codexHeadersPath }: InstalledNativeHost,
  { home }: SystemUser,
): Promise<string | null> {
  const { id } = LOCAL_AGENTS.codex
  const url = endpointUrl(config.port)
  const server = { id, url, headersHelper: headersCommand(codexHeadersPath!, url) }
  try {
    await writeCodexConfig(server, codexConfigPath(home))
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

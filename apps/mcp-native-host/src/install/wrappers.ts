/** The launch scripts that the installer writes: one for the browsers, and one for each AI app that needs a program. */
import { chmod, mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { AgentId } from '@orvane-tavra/local-agents/agent-ids'
import { launchScript, launchScriptName } from '@orvane-tavra/local-agents/launch-scripts'
import type { SystemUser } from '../system-user.ts'
import { isBuiltIn } from './installer-options.ts'
import { type Program, programArguments } from './programs.ts'

interface Wrapper {
  name: string
  program: Program
  args?: string[]
}

/** The desktop app's runtime takes a script only while this is set, and would open another window otherwise. */
const RUN_AS_SCRIPT = 'ELECTRON_RUN_AS_NODE'

const HOST: Wrapper = { name: 'orvane-tavra-mcp-host', program: 'native-host' }

const BUILT_IN: Readonly<Record<string, Wrapper>> = {
  [AgentId.CODEX]: { name: 'orvane-tavra-codex-headers', program: 'codex-headers' },
  [AgentId.CLAUDE]: { name: 'orvane-tavra-claude-headers', program: 'claude-headers' },
  [AgentId.CLAUDE_DESKTOP]: { name: 'orvane-tavra-claude-desktop-bridge', program: 'claude-desktop-bridge' },
}

export interface WrapperPaths {
  /** What browsers start. */
  host: string
  /** What AI apps start, by agent. Not every agent needs a script. */
  agents: ReadonlyMap<string, string>
}

/** Writes the scripts. They run the programs of this folder, or the single-file connector `bundledEntry` if there is one. */
export async function writeWrappers(
  user: SystemUser,
  clientIds: readonly string[],
  bundledEntry?: string,
): Promise<WrapperPaths> {
  const host = await writeWrapper(user, HOST, bundledEntry)
  const agents = new Map<string, string>()
  for (const clientId of clientIds) {
    const wrapper = isBuiltIn(clientId) ? BUILT_IN[clientId] : customWrapper(clientId)
    if (wrapper) agents.set(clientId, await writeWrapper(user, wrapper, bundledEntry))
  }
  return { host, agents }
}

export function customWrapperPath(home: string, clientId: string): string {
  return pathOf(home, customWrapper(clientId))
}

function customWrapper(clientId: string): Wrapper {
  return {
    name: `orvane-tavra-agent-${clientId}-headers`,
    program: 'client-headers',
    args: [`--client-id=${clientId}`],
  }
}

async function writeWrapper(
  { home, env }: SystemUser,
  wrapper: Wrapper,
  bundledEntry: string | undefined,
): Promise<string> {
  const path = pathOf(home, wrapper)
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, textOf(wrapper, env, bundledEntry))
  // A file that is there already keeps its mode when it is written, and might not be allowed to run.
  await chmod(path, 0o755)
  return path
}

function textOf({ program, args = [] }: Wrapper, env: NodeJS.ProcessEnv, bundledEntry: string | undefined): string {
  const [file, ...firstArgs] = programArguments(program, bundledEntry)
  return launchScript({
    platform: process.platform,
    runtime: process.execPath,
    runAsScriptSwitch: env[RUN_AS_SCRIPT] ? RUN_AS_SCRIPT : undefined,
    program: file,
    args: [...firstArgs, ...args],
  })
}

function pathOf(home: string, { name }: Wrapper): string {
  return join(home, '.orvane-tavra', 'native-host', launchScriptName(process.platform, name))
}

/**
 * Installs Agent Shield and connects the AI apps of this computer to it.
 *
 * Shield's signed host does the rest, and this app holds no key for agents. Each AI app is enrolled as an agent of its own, so
 * what the owner allows one is of no use to another.
 */
import { win32 } from 'node:path'
import {
  isLocalAgentKey,
  LOCAL_AGENTS,
  type LocalAgentKey,
  SHIELD_HOST_EXE,
  SHIELD_MCP_ARGS,
  SHIELD_RELEASED,
} from '@orvane-tavra/local-agents/agent-ids'
import { type RunProgram, type ServerEntry, WRITE_ENTRY } from './app-entries.ts'
import { type Enrolments, isShieldAgentId } from './enrolments.ts'
import { shieldPipeName } from './shield-pipe-name.ts'

export interface ShieldControllerOptions {
  existsSync: (path: string) => boolean
  readdirSync: (path: string) => string[]
  execFile: RunProgram
  env: NodeJS.ProcessEnv
  /** The packaged app's resources. Without them, there is no installer. */
  resourcesPath?: string
  codexPath: string
  desktopPath: string
  enrolments: Enrolments
  platform?: NodeJS.Platform
  released?: boolean
}

const HOST_EXE_NAME = win32.basename(SHIELD_HOST_EXE)
/** What browsers read before they start the host. */
const NATIVE_HOST_MANIFEST = 'com.orvane.tavra.mcp.json'

export function createShieldController({
  platform = process.platform,
  released = SHIELD_RELEASED,
  env,
  resourcesPath,
  enrolments,
  ...system
}: ShieldControllerOptions) {
  const { existsSync, readdirSync, execFile } = system
  const supported = platform === 'win32'
  const installFolder = shieldInstallDir(env)
  const hostExe = win32.join(installFolder, HOST_EXE_NAME)
  const installer = resourcesPath && win32.join(resourcesPath, 'shield', 'Install-Shield.ps1')
  let ownerSid: string | undefined
  let installing: ReturnType<typeof installNow> | undefined
  /** The last connect of each app. These promises never fail. */
  const connecting = new Map<LocalAgentKey, Promise<unknown>>()

  async function status() {
    if (!supported) return { supported, released, installed: false, running: false, bundled: false }
    const installed = existsSync(hostExe) && existsSync(win32.join(installFolder, NATIVE_HOST_MANIFEST))
    const running = installed && (await isRunning().catch(() => false))
    const bundled = installer !== undefined && existsSync(installer)
    return { supported, released, installed, running, bundled, ...serverEntry() }
  }

  /** Looks for the pipe without opening it: the host would take this app for an agent. */
  async function isRunning() {
    ownerSid ??= ownerSidIn(await execFile('whoami.exe', ['/user', '/fo', 'csv', '/nh']))
    return readdirSync('\\\\.\\pipe\\').includes(shieldPipeName(ownerSid))
  }

  /** Installs once for somebody who clicks twice. */
  function install() {
    installing ??= installNow().finally(() => {
      installing = undefined
    })
    return installing
  }

  async function installNow() {
    if (!supported) throw new Error('Agent Shield is only available on Windows for now.')
    if (!released) throw new Error("Agent Shield isn't released yet.")
    if (!installer || !existsSync(installer)) {
      throw new Error("This Tavra build doesn't include Agent Shield. Reinstall Orvane Tavra.")
    }
    await execFile('where.exe', ['pwsh.exe']).catch(() => {
      throw new Error('Agent Shield needs PowerShell 7. Install it from Microsoft, then try again.')
    })
    const script = elevated(installer)
    const isDone = await execFile('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', script]).then(
      () => true,
      () => false,
    )
    const now = await status()
    // PowerShell can end well although the person has said no.
    if (!isDone || !now.installed) {
      throw new Error("Agent Shield wasn't installed. If Windows asked for permission, choose Yes to install.")
    }
    return now
  }

  /** Connects an app after any earlier call for it, so that two clicks don't make two agents of it. */
  async function connect(agentKey: unknown) {
    if (!isLocalAgentKey(agentKey)) throw new Error('Choose Claude Code, Codex or Claude Desktop.')
    const earlier = connecting.get(agentKey) ?? Promise.resolve()
    const connected = earlier.then(() => connectNow(agentKey))
    connecting.set(
      agentKey,
      connected.catch(() => {}),
    )
    return connected
  }

  async function connectNow(agent: LocalAgentKey) {
    const { installed } = await status()
    if (!supported || !released) throw new Error("Agent Shield isn't available yet.")
    if (!installed) throw new Error('Install Agent Shield first.')
    const known = rememberedAgent(agent)
    const agentId = known ?? (await enrol(agent))
    let detail: string | null
    try {
      detail = await WRITE_ENTRY[agent](serverEntry(agentId), system)
    } catch (error) {
      // No app knows of it, and there can only be a few.
      if (!known) await execFile(hostExe, ['forget-agent', agentId]).catch(() => {})
      throw error
    }
    if (!known) remember(agent, agentId)
    return detail === null ? ({ status: 'connected', agent } as const) : ({ status: 'manual', agent, detail } as const)
  }

  /** Returns the agent that the app is already, unless the host has forgotten it or another app is the same. */
  function rememberedAgent(agent: LocalAgentKey): string | undefined {
    const agentId = enrolments.get(agent)
    if (!agentId || !existsSync(win32.join(installFolder, 'state', 'agents', `${agentId}.json`))) return undefined
    const others = Object.keys(LOCAL_AGENTS).filter((other) => other !== agent)
    return others.some((other) => enrolments.get(other as LocalAgentKey) === agentId) ? undefined : agentId
  }

  async function enrol(agent: LocalAgentKey): Promise<string> {
    const output = await execFile(hostExe, ['enrol-agent', 'mcp', LOCAL_AGENTS[agent].name]).catch(() => {
      throw new Error("Agent Shield couldn't add this app. If 8 apps are already connected, remove one first.")
    })
    const agentId = output.trim()
    if (!isShieldAgentId(agentId)) throw new Error('Agent Shield returned an unexpected agent id.')
    return agentId
  }

  function remember(agent: LocalAgentKey, agentId: string) {
    try {
      enrolments.set(agent, agentId)
    } catch {
      // The app is connected all the same. The next time, it is enrolled again.
    }
  }

  function serverEntry(agentId?: string): ServerEntry {
    return { command: hostExe, args: [...SHIELD_MCP_ARGS, ...(agentId ? ['--agent', agentId] : [])] }
  }

  return { status, install, connect }
}

function shieldInstallDir({ ProgramW6432, ProgramFiles }: NodeJS.ProcessEnv): string {
  const programs = ProgramW6432 || ProgramFiles
  return programs ? win32.join(programs, 'Orvane Tavra', 'Agent Shield') : win32.dirname(SHIELD_HOST_EXE)
}

function ownerSidIn(output: string): string {
  const [, sid] = /"(S-1-5-21-[0-9-]+)"\s*$/m.exec(output) ?? []
  if (!sid) throw new Error('Tavra could not read your Windows account.')
  return sid
}

/**
 * Returns the PowerShell commands that run a script with the rights of an administrator, if the person agrees. The new
 * PowerShell refuses a script that was changed or isn't signed. It gets its arguments as one line, so the path needs quotes of
 * its own.
 */
function elevated(script: string): string {
  const args = ['-NoProfile', '-ExecutionPolicy', 'AllSigned', '-File', `"${script}"`].map(quotePowerShell).join(',')
  const start = `Start-Process -FilePath 'pwsh.exe' -Verb RunAs -Wait -PassThru -ArgumentList @(${args})`
  return `$ErrorActionPreference = 'Stop'; $p = ${start}; exit $p.ExitCode`
}

/** PowerShell takes curly quotes for straight ones. */
function quotePowerShell(text: string): string {
  return `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`
}

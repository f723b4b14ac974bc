/*
 * Runs the shield controller against a Windows computer that exists only in memory: a set of paths
 * is its disk, a list holds its pipes, and a table of functions answers for its programs. Only the
 * config files of Codex and Claude Desktop and the enrolments are real files, in a folder from
 * aFolder. A call to connect goes through the table to the host, which adds a record to the set,
 * and then into the settings of the app, from where agentsOfApps reads the agent ids back. Tests
 * change the returned set, list and table in place, so a change takes effect at the next call.
 * Each test builds a computer of its own and shares none of this state.
 */
import { randomBytes } from 'node:crypto'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parse } from 'smol-toml'
import { expect, it } from 'vitest'
import { aFolder } from '../../../../packages/local-agents/test/a-folder.ts'
import { fileEnrolmentStore } from './enrolments.ts'
import { createShieldController, type ShieldControllerOptions } from './shield-controller.ts'
import { shieldPipeName } from './shield-pipe-name.ts'

/**
 * The status test holds the pipe name that belongs to this very id, written out, so the two can
 * only change together.
 */
const SID = 'S-1-5-21-1-2-3-1001'
/**
 * Lies below ProgramW6432 and not below ProgramFiles, which names another folder in these options.
 * A controller that preferred the latter would find no host.
 */
const FOLDER = 'D:\\Programs\\Orvane Tavra\\Agent Shield'
const HOST = `${FOLDER}\\OrvaneTavra.NativePeerIdentity.exe`
/**
 * The blank and the curly apostrophe are there for the install test: PowerShell takes "’" for a
 * quote mark, so the path must reach it with that character doubled.
 */
const RESOURCES = 'C:\\Users\\Ada O’Hara\\Orvane Tavra\\resources'
const INSTALLER = `${RESOURCES}\\shield\\Install-Shield.ps1`

type Programs = Record<string, (args: readonly string[]) => string | Promise<string>>
/**
 * Node reports a program that it can't find with this code. An error without it stands for a
 * program that ran and failed, and the two lead to different results for Claude Code.
 */
const missing = (program: string) => Object.assign(new Error(`no ${program}`), { code: 'ENOENT' })

/** A Windows computer with Agent Shield on it, and the three apps. */
async function aWindows(over: Partial<ShieldControllerOptions> = {}) {
  const folder = await aFolder()
  const files = new Set([HOST, `${FOLDER}\\com.orvane.tavra.mcp.json`, INSTALLER])
  // The limit in enrol-agent and the pattern in enrolled both look for "\agents\" in these paths,
  // so the three have to agree.
  const recordOf = (agentId: string) => `${FOLDER}\\state\\agents\\${agentId}.json`
  const pipes: string[] = []
  const claude: Record<string, unknown> = {}
  const ran: (readonly string[])[] = []
  const host: Programs = {
    'enrol-agent': ([protocol, name]) => {
      // Eight records are the most that this host takes: with eight in the set, the ninth request
      // is refused.
      if (protocol !== 'mcp' || !name || [...files].filter((file) => file.includes('\\agents\\')).length >= 8) {
        throw new Error('refused')
      }
      // Eight random bytes give the 16 small hex digits that isShieldAgentId asks for. The line
      // break sent after them has to be trimmed before that check, or no id would pass.
      const agentId = `agent-${randomBytes(8).toString('hex')}`
      files.add(recordOf(agentId))
      return `${agentId}\r\n`
    },
    'forget-agent': ([agentId]) => `${files.delete(recordOf(agentId!))}`,
  }
  const programs: Programs = {
    'whoami.exe': () => `"pc\\ada","${SID}"\r\n`,
    'where.exe': () => 'C:\\pwsh.exe',
    'powershell.exe': () => '',
    [HOST]: ([command, ...args]) => host[command!]!(args),
    // The first argument is skipped. Behind the command and the name, an entry to add must come as
    // JSON in fourth place.
    claude: ([, command, name, json]) => {
      // Removing an unknown server fails without ENOENT, so WRITE_ENTRY goes on and adds the
      // entry. A first connection depends on that.
      if (command === 'remove' && !(name! in claude)) throw new Error('no such server')
      if (command === 'remove') delete claude[name!]
      else claude[name!] = JSON.parse(json!)
      return ''
    },
  }
  const options = {
    platform: 'win32',
    released: true,
    env: { ProgramW6432: 'D:\\Programs', ProgramFiles: 'D:\\Programs (x86)' },
    resourcesPath: RESOURCES,
    existsSync: (path) => files.has(path),
    readdirSync: (path) => (path === '\\\\.\\pipe\\' ? pipes : []),
    execFile: async (program, args) => {
      // Noted before the lookup, so that a call to a program that isn't there is on record as
      // well.
      ran.push([program, ...args])
      if (!programs[program]) throw missing(program)
      return programs[program](args)
    },
    codexPath: join(folder, 'config.toml'),
    desktopPath: join(folder, 'claude_desktop_config.json'),
    enrolments: fileEnrolmentStore(join(folder, 'shield-agents.json')),
    ...over,
  } satisfies ShieldControllerOptions
  const shield = createShieldController(options)
  // Reads the ids out of the record paths. Other files, such as the host itself, don't fit the
  // pattern and add nothing.
  const enrolled = () => [...files].flatMap((file) => /\\agents\\(.+)\.json$/.exec(file)?.[1] ?? [])

  /** The agents as which the three apps start the host. */
  async function agentsOfApps() {
    const codex = parse(await readFile(options.codexPath, 'utf8'))
    const desktop = JSON.parse(await readFile(options.desktopPath, 'utf8'))
    // The order is that of APPS, and tests that take the first or second id rely on it.
    const entries = [claude, codex.mcp_servers, desktop.mcpServers].map((servers) => Object(servers)['orvane-tavra'])
    return entries.map(({ command, args }) => {
      expect([command, ...args.slice(0, 3)]).toEqual([HOST, 'launch-agent', 'mcp', '--agent'])
      return args[3]
    })
  }
  return { shield, files, pipes, programs, claude, ran, options, enrolled, agentsOfApps }
}

const APPS = ['claude-code', 'codex', 'claude-desktop'] as const

it('connects three apps, each as an agent of its own, however often somebody clicks', async () => {
  const { shield, enrolled, agentsOfApps, files } = await aWindows()
  // Nine calls start at once, three for each app. Only three agents may come of them, so later
  // clicks have to reuse what the first one enrolled.
  const clicks = [...APPS, ...APPS, ...APPS]
  const connected = await Promise.all(clicks.map((agent) => shield.connect(agent)))
  expect(connected).toEqual(clicks.map((agent) => ({ status: 'connected', agent })))
  expect(new Set(enrolled()).size).toBe(3)
  expect((await agentsOfApps()).toSorted()).toEqual(enrolled().toSorted())

  // The owner has removed an agent in the host.
  const [claude, codex] = await agentsOfApps()
  // Only the host's record goes. The Codex config and the enrolments still name the agent, so
  // connect has to ask the host whether it still exists.
  files.delete(`${FOLDER}\\state\\agents\\${codex}.json`)
  for (const agent of APPS) await shield.connect(agent)
  expect((await agentsOfApps())[0]).toBe(claude)
  expect((await agentsOfApps()).toSorted()).toEqual(enrolled().toSorted())
})

it('makes new agents of two apps that are remembered as one', async () => {
  const { shield, options, enrolled, agentsOfApps } = await aWindows()
  for (const agent of APPS) await shield.connect(agent)
  // Now two apps share one id, which is valid in form and known to the host. Only a comparison
  // between the apps can reveal it.
  options.enrolments.set('codex', options.enrolments.get('claude-code')!)
  for (const agent of APPS) await shield.connect(agent)
  expect(new Set(await agentsOfApps()).size).toBe(3)
  // Not an exact match, because the agent that Codex had at first may still be enrolled.
  expect(enrolled()).toEqual(expect.arrayContaining(await agentsOfApps()))
})

it('says what to run or paste where it can’t change an app’s settings itself', async () => {
  const { shield, options, programs, enrolled } = await aWindows()
  delete programs.claude
  const first = await shield.connect('claude-code')
  const [agentId] = enrolled()
  expect(first).toEqual({
    ...{ status: 'manual', agent: 'claude-code' },
    detail: `claude mcp remove orvane-tavra --scope user\nclaude mcp add orvane-tavra --scope user "--" "${HOST}" launch-agent mcp --agent ${agentId}`,
  })
  // It is the same agent when the person asks again.
  expect(await shield.connect('claude-code')).toEqual(first)

  // WRITE_ENTRY turns an UnsafeCodexConfigError into a block to paste, and a string over several
  // lines is enough to cause one. The block must be valid TOML by itself.
  await writeFile(options.codexPath, 'notes = """\nmine\n"""\n')
  const { status, detail } = await shield.connect('codex')
  expect(status).toBe('manual')
  expect(parse(detail!).mcp_servers).toMatchObject({ 'orvane-tavra': { command: HOST } })
})

it.each(['100%', '$(calc)', '`calc`', '“calc”', 'Tavra!'])(
  'gives no line to paste where a shell would change it: %s',
  async (name) => {
    // Without ProgramW6432 the folder comes from ProgramFiles, which carries the odd character
    // into the command. The set has no files there, so existsSync says yes to all paths.
    const { shield, programs, enrolled } = await aWindows({
      existsSync: () => true,
      env: { ProgramFiles: `D:\\${name}` },
    })
    programs[`D:\\${name}\\Orvane Tavra\\Agent Shield\\OrvaneTavra.NativePeerIdentity.exe`] = programs[HOST]!
    delete programs.claude
    await expect(shield.connect('claude-code')).rejects.toThrow("Claude Code couldn't save the connection. Try again.")
    // The host had already made an agent when the line was refused, so it has to be forgotten
    // again.
    expect(enrolled()).toEqual([])
  },
)

it('leaves no agent behind that no app knows', async () => {
  const { shield, options, programs, enrolled } = await aWindows()
  programs.claude = () => Promise.reject(new Error('failed'))
  // Valid JSON, but a list has no place for servers, so the config can't be written.
  await writeFile(options.desktopPath, '[]')
  await expect(shield.connect('claude-code')).rejects.toThrow("Claude Code couldn't save the connection. Try again.")
  await expect(shield.connect('claude-desktop')).rejects.toThrow("couldn't update your Claude Desktop config.")
  expect(enrolled()).toEqual([])
})

it.each<[string, string | null, string]>([
  ['fails', null, "Agent Shield couldn't add this app. If 8 apps are already connected, remove one first."],
  ['answers in capitals', 'agent-0123456789ABCDEF', 'Agent Shield returned an unexpected agent id.'],
  ['answers too shortly', 'agent-0123456789abcde', 'Agent Shield returned an unexpected agent id.'],
])('connects nothing when the host %s', async (_what, output, refusal) => {
  const { shield, programs, claude } = await aWindows()
  // Answers all commands of the host alike. The bad ids miss the form by little: one has 16 digits
  // with capitals, the other only 15.
  programs[HOST] = () => output ?? Promise.reject(new Error('failed'))
  await expect(shield.connect('claude-code')).rejects.toThrow(refusal)
  expect(claude).toEqual({})
})

it('tells whether the host is installed and serves this person', async () => {
  const { shield, files, pipes } = await aWindows()
  const all = { supported: true, released: true, installed: true, running: false, bundled: true }
  const entry = { command: HOST, args: ['launch-agent', 'mcp'] }
  // The pipe of another person on the same computer must not count as running for this one.
  pipes.push(shieldPipeName('S-1-5-21-9'))
  expect(await shield.status()).toEqual({ ...all, ...entry })
  pipes.push('OrvaneTavra.Agent.Codex.c169ebe52e9c0ba4')
  expect(shieldPipeName(SID)).toBe(pipes[1])
  expect(await shield.status()).toEqual({ ...all, ...entry, running: true })
  // The pipe is still listed, yet without the program nothing counts as running.
  files.delete(HOST)
  expect(await shield.status()).toMatchObject({ installed: false, running: false })
})

it('installs with the rights of an administrator', async () => {
  const { shield, ran } = await aWindows()
  const installed = await Promise.all([shield.install(), shield.install()])
  expect(installed).toMatchObject([{ installed: true }, { installed: true }])
  // Somebody has clicked twice, and is asked once.
  const scripts = ran.filter(([program]) => program === 'powershell.exe').map((args) => args.at(-1))
  // Start-Process joins its arguments with blanks, so the path needs double quotes inside the
  // single ones to stay in one piece.
  expect(scripts).toEqual([
    `$ErrorActionPreference = 'Stop'; $p = Start-Process -FilePath 'pwsh.exe' -Verb RunAs -Wait -PassThru -ArgumentList @('-NoProfile','-ExecutionPolicy','AllSigned','-File','"${INSTALLER.replace('’', '’’')}"'); exit $p.ExitCode`,
  ])
})

type Windows = Awaited<ReturnType<typeof aWindows>>
/**
 * Both cases end alike: powershell.exe can't be run, or it ends well and the host still isn't on
 * the disk. A good exit alone proves no installation.
 */
const DECLINED = "Agent Shield wasn't installed. If Windows asked for permission, choose Yes to install."
it.each<[string, Partial<ShieldControllerOptions>, ((windows: Windows) => void) | null, string]>([
  ['another system', { platform: 'linux' }, null, 'Agent Shield is only available on Windows for now.'],
  ['no release', { released: false }, null, "Agent Shield isn't released yet."],
  [
    'no installer',
    { resourcesPath: undefined },
    null,
    "This Tavra build doesn't include Agent Shield. Reinstall Orvane Tavra.",
  ],
  [
    'no PowerShell 7',
    {},
    ({ programs }) => delete programs['where.exe'],
    'Agent Shield needs PowerShell 7. Install it from Microsoft, then try again.',
  ],
  ['a failure', {}, ({ programs }) => delete programs['powershell.exe'], DECLINED],
  ['a person who says no', {}, ({ files }) => files.delete(HOST), DECLINED],
])('doesn’t take %s for an installation', async (_what, over, change, refusal) => {
  const windows = await aWindows(over)
  change?.(windows)
  // An Error object compares the whole message, where a string would be content with a part of it.
  await expect(windows.shield.install()).rejects.toThrow(new Error(refusal))
})

// "toString" is found on any plain object through its prototype, so a mere lookup in a table of
// apps would let it pass.
it.each<[string, Partial<ShieldControllerOptions>, unknown, string]>([
  ['an unknown app', {}, 'toString', 'Choose Claude Code, Codex or Claude Desktop.'],
  ['an app on another system', { platform: 'darwin' }, 'codex', "Agent Shield isn't available yet."],
  ['an app before the release', { released: false }, 'codex', "Agent Shield isn't available yet."],
  ['an app without Shield', { existsSync: () => false }, 'codex', 'Install Agent Shield first.'],
])('doesn’t connect %s', async (_what, over, agentKey, refusal) => {
  const { shield, ran } = await aWindows(over)
  await expect(shield.connect(agentKey)).rejects.toThrow(new Error(refusal))
  // The refusal has to come before the host is run at all, or an agent could be left over.
  expect(ran.filter(([program]) => program === HOST)).toEqual([])
})

/*
 * Installs the native host into a home folder of its own for each test and checks what is left on
 * disk, what is printed and whether the installed scripts run. Most tests call the installer in
 * this process and look at what it returns; those about printed text or the exit status start the
 * real command. Neither way is told the folder, so a test calls aHome() before it installs. Many
 * tests compare snapshots of the whole folder from before and after, so that an unexpected file,
 * mode or content fails them too.
 */
import { execFile, spawn } from 'node:child_process'
import { chmod, mkdir, readdir, readFile, stat, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { expect, it, onTestFinished, vi } from 'vitest'
import { freePort } from '../../../server/test/free-port.ts'
import { aHome, thisUser } from '../../test/a-home.ts'
import { CHROME_WEB_STORE_EXTENSION_ID, resolveExtensionIds } from './extension-ids.ts'
import { installNativeHost } from './install-native-host.ts'
import { registerNativeHost } from './registration.ts'

/**
 * The promise resolves with both output streams. It rejects when the program exits with another
 * status than 0, and the error then carries code, stdout and stderr.
 */
const run = promisify(execFile)
const PROGRAM = join(import.meta.dirname, '../../bin/install-host.ts')

/**
 * The order matters: tests compare it with the returned client ids, the keys of the written
 * configuration and the printed list.
 */
const BUILT_IN = ['chatgpt-orvane-tavra', 'codex-orvane-tavra', 'claude-orvane-tavra', 'claude-desktop-orvane-tavra']
/**
 * The token cases below keep one of 40 characters and replace one of 31. None of these letters is
 * a hex digit, so a kept token can't pass for a newly made one.
 */
const [GOOD, OTHER, SHORT] = ['g'.repeat(40), 'o'.repeat(40), 's'.repeat(31)]
const EXTENSION = 'c'.repeat(32)

/**
 * Asks for thisUser() at each run rather than once at load, so that the home folder and the
 * environment that a test has just set up are the ones in use.
 */
const install = (...argv: string[]) => installNativeHost({ argv, user: thisUser(), writeOutput: false })

/** Runs the command, and returns what it prints. */
async function printed(...argv: string[]) {
  // A failed run rejects here, so a test that gets text back also knows that the command
  // succeeded. Standard error comes after all of standard output, whatever the order of printing
  // was.
  const { stdout, stderr } = await run(process.execPath, [PROGRAM, ...argv])
  return stdout + stderr
}

/** Everything in the home folder: paths, modes and contents. */
async function contentsOf(home: string) {
  const files: Record<string, string> = {}
  // Folders and symbolic links are passed over: a link's target is never read, and an added empty
  // folder doesn't make two snapshots differ.
  for (const entry of await readdir(home, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue
    const path = join(entry.parentPath, entry.name)
    // The key is the path below the home folder, without a leading slash. The value starts with
    // the permission bits in octal and a space, as in "600 Bearer ...", so a changed mode alone
    // makes two snapshots unequal.
    files[path.slice(home.length + 1)] =
      `${((await stat(path)).mode & 0o777).toString(8)} ${await readFile(path, 'utf8')}`
  }
  return files
}

async function aConfig(home: string, config: unknown) {
  // A string is written as it stands, which lets a test store broken JSON or a byte order mark.
  // Anything else is serialized.
  const path = join(home, '.orvane-tavra/mcp.json')
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, typeof config === 'string' ? config : JSON.stringify(config))
  return path
}

/** Starts the host as the browser does, until the test ends. Returns the first line in which it says how that went. */
async function startHost(wrapperPath: string) {
  // The browser passes the caller's origin as an argument, and the host refuses one that its
  // configuration doesn't allow. The store's id works because every install adds it.
  const host = spawn(wrapperPath, [`chrome-extension://${CHROME_WEB_STORE_EXTENSION_ID}/`])
  // Nothing closes the host's standard input, which is what would normally end it, so it has to be
  // killed.
  onTestFinished(() => void host.kill())
  return new Promise<string>((resolve) => {
    let text = ''
    host.stderr.on('data', (chunk) => {
      text += chunk
      // Output may arrive in pieces, so this waits for a whole line. A failure to start is
      // reported on standard error as well and reaches the caller as text that doesn't match. A
      // host that prints nothing leaves the promise open until the test times out.
      if (text.includes('\n')) resolve(text)
    })
  })
}

it('sets up a home folder with two browsers: the host starts, and each AI app gets its own token', async () => {
  const home = await aHome()
  // On Linux a browser counts as installed when its profile folder exists. The expected names
  // below follow the order of the browser table, Brave before Chromium, and not the order in which
  // the folders are made.
  await mkdir(join(home, '.config/chromium'), { recursive: true })
  await mkdir(join(home, '.config/BraveSoftware/Brave-Browser'), { recursive: true })
  const port = await freePort()

  const installed = await install(`--port=${port}`, '--add-client=my-agent', '--name=My agent')

  const files = await contentsOf(home)
  const manifest = '.config/chromium/NativeMessagingHosts/com.orvane.tavra.mcp.json'
  expect(installed.registration.browsers).toEqual(['Brave', 'Chromium'])
  expect(installed.registration.manifests).toContain(join(home, manifest))
  // Drops the three digits of the mode and the space that contentsOf puts in front.
  expect(JSON.parse(files[manifest]?.slice(4) ?? '')).toMatchObject({
    path: installed.wrapperPath,
    allowed_origins: [`chrome-extension://${CHROME_WEB_STORE_EXTENSION_ID}/`],
  })
  expect(installed.clientIds).toEqual([...BUILT_IN, 'my-agent'])
  // Reaching this line takes a wrapper that can be executed, a configuration that the host accepts
  // and an origin that it allows, so it tests the written files together.
  expect(await startHost(installed.wrapperPath)).toBe(`Orvane Tavra MCP listening on http://127.0.0.1:${port}/mcp\n`)

  const helpers = [
    ['codex-orvane-tavra', installed.codexHeadersPath],
    ['claude-orvane-tavra', installed.claudeHeadersPath],
    ['my-agent', join(dirname(installed.wrapperPath), 'orvane-tavra-agent-my-agent-headers')],
  ] as const
  // The configuration, the private file and the output of the helper script must all hold the same
  // token. A helper path that is missing becomes an empty command, which fails the test.
  for (const [clientId, helper] of helpers) {
    const { token } = installed.config.clients[clientId] ?? {}
    expect(token).toMatch(/^[0-9a-f]{64}$/)
    expect(files[`.orvane-tavra/mcp-authorization-${clientId}.txt`]).toBe(`600 Bearer ${token}\n`)
    expect(JSON.parse((await run(helper ?? '')).stdout)).toEqual({ Authorization: `Bearer ${token}` })
  }
})

it('a second run changes nothing, and neither does one for a single agent', async () => {
  const home = await aHome()
  const { wrapperPath } = await install('--add-client=my-agent', '--name=My agent', `--extension-id=${EXTENSION}`)
  const before = await contentsOf(home)

  // Without options, the added agent, its name and the extra extension id can only come from the
  // earlier configuration.
  await install()
  await install('--client-id=codex-orvane-tavra')
  expect(await contentsOf(home)).toEqual(before)

  // Writing over an existing file leaves its mode alone, so the installer has to set the mode even
  // when the content is already right. Without that, the browser could no longer start the
  // wrapper.
  await chmod(wrapperPath, 0o600)
  await install()
  expect(await contentsOf(home)).toEqual(before)
})

it('another app that registers the host shuts out no extension of the owner', async () => {
  const home = await aHome()
  const { registration } = await install(`--extension-id=${EXTENSION}`)
  // Called with no sources, resolveExtensionIds returns the store's id alone. The manifest's path
  // moves to the app that registered last, while the origins must still include the owner's
  // extension.
  await registerNativeHost({ ...thisUser(), hostPath: join(home, 'app'), extensionIds: resolveExtensionIds({}) })
  expect(JSON.parse(await readFile(registration.manifests[0]!, 'utf8'))).toMatchObject({
    path: join(home, 'app'),
    allowed_origins: [CHROME_WEB_STORE_EXTENSION_ID, EXTENSION].map((id) => `chrome-extension://${id}/`),
  })
})

// A stored port of 80 is quietly replaced, whereas --port=80 on the command line is an error, as
// the refusals below show.
it.each([
  ['the port of before stays', 9123, [], 9123],
  ['a port that the host would refuse gives way to the usual one', 80, [], 8113],
  ['a port that is asked for wins', 9123, ['--port=9124'], 9124],
])('%s', async (_what, earlier, argv, port) => {
  const home = await aHome()
  await aConfig(home, { extensionIds: [], port: earlier, clients: {} })
  expect((await install(...argv)).config.port).toBe(port)
})

it('the file that programs are told to read in its place stays as it is', async () => {
  const home = await aHome()
  // Has to be set before install is called, since the user's environment is taken at that moment.
  vi.stubEnv('ORVANE_TAVRA_MCP_CONFIG', join(home, 'another.json'))
  onTestFinished(() => void vi.unstubAllEnvs())
  expect((await install('--port=9123')).config.port).toBe(9123)
  expect(await readdir(home)).not.toContain('another.json')
})

/**
 * Neither agent is built in. Removing mine would still leave yours, and yet it is refused, because
 * at least one built-in agent has to remain.
 */
const onlyMine = { extensionIds: [EXTENSION], port: 8113, clients: { mine: { token: GOOD }, yours: { token: OTHER } } }
const isolated = { ...onlyMine, nativeSecurityMode: 'isolated' }

// Several rows guard an order or a trap. An empty --add-client is reported before the bad name in
// the configuration. The name constructor exists on every plain object by inheritance, so only own
// entries may count as agents. JSON.parse rejects a leading byte order mark, yet the isolation
// setting behind one must still be honoured rather than the file being replaced as unreadable.
it.each([
  ['--port=80', {}, '--port must be 1024..65535'],
  ['--port=letters', {}, '--port must be 1024..65535'],
  ['--port 9000', {}, /^Unknown option: --port\. There are --port=, /],
  ['--client-id=my-agent', null, 'Orvane Tavra MCP must keep at least one built-in agent'],
  ['--remove-client=mine', onlyMine, 'Orvane Tavra MCP must keep at least one built-in agent'],
  ['--remove-client=mine', { clientId: 'mine', token: GOOD }, 'Orvane Tavra MCP must keep at least one agent'],
  ['--remove-client=codex-orvane-tavra', {}, 'Cannot remove built-in Orvane Tavra agent: codex-orvane-tavra'],
  ['--remove-client=constructor', onlyMine, 'Orvane Tavra agent is not configured: constructor'],
  ['--add-client=My_Agent', {}, '--add-client must match /^[a-z0-9][a-z0-9-]{2,62}$/'],
  ['--add-client=', { clients: { 'a b': {} } }, '--add-client must match /^[a-z0-9][a-z0-9-]{2,62}$/'],
  ['', { clients: { 'a b': {} } }, 'Existing client identity must match /^[a-z0-9][a-z0-9-]{2,62}$/'],
  ['--add-client=one-agent --remove-client=mine', onlyMine, 'Use only one of --add-client or --remove-client'],
  ['--name=Mine', {}, '--name requires --add-client'],
  ['--add-client=my-agent --name=', {}, '--name must contain 1 to 60 printable characters'],
  ['--extension-id=abc', {}, 'Not an extension id: abc (expected 32 letters a-p)'],
  ['', { extensionIds: 'abc' }, 'Existing extensionIds are invalid'],
  [
    '',
    `\uFEFF${JSON.stringify(isolated)}`,
    'Native isolation requires an OS-attested broker; legacy bearer transport is disabled',
  ],
  ['', isolated, 'Native isolation requires an OS-attested broker; legacy bearer transport is disabled'],
])('refuses "%s" with %j before anything is written', async (options, config, message) => {
  // A null configuration means that no file exists at all, which differs from an empty object in a
  // file.
  const home = await aHome()
  if (config) await aConfig(home, config)
  const before = await contentsOf(home)

  // Given a string, toThrow accepts any message that contains it. An Error object asks for the
  // whole message, and the pattern is for the one message that goes on with a list of options.
  await expect(install(...options.split(' ').filter(Boolean))).rejects.toThrow(
    typeof message === 'string' ? new Error(message) : message,
  )

  expect(await contentsOf(home)).toEqual(before)
})

it('the command ends with the reason on one line, and with a failure', async () => {
  await aHome()
  // The exact standard error shows that no stack trace is printed with the reason.
  const failed = { code: 1, stdout: '', stderr: '--port must be 1024..65535\n' }
  await expect(run(process.execPath, [PROGRAM, '--port=80'])).rejects.toMatchObject(failed)
})

// The columns are the entry in the configuration, the text of the token file and the token that
// should survive. A null file is never written, and a null result means that a new token of 64 hex
// digits is expected. The file wins over the configuration, which is asked only when the file is
// gone.
it.each<[string, object | null, string | null, string | null]>([
  ['in its file', {}, `Bearer ${GOOD}\n`, GOOD],
  ['in its file rather than in the configuration', { token: OTHER }, `Bearer ${GOOD}`, GOOD],
  ['in the configuration, when the file is gone', { token: OTHER }, null, OTHER],
  ['too short in its file', {}, `Bearer ${SHORT}\n`, null],
  ['too long in its file', {}, `Bearer ${'l'.repeat(513)}\n`, null],
  ['with a space in it', {}, `Bearer ${GOOD} ${GOOD}\n`, null],
  ['with a space in it, in the configuration', { token: `${GOOD} ${GOOD}` }, null, null],
  ['without its file', {}, null, null],
  ['in no entry', null, null, null],
])('a token %s is kept only if the host takes it', async (_where, entry, file, kept) => {
  const home = await aHome()
  const authorizationFile = join(home, 'token.txt')
  if (file) await writeFile(authorizationFile, file, { mode: 0o644 })
  // An empty entry still names the token file, while a null entry stays null.
  const clients = { 'codex-orvane-tavra': entry && { authorizationFile, ...entry } }
  await aConfig(home, { extensionIds: [EXTENSION], port: 8113, clients })

  const { token } = (await install()).config.clients['codex-orvane-tavra'] ?? {}

  if (kept) expect(token).toBe(kept)
  else expect(token).toMatch(/^[0-9a-f]{64}$/)
})

it('what the host would refuse is mended: a token that two agents share, and a name that is too long', async () => {
  const home = await aHome()
  // One character more than the 60 that --name allows.
  const name = 'n'.repeat(61)
  const clients = { 'codex-orvane-tavra': { token: GOOD }, 'my-agent': { token: GOOD, name }, other: { token: OTHER } }
  const port = await freePort()
  await aConfig(home, { extensionIds: [EXTENSION], port, clients })

  const { config, wrapperPath } = await install()

  // The first agent keeps the shared token and the second gets a new one, since the host doesn't
  // start when two agents have the same token.
  expect(config.clients['codex-orvane-tavra']?.token).toBe(GOOD)
  expect(config.clients['my-agent']).toMatchObject({ token: expect.stringMatching(/^[0-9a-f]{64}$/) })
  expect(config.clients['my-agent']?.name).toBeUndefined()
  expect(config.clients.other?.token).toBe(OTHER)
  expect(await startHost(wrapperPath)).toContain('listening')
})

it('the one agent of an older version keeps its token, and its configuration is saved first', async () => {
  const home = await aHome()
  const older = { extensionId: EXTENSION, port: 9123, clientId: 'codex-orvane-tavra', token: GOOD }
  const path = await aConfig(home, older)

  const { config } = await install()

  expect(config.clients['codex-orvane-tavra']?.token).toBe(GOOD)
  expect(config.extensionIds).toEqual([CHROME_WEB_STORE_EXTENSION_ID, EXTENSION])
  expect(await readFile(`${path}.bak`, 'utf8')).toBe(JSON.stringify(older))
})

// The first text isn't valid JSON. The other two parse, but hold no settings that could be carried
// over.
it.each(['{ "port": 9123, ', 'null', '[]'])(
  'a configuration that says nothing is saved and replaced, and people are told: %s',
  async (text) => {
    const home = await aHome()
    const path = await aConfig(home, text)
    const lost = `The earlier configuration could not be read. It is kept as ${path}.bak`
    expect(await printed()).toContain(lost)
    expect(Object.keys(JSON.parse(await readFile(path, 'utf8')).clients)).toEqual(BUILT_IN)
    expect(await readFile(`${path}.bak`, 'utf8')).toBe(text)
    // By now the replacement is in place and can be read, so the second run has no loss to report.
    expect(await printed()).not.toContain(lost)
  },
)

it('a removed agent leaves no token and no script, and the others keep theirs', async () => {
  const home = await aHome()
  await install()
  const before = await contentsOf(home)

  await install('--add-client=my-agent')
  await install('--remove-client=my-agent')

  // The copy is left out of the comparison because the first install, after which the snapshot was
  // taken, had no earlier configuration to save.
  const { '.orvane-tavra/mcp.json.bak': _copy, ...after } = await contentsOf(home)
  expect(after).toEqual(before)
})

it('launch scripts of the single-file connector name its mode first', async () => {
  const home = await aHome()
  const bundledEntry = join(home, 'connector.mjs')
  // Prints its own arguments joined by spaces, so the output of a launch script is exactly what
  // that script passes on.
  await writeFile(bundledEntry, 'console.log(process.argv.slice(2).join(" "))')
  const argv = ['--add-client=my-agent']

  const { wrapperPath, claudeDesktopBridgePath } = await installNativeHost({
    argv,
    user: thisUser(),
    writeOutput: false,
    bundledEntry,
  })

  const saidBy = async (script: string, ...args: string[]) => (await run(script, args)).stdout.trim()
  // What the caller adds comes after the mode that is fixed in the script. The browser's origin
  // reaches the host in this way.
  expect(await saidBy(wrapperPath, 'origin')).toBe('--tavra-connect-mode=native-host origin')
  expect(await saidBy(claudeDesktopBridgePath ?? '')).toBe('--tavra-connect-mode=claude-desktop-bridge')
  expect(await saidBy(join(dirname(wrapperPath), 'orvane-tavra-agent-my-agent-headers'))).toBe(
    '--tavra-connect-mode=client-headers --client-id=my-agent',
  )
})

it('prints what people tell their AI apps', async () => {
  const home = await aHome()
  // As 9123 isn't the usual port, the entry for Claude Desktop below has to carry its --url
  // argument.
  const text = await printed('--port=9123', '--add-client=my-agent')
  const scripts = join(home, '.orvane-tavra/native-host')
  const entry = (script: string) =>
    `{"type":"http","url":"http://127.0.0.1:9123/mcp","headersHelper":"${scripts}/${script} --url=http://127.0.0.1:9123/mcp"}`
  const bearerFile = (clientId: string) => join(home, `.orvane-tavra/mcp-authorization-${clientId}.txt`)

  // The whole text is compared, blank lines included. Google Chrome is named although this home
  // has no browser folder, because the first profile in the table is used when none is found.
  expect(text).toBe(`Orvane Tavra MCP native host installed.
Browsers: Google Chrome
Extension ids: ${CHROME_WEB_STORE_EXTENSION_ID}
Endpoint: http://127.0.0.1:9123/mcp
Agent identities: ${[...BUILT_IN, 'my-agent'].join(', ')}
Config: ${home}/.orvane-tavra/mcp.json
Private bearer files: ${[...BUILT_IN, 'my-agent'].map(bearerFile).join(', ')}
Native host manifest: ${home}/.config/google-chrome/NativeMessagingHosts/com.orvane.tavra.mcp.json
Codex HTTP headers helper: ${scripts}/orvane-tavra-codex-headers

Codex config (~/.codex/config.toml, in place of an earlier entry):
[mcp_servers.orvaneTavra]
url = "http://127.0.0.1:9123/mcp"
http_headers_helper = "${scripts}/orvane-tavra-codex-headers --url=http://127.0.0.1:9123/mcp"
Claude Code headers helper: ${scripts}/orvane-tavra-claude-headers

Claude Code (user scope; the first line removes an earlier entry, if there is one):
claude mcp remove orvane-tavra --scope user
claude mcp add-json orvane-tavra '${entry('orvane-tavra-claude-headers')}' --scope user
Headers helper for my-agent: ${scripts}/orvane-tavra-agent-my-agent-headers

Claude Code (my-agent, user scope; the same two steps):
claude mcp remove my-agent --scope user
claude mcp add-json my-agent '${entry('orvane-tavra-agent-my-agent-headers')}' --scope user

Codex config for my-agent (~/.codex/config.toml, in place of an earlier entry):
[mcp_servers."my-agent"]
url = "http://127.0.0.1:9123/mcp"
http_headers_helper = "${scripts}/orvane-tavra-agent-my-agent-headers --url=http://127.0.0.1:9123/mcp"

Claude Desktop (Settings > Developer > Edit Config, merge into claude_desktop_config.json, then restart Claude):
{
  "mcpServers": {
    "orvane-tavra": {
      "command": "${scripts}/orvane-tavra-claude-desktop-bridge",
      "args": [
        "--url=http://127.0.0.1:9123/mcp"
      ]
    }
  }
}

Reload the Orvane Tavra extension in your browser, then turn on AI access in its popup.
`)
})

it('sets up Claude Desktop itself, and speaks of a copy only where there was a file', async () => {
  const home = await aHome()
  const path = join(home, '.config/Claude/claude_desktop_config.json')
  const command = join(home, '.orvane-tavra/native-host/orvane-tavra-claude-desktop-bridge')
  const entry = async () => JSON.parse(await readFile(path, 'utf8')).mcpServers['orvane-tavra']

  const first = await printed('--client-id=codex-orvane-tavra', '--claude-desktop')
  expect(first).toContain(`\n\nClaude Desktop config updated: ${path}. Quit and reopen Claude Desktop.\n`)
  // The bridge knows the usual port by itself, so the entry has no args until the next run changes
  // the port.
  expect(await entry()).toEqual({ command })

  const second = await printed('--port=9123', '--claude-desktop')
  expect(second).toContain(`${path} (previous copy saved as .bak). Quit and reopen Claude Desktop.\n`)
  // Given no port, this run must keep 9123 from the configuration and so leave the args in place.
  await printed('--claude-desktop')
  expect(await entry()).toEqual({ command, args: ['--url=http://127.0.0.1:9123/mcp'] })
})

it('says that Claude Desktop is set up also where a link has the name of the copy', async () => {
  const home = await aHome()
  const path = join(home, '.config/Claude/claude_desktop_config.json')
  await mkdir(dirname(path), { recursive: true })
  // The link's target doesn't exist, and a check for existence follows links, so no saved copy may
  // be mentioned.
  await symlink(join(home, 'elsewhere.json'), `${path}.bak`)

  expect(await printed('--claude-desktop')).toContain(`\nClaude Desktop config updated: ${path}. Quit`)
})

it('a configuration of Claude Desktop that is a link stays, and people are told what to add', async () => {
  const home = await aHome()
  const path = join(home, '.config/Claude/claude_desktop_config.json')
  await mkdir(dirname(path), { recursive: true })
  await symlink(join(home, 'elsewhere.json'), path)

  // The refusal is caught and turned into instructions, so the command still succeeds; otherwise
  // printed would reject.
  expect(await printed('--claude-desktop')).toContain(
    `Could not update Claude Desktop config automatically: Refusing to write through symlink: ${path}\n\nClaude Desktop (Settings`,
  )
})

it('uninstalling takes the host out of every browser and keeps the agents', async () => {
  const home = await aHome()
  await mkdir(join(home, '.config/vivaldi'), { recursive: true })
  await install()
  const installed = await contentsOf(home)

  const said = 'com.orvane.tavra.mcp registration removed from every Chromium browser. Local config was kept.\n'
  expect(await printed('--uninstall')).toBe(said)
  // With nothing left to remove, the command says the same and succeeds again.
  expect(await printed('--uninstall')).toBe(said)

  // Takes only the manifest out of the earlier snapshot. Tokens, scripts and configuration must be
  // unchanged, modes included.
  const { '.config/vivaldi/NativeMessagingHosts/com.orvane.tavra.mcp.json': _manifest, ...kept } = installed
  expect(await contentsOf(home)).toEqual(kept)
})

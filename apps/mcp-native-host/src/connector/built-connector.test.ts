/** The built connector, alone in an empty folder and run by plain Node. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFile, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { aFolder } from '../../../../packages/local-agents/test/a-folder.ts'
import { freePort } from '../../../server/test/free-port.ts'
import { aHome, thisUser } from '../../test/a-home.ts'
import { serveOpenVault } from '../../test/an-open-vault.ts'
import { defaultConfigPath } from '../config/config-file.ts'
import { loadNativeHostConfig } from '../config/load-config.ts'
import { installNativeHost } from '../install/install-native-host.ts'
import { buildConnector } from './release/build-connector.ts'
import { launchVerifiedConnector } from './release/launch-connector.ts'
import { CHECKSUM_FILE, CONNECTOR_FILE, sha256Hex } from './release/release-files.ts'
import { aSignedRelease } from './test/a-release.ts'

/**
 * One build serves all the tests. They run or sign copies of it, so what one test does to its
 * files does not reach the next.
 */
let built: string
beforeAll(async () => {
  built = await mkdtemp(join(tmpdir(), 'built-connector-'))
  await buildConnector(built)
})
afterAll(() => rm(built, { recursive: true }))

/**
 * A folder of its own, with none of the repository's sources or packages beside it, shows that the
 * connector needs no other file.
 */
async function aDownload() {
  const folder = await aFolder()
  for (const name of await readdir(built)) await copyFile(join(built, name), join(folder, name))
  return folder
}

/**
 * A variable given as undefined in `env` is left out by `spawn`, so it is also unset when the
 * process running the tests has it.
 */
async function run(program: string, args: readonly string[], { input = '', env = {}, cwd = tmpdir() } = {}) {
  const child = spawn(program, args, { cwd, env: { ...process.env, ...env } })
  // The input ends at once. The host and the bridge are expected to stop by themselves after that;
  // otherwise the wait for `close` below would not finish.
  child.stdin.end(input)
  const [output, errors] = await Promise.all([text(child.stdout), text(child.stderr), once(child, 'close')])
  return { status: child.exitCode, output, errors }
}

const runConnector = async (args: string[], env = {}) =>
  run(process.execPath, [CONNECTOR_FILE, ...args], { cwd: await aDownload(), env })

it('the build writes the connector and its checksum, and nothing else', async () => {
  // The leftover checksum shows that a new build replaces what an earlier one wrote instead of
  // keeping it or adding to it.
  await writeFile(join(built, CHECKSUM_FILE), 'of an earlier build')
  await buildConnector(built)
  expect(await readdir(built)).toEqual([CONNECTOR_FILE, CHECKSUM_FILE])
  const digest = sha256Hex(await readFile(join(built, CONNECTOR_FILE)))
  // Hash, two spaces and file name are the form that `sha256sum -c` reads.
  expect(await readFile(join(built, CHECKSUM_FILE), 'utf8')).toBe(`${digest}  tavra-connect.mjs\n`)
})

describe('run by hand', () => {
  // Only the exact text "1" turns the old command on; "true" counts as little as a missing
  // variable.
  it.each([
    ['without a word', undefined],
    ['with something else than "1"', 'true'],
  ])('it is retired %s', async (_case, ORVANE_TAVRA_LEGACY_CONNECT) => {
    const home = await aHome()
    expect(await runConnector(['codex'], { ORVANE_TAVRA_LEGACY_CONNECT })).toEqual({
      status: 2,
      output: '',
      errors:
        'tavra-connect is retired. Local agents connect to Orvane Tavra through Agent Shield: see Agents > Connect an agent in Orvane Tavra.\n',
    })
    // The folder is still empty, so the refusal came before anything was installed.
    expect(await readdir(home)).toEqual([])
  })

  it('it names the AI apps that it knows', async () => {
    expect(await runConnector(['cursor'], { ORVANE_TAVRA_LEGACY_CONNECT: '1' })).toEqual({
      status: 1,
      output: '',
      errors: 'Usage: tavra-connect <claude-code|codex|claude-desktop>\n',
    })
  })
})

it('the launch scripts that it installs work in every mode', async () => {
  const home = await aHome()
  const port = await freePort()
  // Installing first sets the port and the additional agent. The connector run that follows has to
  // keep both, as the address and the third headers script below show.
  await installNativeHost({ argv: [`--port=${port}`, '--add-client=my-agent'], user: thisUser(), writeOutput: false })
  const connected = await runConnector(['codex'], { ORVANE_TAVRA_LEGACY_CONNECT: '1' })
  expect(connected).toMatchObject({ status: 0, errors: '' })
  // Nothing serves the port yet, so the run ends well but can only say what to do next.
  expect(connected.output).toBe('Turn on AI access in the Orvane Tavra extension, then run this again.\n')

  const scripts = join(home, '.orvane-tavra/native-host')
  const script = (name: string, args: string[] = [], input?: string) => run(join(scripts, name), args, { input })
  // The script must start the copy beside it and not the download, which people may delete after
  // the first run.
  expect(await readFile(join(scripts, 'orvane-tavra-mcp-host'), 'utf8')).toContain(join(scripts, CONNECTOR_FILE))

  const config = await loadNativeHostConfig(defaultConfigPath(home))
  const listening = `Orvane Tavra MCP listening on http://127.0.0.1:${port}/mcp\n`
  // A browser on Windows also names its window, behind the extension's origin.
  expect(await script('orvane-tavra-mcp-host', [config.extensionOrigins[0]!, '--parent-window=0'])).toEqual({
    status: 0,
    output: '',
    errors: listening,
  })
  // Only the first argument counts as the caller. The right origin in second place is refused, and
  // so is a call without arguments.
  for (const args of [['chrome-extension://another/', config.extensionOrigins[0]!], []]) {
    expect(await script('orvane-tavra-mcp-host', args)).toEqual({
      status: 1,
      output: '',
      errors: 'Native host caller is not the configured Orvane Tavra extension\n',
    })
  }

  // This has to come after the host runs above, because it answers on the port that they listened
  // on. The bridge further down needs it to get a reply to its ping.
  await serveOpenVault(config)
  for (const [name, clientId] of [
    ['orvane-tavra-codex-headers', 'codex-orvane-tavra'],
    ['orvane-tavra-claude-headers', 'claude-orvane-tavra'],
    ['orvane-tavra-agent-my-agent-headers', 'my-agent'],
  ] as const) {
    // The file holds the complete header value with a line break after it, which `trim` removes;
    // the script prints the value as one line of JSON.
    const bearer = await readFile(join(home, `.orvane-tavra/mcp-authorization-${clientId}.txt`), 'utf8')
    const output = `${JSON.stringify({ Authorization: bearer.trim() })}\n`
    expect(await script(name)).toEqual({ status: 0, output, errors: '' })
  }

  const ping = { jsonrpc: '2.0', id: 7, method: 'ping' }
  const address = `--url=http://127.0.0.1:${port}/mcp`
  const bridged = await script('orvane-tavra-claude-desktop-bridge', [address], `${JSON.stringify(ping)}\n`)
  expect(bridged).toMatchObject({ status: 0, errors: '' })
  // The reply has to carry the id of the request, 7, for the app behind the bridge to match the
  // two.
  expect(JSON.parse(bridged.output)).toEqual({ jsonrpc: '2.0', id: 7, result: {} })
})

it('an app that brings it along installs it under its own runtime', async () => {
  const home = await aHome()
  const connector = join(await aDownload(), CONNECTOR_FILE)
  const port = await freePort()
  // The variable makes an Electron program behave as plain Node. It is set here just as such an
  // app would set it, although the program run is Node itself.
  const install = (...options: string[]) =>
    run(process.execPath, [connector, '--tavra-connect-mode=install-host', ...options], {
      env: { ELECTRON_RUN_AS_NODE: '1' },
    })
  expect(await install(`--port=${port}`)).toMatchObject({ status: 0, errors: '' })

  const host = join(home, '.orvane-tavra/native-host/orvane-tavra-mcp-host')
  // The script exports the variable again, since a browser that starts the host would not have it
  // set. It points at the connector where the app keeps it, and `"$@"` passes on the browser's
  // arguments unchanged.
  expect(await readFile(host, 'utf8')).toBe(
    `#!/bin/sh\nexport ELECTRON_RUN_AS_NODE=1\nexec '${process.execPath}' '${connector}' '--tavra-connect-mode=native-host' "$@"\n`,
  )
  const { extensionOrigins } = await loadNativeHostConfig(defaultConfigPath(home))
  const listening = `Orvane Tavra MCP listening on http://127.0.0.1:${port}/mcp\n`
  expect(await run(host, [extensionOrigins[0]!])).toEqual({ status: 0, output: '', errors: listening })

  // Port 80 lies below the accepted range. The message goes to the error stream with status 1, as
  // for other refusals.
  expect(await install('--port=80')).toEqual({ status: 1, output: '', errors: '--port must be 1024..65535\n' })
})

it('an unknown mode does nothing', async () => {
  // Every object inherits `toString`, so a lookup of modes by plain property access would find a
  // function here and take it for a mode.
  expect(await runConnector(['--tavra-connect-mode=toString'])).toEqual({ status: 0, output: '', errors: '' })
})

it('signed, it is started by the launcher, until one byte of it changes', async () => {
  const home = await aHome()
  const { entryPath, trusted } = await aSignedRelease(await readFile(join(built, CONNECTOR_FILE)))
  // With `PATH` leading only to the home folder, no `claude` program can be found, so the
  // connector prints the command to paste. That line in the output shows that the launcher passed
  // the agent on and that the connector really ran.
  const runQuietly = vi.fn(async (program: string, args: readonly string[]) => {
    const { status, output } = await run(program, args, { env: { ORVANE_TAVRA_LEGACY_CONNECT: '1', PATH: home } })
    expect(output).toMatch(/^claude mcp add-json /m)
    return status
  })
  const launch = () => launchVerifiedConnector({ entryPath, agent: 'claude-code', trusted, run: runQuietly })
  expect(await launch()).toEqual({ status: 0, release: '1.2.3' })
  expect(await readdir(join(home, '.orvane-tavra/native-host'))).toContain(CONNECTOR_FILE)

  const changed = await readFile(entryPath)
  // Shifting by one halves the length, rounded down, and the XOR flips the lowest bit of the byte
  // there. The size stays the same, so only the content hash can tell the difference.
  changed[changed.length >> 1]! ^= 1
  await writeFile(entryPath, changed)
  await expect(launch()).rejects.toThrow('signed connector content hash does not match publisher-signed manifest')
  // Still one call after two launches: the changed file was refused before it was started.
  expect(runQuietly).toHaveBeenCalledOnce()
})

/*
 * Runs the tunnel command as a process of its own, with a shell script in place of the tunnel
 * program. The test process serves the endpoint that the command checks before it starts anything.
 * The script prints its arguments, so the output shows whether it was started and with what, and
 * empty output means that it never ran. The last test calls the function directly instead, with a
 * configuration that it makes itself.
 */
import { type ChildProcess, execFile } from 'node:child_process'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { freePort } from '../../../server/test/free-port.ts'
import { aHome } from '../../test/a-home.ts'
import { serveOpenVault, WITH_PATIENCE } from '../../test/an-open-vault.ts'
import { loadNativeHostConfig } from '../config/load-config.ts'
import { runTunnel } from './tunnel.ts'

const PROGRAM = join(import.meta.dirname, '../../bin/tunnel.ts')
const CHATGPT = 'chatgpt-orvane-tavra'
const CODEX = 'codex-orvane-tavra'
const CUSTOM = 'my-agent'
/**
 * Sixteen times two characters give the 32 lowercase hex digits that the command insists on.
 */
const TUNNEL_ID = `tunnel_${'0f'.repeat(16)}`

interface Ended {
  status: unknown
  output: string
  errors: string
}

/**
 * Runs the command where three agents are configured, of which the last has no file for its token. The tunnel program
 * prints its arguments and then does what it is told.
 */
async function run(
  args: string[],
  { does = 'true', apiKey = 'key', whenStarted = (_runner: ChildProcess) => {} } = {},
) {
  const folder = join(await aHome(), '.orvane-tavra')
  await mkdir(folder)
  // With a token but no authorizationFile, this agent is known to the host, yet the command has no
  // file to name to the tunnel program.
  const clients: Record<string, object> = { [CUSTOM]: { token: 'secret-'.repeat(8) } }
  for (const clientId of [CHATGPT, CODEX]) {
    const authorizationFile = join(folder, `${clientId}.txt`)
    await writeFile(authorizationFile, `Bearer ${`secret-${clientId}-`.repeat(2)}\n`, { mode: 0o600 })
    clients[clientId] = { authorizationFile }
  }
  const port = await freePort()
  await writeFile(join(folder, 'mcp.json'), JSON.stringify({ extensionIds: ['a'.repeat(32)], port, clients }))
  // This has to be up before the command runs, which first asserts that the host knows the agent's
  // token. Both read the same file, so their tokens agree.
  await serveOpenVault(await loadNativeHostConfig(join(folder, 'mcp.json')))
  // The space and the apostrophe would break the path if it ever went through a shell.
  const program = join(folder, "a tunnel's client")
  // printf repeats its format for each argument, which gives one line each. What the script does
  // comes last, so its exit status becomes that of the script.
  await writeFile(program, `#!/bin/sh\nprintf '%s\\n' "$@"\n${does}\n`, { mode: 0o700 })

  return new Promise<Ended>((resolve) => {
    // The copy is made after aHome has set HOME, so the command finds the configuration in the new
    // folder.
    const env = { ...process.env, CONTROL_PLANE_API_KEY: apiKey }
    // WITH_PATIENCE is an option for Node, so it must stand before the program. What follows the
    // program goes to the command.
    const all = [WITH_PATIENCE, PROGRAM, `--tunnel-client=${program}`, ...args]
    // A failing command resolves too, so that tests can compare its status and messages. There is
    // no error after status 0.
    const runner = execFile(process.execPath, all, { env }, (error, output, errors) =>
      resolve({
        status: error?.code ?? 0,
        output: output.replaceAll(folder, 'FOLDER').replace(String(port), 'PORT'),
        errors,
      }),
    )
    // The first output proves that the script is running, so a signal sent from here finds a
    // tunnel to end.
    runner.stdout?.once('data', () => whenStarted(runner))
  })
}

const startedFor = (clientId: string) =>
  [
    'run',
    '--control-plane.tunnel-id',
    TUNNEL_ID,
    '--mcp.server-url',
    'http://127.0.0.1:PORT/mcp',
    '--mcp.extra-headers',
    `Authorization: file:FOLDER/${clientId}.txt\n`,
  ].join('\n')

const ID = `--tunnel-id=${TUNNEL_ID}`

it('opens a tunnel for ChatGPT, or for the agent that is named', async () => {
  // Of two options with the same name, the first counts, so "another" is ignored.
  expect(await run([ID, '--tunnel-id=another'])).toEqual({ status: 0, output: startedFor(CHATGPT), errors: '' })
  const named = await run([`--client-id=${CODEX}`, ID], { does: 'exit 3' })
  expect(named).toEqual({ status: 3, output: startedFor(CODEX), errors: '' })
})

/** Makes the command hang for a moment after it has started the tunnel program, as on a busy machine. */
const SLOW_START = `
  import processes from 'node:child_process'
  import { syncBuiltinESMExports } from 'node:module'
  const { spawn } = processes
  processes.spawn = (...given) => {
    const started = spawn(...given)
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 300)
    return started
  }
  syncBuiltinESMExports()`

// With exec, sleep takes the place of the shell, so the signal that the command passes on ends
// sleep itself and leaves no process behind.
it.each([
  ['the tunnel program', { does: 'kill -TERM $$' }],
  [
    'the command, and the tunnel with it',
    { does: 'exec sleep 60', whenStarted: (runner: ChildProcess) => void runner.kill() },
  ],
])('reports a signal that has ended %s', async (_case, options) => {
  // Node loads this module before the command, whose spawn then blocks for 300 ms. The script
  // prints meanwhile, so the signal arrives before the command can go on. Encoding also removes
  // the spaces, at which NODE_OPTIONS would be split.
  vi.stubEnv('NODE_OPTIONS', `--import=data:text/javascript,${encodeURIComponent(SLOW_START)}`)
  onTestFinished(() => void vi.unstubAllEnvs())
  const errors = 'Orvane Tavra tunnel failed: tunnel-client exited via SIGTERM\n'
  expect(await run([ID], options)).toEqual({ status: 1, output: startedFor(CHATGPT), errors })
})

const NO_ID = '--tunnel-id must be tunnel_<32 lowercase hex>'
// The id in capitals gets its option name and its prefix back in lowercase, so only the digits are
// wrong: tunnel_0F0F and so on. The short one has 31 digits.
it.each([
  ['no tunnel', [], NO_ID],
  ['an id in capitals', [ID.toUpperCase().replace('--TUNNEL-ID=TUNNEL', '--tunnel-id=tunnel')], NO_ID],
  ['an id that is too short', [ID.slice(0, -1)], NO_ID],
  ['an unknown agent', [ID, '--client-id=another'], 'Orvane Tavra MCP client is not configured: another'],
  [
    'an agent without a file',
    [ID, `--client-id=${CUSTOM}`],
    `Orvane Tavra MCP authorization file is unavailable for ${CUSTOM}; rerun install-host`,
  ],
])('starts nothing with %s', async (_case, args, message) => {
  expect(await run(args)).toEqual({ status: 1, output: '', errors: `Orvane Tavra tunnel failed: ${message}\n` })
})

it('starts nothing without a key for the tunnel service', async () => {
  // An empty key counts as none.
  const errors = 'Orvane Tavra tunnel failed: CONTROL_PLANE_API_KEY must be set for tunnel-client\n'
  expect(await run([ID], { apiKey: '' })).toEqual({ status: 1, output: '', errors })
})

it('says that the tunnel program is not there', async () => {
  // The token must be the one that is served below, because it is checked before the program is
  // started.
  const client = { clientId: CHATGPT, token: 'secret-'.repeat(8), authorizationFile: '/bearer.txt' }
  const config = { extensionIds: [], extensionOrigins: [], port: await freePort(), clients: { [CHATGPT]: client } }
  await serveOpenVault(config)
  const user = { home: '/home/ada', env: { CONTROL_PLANE_API_KEY: 'key' } }
  const options = { user, config, tunnelId: TUNNEL_ID, tunnelClient: 'no-such-tunnel-client' }
  // A program that can't be started emits an error instead of an exit, and waiting for the exit
  // rejects with that error.
  await expect(runTunnel(options)).rejects.toThrow('ENOENT')
})

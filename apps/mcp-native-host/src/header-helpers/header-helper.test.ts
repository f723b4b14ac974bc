/*
 * Runs the header programs as an app would, comparing exit status, output and errors, and calls
 * `clientHeaders` directly for changes to a loaded configuration. Each test first writes a home
 * with agents and their bearer files. Where a header is expected, an open vault must be served on
 * the configured port too, since the helper gives out a token only after it has found the host
 * there.
 */
import { execFile } from 'node:child_process'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, it, onTestFinished, vi } from 'vitest'
import { freePort } from '../../../server/test/free-port.ts'
import { aHome } from '../../test/a-home.ts'
import { serveOpenVault, WITH_PATIENCE } from '../../test/an-open-vault.ts'
import { defaultConfigPath } from '../config/config-file.ts'
import { loadNativeHostConfig } from '../config/load-config.ts'
import { clientHeaders } from './header-helper.ts'

const TOKEN = 'a'.repeat(64)

/** Sets up agents in a new home, each with a bearer file of its own. */
async function aHomeWithAgents(tokens: Record<string, string>, more: object = {}) {
  const home = await aHome()
  const clients: Record<string, { authorizationFile: string }> = {}
  for (const [id, token] of Object.entries(tokens)) {
    clients[id] = { authorizationFile: join(home, `${id}.txt`) }
    await writeFile(join(home, `${id}.txt`), `Bearer ${token}\n`, { mode: 0o600 })
  }
  const configPath = defaultConfigPath(home)
  await mkdir(dirname(configPath))
  // Every home gets a free port of its own, so nothing listens there until a test serves a vault.
  // `more` comes last and can replace any of these settings.
  const config = { extensionIds: ['a'.repeat(32)], port: await freePort(), clients, ...more }
  await writeFile(configPath, JSON.stringify(config))
  return { home, configPath }
}

function run(program: string, ...args: string[]) {
  const path = fileURLToPath(new URL(`../../bin/${program}.ts`, import.meta.url))
  return new Promise((resolve) => {
    // The error is ignored and the promise resolves in any case, because a failing program is a
    // result that tests compare.
    const child = execFile(process.execPath, [WITH_PATIENCE, path, ...args], (_error, output, errors) =>
      resolve({ status: child.exitCode, output, errors }),
    )
  })
}

it('prints the header of its own agent and nothing else', async () => {
  const { configPath } = await aHomeWithAgents({
    'codex-orvane-tavra': 'c'.repeat(32),
    'claude-orvane-tavra': 'l'.repeat(32),
    mine: TOKEN,
  })
  // The programs start only after this, as they print nothing while the port is silent.
  await serveOpenVault(await loadNativeHostConfig(configPath))
  const ran = await Promise.all([
    run('codex-headers'),
    run('claude-headers'),
    run('client-headers', '--client-id=mine'),
  ])
  // The whole output is compared: one line of JSON with a line break, and no word on the error
  // stream. Tokens of 32 characters are accepted here; one of 31 is refused further down.
  expect(ran).toEqual(
    ['c'.repeat(32), 'l'.repeat(32), TOKEN].map((token) => ({
      status: 0,
      output: `{"Authorization":"Bearer ${token}"}\n`,
      errors: '',
    })),
  )
})

it('prints nothing that an app could take for a header when it fails', async () => {
  await aHomeWithAgents({ mine: 'too short' })
  const failure = (errors: string) => ({ status: 1, output: '', errors })
  const NO_CODEX = 'Orvane Tavra MCP client is not configured: codex-orvane-tavra'
  // No vault is served, yet none of the errors is about that. A missing agent, a missing id and a
  // bad bearer file are each found before the host is asked.
  expect(
    await Promise.all([run('codex-headers'), run('client-headers'), run('client-headers', '--client-id=mine')]),
  ).toEqual([
    failure(`Orvane Tavra Codex header helper failed: ${NO_CODEX}\n`),
    failure('Orvane Tavra agent header helper failed: Orvane Tavra MCP client identity is invalid\n'),
    failure('Orvane Tavra mine header helper failed: Orvane Tavra MCP authorization file is invalid\n'),
  ])
})

it('prints nothing while nothing listens, since somebody else could a moment later', async () => {
  const { configPath } = await aHomeWithAgents({ mine: TOKEN })
  // The port comes from the configuration, since the message must name the address that was tried.
  const { port } = await loadNativeHostConfig(configPath)
  expect(await run('client-headers', '--client-id=mine')).toEqual({
    status: 1,
    output: '',
    errors: `Orvane Tavra mine header helper failed: http://127.0.0.1:${port}/mcp: nothing is listening. Open your browser, unlock Orvane Tavra and turn on AI access in its popup: the browser starts the helper\n`,
  })
})

it('prints nothing for an app whose settings name another address than that of the tools', async () => {
  const { configPath } = await aHomeWithAgents({ 'codex-orvane-tavra': 'c'.repeat(32), mine: TOKEN })
  const config = await loadNativeHostConfig(configPath)
  await serveOpenVault(config)
  const url = `http://127.0.0.1:${config.port}/mcp`
  const refused = { status: 1, output: '', errors: expect.stringContaining(`the tools are at ${url}, and this app's`) }

  expect(await run('codex-headers', `--url=${url}`)).toMatchObject({ status: 0 })
  expect(await run('codex-headers', '--url=http://127.0.0.1:8113/mcp')).toEqual(refused)
  // Even `localhost` with the right port is refused: the app has to name the address just as the
  // tools have it.
  expect(await run('codex-headers', `--url=http://localhost:${config.port}/mcp`)).toEqual(refused)

  // Claude Code names the address that it will use, also for an entry whose command names none or another one.
  vi.stubEnv('CLAUDE_CODE_MCP_SERVER_URL', 'http://127.0.0.1:8113/mcp')
  // The programs inherit this process's environment, so the variable reaches them, and has to be
  // removed for later tests.
  onTestFinished(() => void vi.unstubAllEnvs())
  // The `--url` is right this time, so the refusal shows that the variable takes precedence.
  expect(await run('client-headers', '--client-id=mine', `--url=${url}`)).toEqual(refused)
})

it('reads the bearer file that a loaded configuration names, as it is now', async () => {
  const { home, configPath } = await aHomeWithAgents({ mine: TOKEN })
  const config = await loadNativeHostConfig(configPath)
  // The host knows the new token while `config` still holds the old one. So the header below can
  // only come from the file as it is now.
  await serveOpenVault({ ...config, clients: { mine: { ...config.clients.mine!, token: 'b'.repeat(512) } } })
  const headers = (changes: object = {}) =>
    clientHeaders('mine', 'Mine', { configPath, config: { ...config, ...changes } })
  const path = join(home, 'mine.txt')

  await writeFile(path, `Bearer ${'b'.repeat(512)}`)
  expect(await headers()).toEqual({ Authorization: `Bearer ${'b'.repeat(512)}` })

  // One character fewer than the 32 that passed above.
  await writeFile(path, `Bearer ${'b'.repeat(31)}`)
  await expect(headers()).rejects.toThrow(new Error('Orvane Tavra Mine authorization file is invalid'))
  await rm(path)
  await expect(headers()).rejects.toThrow(new Error('Orvane Tavra Mine authorization file is unavailable'))

  // The configuration holds a token, but names no file. The token isn't used in the file's place.
  await expect(
    headers({ clients: { mine: { clientId: 'mine', token: TOKEN, authorizationFile: null } } }),
  ).rejects.toThrow(new Error('Orvane Tavra Mine authorization file is unavailable; rerun install-host'))
  await expect(headers({ clients: {} })).rejects.toThrow('Orvane Tavra MCP client is not configured: mine')
  await expect(headers({ nativeSecurityMode: 'isolated' })).rejects.toThrow('Native isolation requires')
})

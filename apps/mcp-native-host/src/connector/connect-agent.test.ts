/*
 * Runs `connectAgent` against a real home folder and checks both its answer and the settings that
 * each AI app ends up with. `aComputer` installs the native host first, since the port in every
 * written address comes from there. `serveOpenVault` then stands in for the running extension, and
 * tests that leave it out get no further than the settings. The last group calls `firstNextStep`
 * with made-up doctor reports to fix the order in which problems are named.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { OrvaneTavraMcpError } from '@orvane-tavra/tavra-mcp/errors'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { freePort } from '../../../server/test/free-port.ts'
import { aHome, thisUser } from '../../test/a-home.ts'
import { serveOpenVault } from '../../test/an-open-vault.ts'
import type { Check } from '../doctor/check.ts'
import { installNativeHost } from '../install/install-native-host.ts'
import { connectAgent, firstNextStep } from './connect-agent.ts'

const ENTRY = join(import.meta.dirname, 'connect-main.ts')

/** A home folder whose native host has a port of its own. Its PATH leads only to the programs that the test puts there. */
async function aComputer() {
  const home = await aHome()
  const programs = join(home, 'programs')
  await mkdir(programs)
  // The whole PATH is replaced, so a real `claude` on the machine running the tests is neither
  // found nor changed.
  vi.stubEnv('PATH', programs)
  // A busy machine needs longer for an answer than this computer's own programs wait.
  const patience = vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => new AbortController().signal)
  // Registered before the installation, so the environment and the timer are restored even when
  // that fails.
  onTestFinished(() => {
    vi.unstubAllEnvs()
    patience.mockRestore()
  })
  // A free port keeps the test away from a host that may already be running on the usual one.
  const { config } = await installNativeHost({
    argv: [`--port=${await freePort()}`],
    user: thisUser(),
    writeOutput: false,
  })
  return { home, programs, config }
}

describe('Codex', () => {
  it('is connected, and the second time nothing changes', async () => {
    const { home, config } = await aComputer()
    await serveOpenVault(config)
    const settings = join(home, '.codex/config.toml')
    expect(await connectAgent('codex', ENTRY, thisUser())).toBe('Connected: Codex')
    const written = await readFile(settings, 'utf8')
    expect(written).toBe(
      `[mcp_servers."codex-orvane-tavra"]
url = "http://127.0.0.1:${config.port}/mcp"
http_headers_helper = "${home}/.orvane-tavra/native-host/orvane-tavra-codex-headers --url=http://127.0.0.1:${config.port}/mcp"
`,
    )
    // The second run must find its own block and leave the file identical, without adding a second
    // table of the same name, which TOML forbids. The folder listing then shows that no temporary
    // file or copy is left behind.
    expect(await connectAgent('codex', ENTRY, thisUser())).toBe('Connected: Codex')
    expect(await readFile(settings, 'utf8')).toBe(written)
    expect(await readdir(join(home, '.codex'))).toEqual(['config.toml'])
  })

  it('gets a block to paste where its settings can not be changed with certainty', async () => {
    const { home } = await aComputer()
    await mkdir(join(home, '.codex'))
    // A multi-line string could hold lines that look like tables, so the settings are not edited
    // in place. The file must stay as it was, and the block is handed to the person instead.
    await writeFile(join(home, '.codex/config.toml'), 'prompt = """\nBe kind\n"""\n')
    expect(await connectAgent('codex', ENTRY, thisUser())).toMatch(
      /^Paste this block into your Codex config:\n\[mcp_servers\."codex-orvane-tavra"\]\n/,
    )
    expect(await readFile(join(home, '.codex/config.toml'), 'utf8')).toBe('prompt = """\nBe kind\n"""\n')
  })
})

describe('Claude Code', () => {
  it('gets its entry from its own program', async () => {
    const { home, programs, config } = await aComputer()
    const given = join(home, 'given')
    await writeFile(join(programs, 'claude'), `#!/bin/sh\nprintf '%s\\n' "$@" >> '${given}'`, { mode: 0o700 })
    // The host answers but the vault is locked. The entry is still written, and only the advice
    // differs from a finished connection.
    await serveOpenVault(config, { profile: () => Promise.reject(new OrvaneTavraMcpError('VAULT_LOCKED', 'Locked')) })

    expect(await connectAgent('claude-code', ENTRY, thisUser())).toBe('Unlock Orvane Tavra, then run this again.')
    const url = `http://127.0.0.1:${config.port}/mcp`
    const headersHelper = `${home}/.orvane-tavra/native-host/orvane-tavra-claude-headers --url=${url}`
    // Two calls are expected, `remove` and then `add-json`, so an entry from an earlier run is
    // replaced. The empty string at the end comes from splitting after the last line break.
    expect((await readFile(given, 'utf8')).split('\n')).toEqual([
      'mcp',
      'remove',
      'claude-orvane-tavra',
      '--scope',
      'user',
      'mcp',
      'add-json',
      'claude-orvane-tavra',
      JSON.stringify({ type: 'http', url, headersHelper }),
      '--scope',
      'user',
      '',
    ])
  })

  it('gets commands to paste where its program can not be started', async () => {
    await aComputer()
    // The folder on the PATH is empty, so starting `claude` fails. The anchors cover the whole
    // answer and `.` matches no line break, so it consists of exactly these two commands.
    expect(await connectAgent('claude-code', ENTRY, thisUser())).toMatch(
      /^claude mcp remove claude-orvane-tavra --scope user\nclaude mcp add-json claude-orvane-tavra '\{"type":"http",.+\}' --scope user$/,
    )
  })

  it('that refuses the entry is reported', async () => {
    const { programs } = await aComputer()
    // A program that starts and then fails is treated differently from one that can't be started:
    // the result is an error, not commands to paste.
    await writeFile(join(programs, 'claude'), '#!/bin/sh\nexit 3', { mode: 0o700 })
    await expect(connectAgent('claude-code', ENTRY, thisUser())).rejects.toThrow(
      'Claude Code could not save the Orvane Tavra connection. Run this command again.',
    )
  })
})

it('Claude Desktop is connected, and the copy of its earlier settings outlives a second run', async () => {
  const { home, config } = await aComputer()
  await serveOpenVault(config)
  // The app keeps its settings in another place on macOS than elsewhere, and the test has to look
  // where `connectAgent` writes.
  const settings = join(home, process.platform === 'darwin' ? 'Library/Application Support' : '.config', 'Claude')
  const path = join(settings, 'claude_desktop_config.json')
  await mkdir(settings, { recursive: true })
  await writeFile(path, '{"theme":"dark"}')

  for (const _run of ['first', 'second']) {
    expect(await connectAgent('claude-desktop', ENTRY, thisUser())).toBe('Connected: Claude Desktop')
    expect(JSON.parse(await readFile(path, 'utf8'))).toEqual({
      theme: 'dark',
      mcpServers: {
        'orvane-tavra': {
          command: `${home}/.orvane-tavra/native-host/orvane-tavra-claude-desktop-bridge`,
          args: [`--url=http://127.0.0.1:${config.port}/mcp`],
        },
      },
    })
    // If the second run made its copy anew, the file would already contain `mcpServers` and the
    // owner's earlier settings would be lost.
    expect(await readFile(`${path}.bak`, 'utf8')).toBe('{"theme":"dark"}')
  }
})

describe('what to do next', () => {
  const registration: Check = { name: 'browser_registration', ok: true, detail: '' }
  const connected: Check = { name: 'local_mcp', ok: true, detail: '' }
  const session = (detail: string): Check => ({ name: 'extension_session', ok: false, detail })

  // Several cases hold two problems at once to show which is named first. A failed registration
  // comes before a locked vault, and so does a host that does not run, because unlocking would
  // help with neither. "It is LOCKED" shows that the case of the letters does not matter.
  it.each<[string, { registration?: Check; checks?: Check[] }, string]>([
    [
      'a browser that does not know the host',
      { registration: { ...registration, ok: false }, checks: [session('Locked')] },
      'Run this command again to repair the browser connection.',
    ],
    ['a locked vault', { checks: [connected, session('It is LOCKED')] }, 'Unlock Orvane Tavra, then run this again.'],
    [
      'a host that does not run',
      { checks: [{ ...connected, ok: false }, session('locked')] },
      'Turn on AI access in the Orvane Tavra extension, then run this again.',
    ],
    ['nothing that was found', { checks: [connected] }, 'Run this command again to check the connection.'],
  ])('follows from %s', (_case, { checks = [], ...found }, advice) => {
    // `found` is spread last, so a case that brings its own `registration` replaces the good one.
    const clients = [{ clientId: 'codex-orvane-tavra', ok: false, checks }]
    expect(firstNextStep({ ok: false, endpoint: '', agents: [], registration, clients, ...found })).toBe(advice)
  })

  it('is to look again when the doctor could not', () => {
    // A report with an error has no registration or clients to look into, so the advice must not
    // depend on them.
    expect(firstNextStep({ ok: false, error: '' })).toBe('Run this command again to check the connection.')
  })
})

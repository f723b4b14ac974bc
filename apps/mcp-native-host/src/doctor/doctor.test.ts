/*
 * Runs the doctor as a whole and its browser check alone, and compares what they report. The first
 * group replaces the browser check with a fixed answer and checks agents against a vault served on
 * a free port, or against a port where nothing listens. The second group registers a host in a
 * home folder, damages one part and looks at what checkRegistration says. Its Windows case uses a
 * table of files in memory instead, and the last test reads the output of a script that stands in
 * for the registry tool.
 */
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { Client } from '@modelcontextprotocol/client'
import { launchScript } from '@orvane-tavra/local-agents/launch-scripts'
import { OrvaneTavraMcpError } from '@orvane-tavra/tavra-mcp/errors'
import type { ToolService } from '@orvane-tavra/tavra-mcp/tools'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { freePort } from '../../../server/test/free-port.ts'
import { aHome, thisUser } from '../../test/a-home.ts'
import { serveOpenVault } from '../../test/an-open-vault.ts'
import type { NativeHostConfig } from '../config/native-host-config.ts'
import { registerNativeHost } from '../install/registration.ts'
import { checkRegistration, readRegistryDefault } from './check-registration.ts'
import { runDoctor, runDoctorCommand } from './doctor.ts'
import { plainReport } from './plain-report.ts'

const EXTENSION_ID = 'a'.repeat(32)
const ORIGIN = `chrome-extension://${EXTENSION_ID}/`
const REGISTERED = { name: 'browser_registration', ok: true, detail: 'registered for Chromium' } as const
/**
 * Given to runDoctor in the first group, so its results don't depend on the browsers of the
 * computer that runs the tests.
 */
const registration = async () => REGISTERED
const user = thisUser()

/**
 * A token is the client id three times over. Two configs thus agree on the token of the same
 * client, and a client that the server doesn't know has a token that it doesn't know either.
 */
function aConfig(port: number, clientIds = ['codex-orvane-tavra']): NativeHostConfig {
  const clients = clientIds.map((clientId) => [
    clientId,
    { clientId, token: clientId.repeat(3), authorizationFile: null },
  ])
  return { extensionIds: [EXTENSION_ID], extensionOrigins: [ORIGIN], port, clients: Object.fromEntries(clients) }
}

/**
 * The vault is served with the same config that the doctor gets, so port and tokens match. The
 * answers replace single methods of the service.
 */
async function aServedConfig(answers?: Partial<ToolService>): Promise<NativeHostConfig> {
  const config = aConfig(await freePort())
  await serveOpenVault(config, answers)
  return config
}

/** Makes clients that list the tools as the test wants. */
function aClientFactory(list: (listTools: Client['listTools']) => ReturnType<Client['listTools']>) {
  return () => {
    const client = new Client({ name: 'doctor', version: '0.1.0' })
    // Keeps the original method, bound to its client, before the next line replaces it. Calling
    // client.listTools from the replacement would call the replacement again.
    const listTools = client.listTools.bind(client)
    client.listTools = () => list(listTools)
    return client
  }
}

describe('the doctor', () => {
  it('reports an agent that reaches the vault', async () => {
    const config = await aServedConfig()
    const result = await runDoctor({ user, config, registration })
    expect(result.ok).toBe(true)
    // Compares the whole report, so the order of the lines, the spacing and the empty line before
    // the verdict are fixed here too.
    expect(plainReport(result)).toBe(
      [
        'OK       Browsers: registered for Chromium',
        'AGENT    codex-orvane-tavra · codex-orvane-tavra',
        `OK       codex-orvane-tavra · Tavra helper: http://127.0.0.1:${config.port}/mcp`,
        'OK       codex-orvane-tavra · Tools: 6 expected tools',
        'OK       codex-orvane-tavra · Extension: connected as account-1',
        'OK       codex-orvane-tavra · Agent access: 1 visible grant for codex-orvane-tavra',
        '',
        'Everything is connected.',
        '',
      ].join('\n'),
    )
  })

  // Each case lets one method of the service fail. The line break in the second message must come
  // out as a single space, because oneLine replaces a run of break characters at once. In the
  // third case the plain error's own text must not appear, and a general message stands in its
  // place.
  it.each<[string, Partial<ToolService>, string[]]>([
    [
      'a locked vault',
      { profile: () => Promise.reject(new OrvaneTavraMcpError('VAULT_LOCKED', 'Open the vault first')) },
      ['Extension: connected, but Orvane Tavra is locked'],
    ],
    [
      'an extension that does not answer',
      { profile: () => Promise.reject(new OrvaneTavraMcpError('BRIDGE_TIMEOUT', 'no\r\nanswer')) },
      ['Extension: BRIDGE_TIMEOUT: no answer'],
    ],
    [
      'grants that can not be read',
      { listAccess: () => Promise.reject(new Error('the server is away')) },
      ['Agent access: TAVRA_MCP_BRIDGE_ERROR: Orvane Tavra could not complete this request'],
    ],
  ])('names what is wrong with %s', async (_case, service, problems) => {
    const result = await runDoctor({ user, config: await aServedConfig(service), registration })
    const lines = plainReport(result).split('\n')
    expect(lines.filter((line) => line.startsWith('PROBLEM'))).toEqual(
      problems.map((problem) => `PROBLEM  codex-orvane-tavra · ${problem}`),
    )
    // The report ends with a line break, so the last piece after splitting is empty and the one
    // before it is the final line.
    expect(lines.at(-2)).toBe('Fix the first PROBLEM line, then run this check again.')
    // Without an answer of the extension there is nothing to say about the agent's access.
    expect(plainReport(result).includes('Agent access')).toBe(!problems[0]!.startsWith('Extension'))
  })

  it('names the tools of an endpoint that serves others', async () => {
    // Passes on the first two tools of the real answer. The wrong tools are a problem, but the
    // checks of the extension and the grants still run after it.
    const clientFactory = aClientFactory(async (listTools) => ({ tools: (await listTools()).tools.slice(0, 2) }))
    const result = await runDoctor({ user, config: await aServedConfig(), registration, clientFactory })
    expect(result).toMatchObject({
      ok: false,
      clients: [
        {
          checks: [
            { name: 'local_mcp', ok: true },
            { name: 'tool_surface', ok: false, detail: 'got: tavra_list_access, tavra_profile' },
            { name: 'extension_session', ok: true },
            { name: 'grant_surface', ok: true },
          ],
        },
      ],
    })
  })

  it('says how to start the host where nothing listens, for each agent', async () => {
    // The port is free and nothing is started on it, so connections are refused.
    const port = await freePort()
    const result = await runDoctor({
      user,
      config: aConfig(port, ['custom-agent', 'codex-orvane-tavra']),
      registration,
    })
    const detail = `http://127.0.0.1:${port}/mcp: nothing is listening. Open your browser, unlock Orvane Tavra and turn on AI access in its popup: the browser starts the helper`
    // A single check for each agent: without a connection, the tools, the extension and the grants
    // are not looked at.
    const checks = [{ name: 'local_mcp', ok: false, detail }]
    // The expected list starts with codex-orvane-tavra although the config names custom-agent
    // first, so the order of the agents is tested as well.
    expect(result).toMatchObject({
      ok: false,
      clients: [
        { clientId: 'codex-orvane-tavra', ok: false, checks },
        { clientId: 'custom-agent', ok: false, checks },
      ],
    })
  })

  it('says the same of a host that ends while it is being checked', async () => {
    const config = aConfig(await freePort())
    const endpoint = await serveOpenVault(config)
    // Closes the server when the tools are asked for. By then the client has connected and the
    // first check has passed, so the failure comes from a later call and must still lead to the
    // same hint.
    const clientFactory = aClientFactory(async (listTools) => {
      await endpoint.close()
      return listTools()
    })
    const result = await runDoctor({ user, config, registration, clientFactory })
    expect(plainReport(result)).toContain(
      `PROBLEM  codex-orvane-tavra · Tavra helper: http://127.0.0.1:${config.port}/mcp: nothing is listening. Open`,
    )
  })

  it('never shows the token that was refused', async () => {
    // Takes just the port from the served config. The doctor then comes with custom-agent, a
    // client that this server was not given.
    const { port } = await aServedConfig()
    const result = await runDoctor({ user, config: aConfig(port, ['custom-agent']), registration })
    expect(result).toMatchObject({ ok: false, clients: [{ checks: [{ name: 'local_mcp', ok: false }] }] })
    // Searches for the id twice in a row, which occurs in the token. The id alone may appear, as
    // it names the agent in the result.
    expect(JSON.stringify(result)).not.toContain('custom-agentcustom-agent')
  })

  it('names a setup that is missing, for people and for programs', async () => {
    const home = await aHome()
    const printed = vi.spyOn(process.stdout, 'write').mockReturnValue(true)
    // Restores the output even when an expectation fails, so later tests can print again.
    onTestFinished(() => printed.mockRestore())
    const error = `Orvane Tavra MCP config is unavailable at ${home}/.orvane-tavra/mcp.json`

    // The user is read anew after the home was made, since the expected path lies in that home.
    // The shared one dates from the loading of the tests.
    expect(await runDoctorCommand([], thisUser())).toBe(1)
    expect(await runDoctorCommand(['--json'], thisUser())).toBe(1)
    // Each run writes once. People get the error with a hint about the setup, programs get the
    // bare error as JSON. Both end with status 1.
    expect(printed.mock.calls).toEqual([
      [`PROBLEM  Setup: ${error}. Run the setup (install-host) again.\n`],
      [`${JSON.stringify({ ok: false, error }, null, 2)}\n`],
    ])
  })
})

describe('the browsers', () => {
  /** Registers the host with two browsers, each of which has a manifest of its own. */
  async function aRegistration() {
    const home = await aHome()
    const hostPath = join(home, 'host')
    // An empty file is enough: the check needs the program to exist, and an empty script names no
    // other files to look for.
    await writeFile(hostPath, '')
    for (const folder of ['google-chrome', 'chromium']) await mkdir(join(home, '.config', folder), { recursive: true })
    const place = { platform: 'linux', home, env: {} } as const
    await registerNativeHost({ ...place, hostPath, extensionIds: [EXTENSION_ID] })
    // Tests damage this manifest and leave the one of Google Chrome alone, so a result can show a
    // working browser beside a broken one.
    const chromium = join(home, '.config/chromium/NativeMessagingHosts/com.orvane.tavra.mcp.json')
    const check = (extensionOrigins = [ORIGIN]) => checkRegistration({ extensionOrigins }, place)
    return { home, hostPath, chromium, check }
  }

  it('are a problem when an update has taken away the runtime of the host', async () => {
    const { hostPath, check } = await aRegistration()
    // The script names itself as the program, which exists, and a runtime that doesn't. The
    // runtime is thus the one thing missing.
    await writeFile(hostPath, launchScript({ platform: 'linux', runtime: '/node-24.1/node', program: hostPath }))
    expect(await check()).toMatchObject({ ok: false, detail: expect.stringContaining('missing (/node-24.1/node)') })
  })

  it('are named once the host is registered', async () => {
    const { check } = await aRegistration()
    expect(await check()).toEqual({
      name: 'browser_registration',
      ok: true,
      detail: 'registered for Google Chrome, Chromium',
    })
  })

  // Each case gives the new text of the manifest: broken JSON, another origin, or a path to a file
  // that isn't there. The closing quote in the last pattern ties it to the end of the path.
  it.each([
    ['unreadable manifest', () => '{'],
    [
      'manifest does not allow the configured extension',
      (text: string) => text.replace(ORIGIN, 'chrome-extension://b/'),
    ],
    ['helper program is missing', (text: string) => text.replace('/host"', '/deleted"')],
  ])('are a problem when one of them has this one: %s', async (problem, change) => {
    const { chromium, check } = await aRegistration()
    await writeFile(chromium, change(await readFile(chromium, 'utf8')))
    // One broken browser makes the check fail although the other works, and the detail names both,
    // the working one first.
    expect(await check()).toMatchObject({ ok: false, detail: `registered for Google Chrome; Chromium: ${problem}` })
  })

  it('are a problem when they know the extension of the store, but not the one that the owner uses', async () => {
    const { check } = await aRegistration()
    // The manifests allow the first origin but not the second, and every configured origin has to
    // be allowed. The detail starts with a problem because no browser counts as registered, and
    // the semicolon shows that another problem follows.
    expect(await check([ORIGIN, `chrome-extension://${'o'.repeat(32)}/`])).toMatchObject({
      ok: false,
      detail: expect.stringMatching(/^Google Chrome: manifest does not allow the configured extension;/),
    })
  })

  it('that know nothing of the host need the setup', async () => {
    const { home } = await aRegistration()
    // Removes both manifests with their folders. The host program itself remains, so the result
    // depends on what the browsers would find.
    await rm(join(home, '.config'), { recursive: true })
    expect(await checkRegistration({ extensionOrigins: [ORIGIN] }, { platform: 'linux', home, env: {} })).toMatchObject(
      {
        ok: false,
        detail: 'not registered with any Chromium browser. Run the setup (install-host) again',
      },
    )
  })

  it('are found on Windows through the registry, also for a home folder with accents', async () => {
    const manifest = 'C:\\Users\\José\\.orvane-tavra\\native-host\\com.orvane.tavra.mcp.json'
    const host = 'C:\\Users\\José\\.orvane-tavra\\native-host\\orvane-tavra-mcp-host.bat'
    const files: Record<string, string> = {
      [manifest]: JSON.stringify({ allowed_origins: [ORIGIN], path: host }),
      [host]: '',
    }
    const registered = await checkRegistration(
      { extensionOrigins: [ORIGIN] },
      {
        platform: 'win32',
        home: 'C:\\Users\\José',
        env: {},
        // The table holds paths with the accented letter. A path with the garbled letter is not
        // found in it.
        exists: async (path) => path in files,
        readText: async (path) => files[path]!,
        queryRegistry: async (key) => {
          // Fails for the other browsers, as a query for an absent key does. Those browsers are
          // skipped and not reported as problems.
          if (!key.includes('Edge') && !key.includes('Chromium')) throw new Error('no such key')
          // Returns the path with a replacement character for the accented letter. The comparison
          // turns both letters into a question mark, finds the known path equal and goes on with
          // that one, which exists in the table.
          return manifest.replace('é', '\uFFFD')
        },
      },
    )
    expect(registered).toMatchObject({ ok: true, detail: 'registered for Microsoft Edge, Chromium' })
  })
})

it('the default value of a registry key is read from what the system prints', async () => {
  const folder = await aHome()
  const tool = join(folder, 'reg.exe')
  // The script prints its answer for exactly these arguments and otherwise nothing. The value
  // contains a space and ends with a carriage return, so it must be read to the end of its line,
  // but without the line ending.
  await writeFile(
    tool,
    `#!/bin/sh\n[ "$*" = 'QUERY HKCU\\Key /ve' ] && printf '\\r\\nHKCU\\\\Key\\r\\n    (Default)    REG_SZ    C:\\\\a file.json\\r\\n\\r\\n'`,
    { mode: 0o700 },
  )
  // The folder comes first in the search path, so this script is found before any other tool of
  // that name.
  const env = { PATH: `${folder}${delimiter}${process.env.PATH}` }
  expect(await readRegistryDefault('HKCU\\Key', env)).toBe('C:\\a file.json')
})

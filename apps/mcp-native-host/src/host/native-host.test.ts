import { once } from 'node:events'
import { createServer } from 'node:http'
import { connect } from 'node:net'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { freePort } from '../../../server/test/free-port.ts'
import { aMcpClient, aNativeHost } from '../../test/a-native-host.ts'

const CODEX = 'codex-orvane-tavra'
const CUSTOM = 'my-agent'
const TOKEN = CODEX.repeat(2)

const USE = { name: 'tavra_use_credential', arguments: { grantId: 'grant-1', itemId: 'item-1' } }

describe('the native host', () => {
  it('carries a call of an AI app to the extension and its answer back', async () => {
    const { host, url, ended, connects, receives, says, log } = await aNativeHost()
    await connects()
    const client = await aMcpClient(url, TOKEN)
    const asking = client.callTool({ name: 'tavra_profile' })
    const { id } = await receives('profile')
    says({ kind: 'orvane-tavra-mcp-response', id, ok: true, result: { id: 'account-1' } })
    expect((await asking).structuredContent).toEqual({ id: 'account-1' })

    host.stdin.end()
    expect(await ended).toBe(0)
    expect(log()).toBe(
      `Orvane Tavra MCP listening on ${url}\nOrvane Tavra MCP bridge connected (${CODEX}, vault unlocked)\n`,
    )
  })

  it.each([
    ['the browser leaves', []],
    ['the browser leaves and ends the process', ['SIGTERM', 'SIGINT'] as const],
  ])('says that a use may have been made when %s, and ends', async (_case, signals) => {
    const { host, url, ended, connects, receives } = await aNativeHost()
    await connects()
    const client = await aMcpClient(url, TOKEN)
    const using = client.callTool(USE)
    await receives('useCredential')
    const idle = connect(Number(new URL(url).port), '127.0.0.1')
    onTestFinished(() => void idle.destroy())
    await once(idle, 'connect')

    const leftAt = performance.now()
    host.stdin.end()
    for (const signal of signals) host.kill(signal)
    expect(await using).toMatchObject({
      isError: true,
      content: [{ text: expect.stringMatching(/^USE_RESULT_UNKNOWN: /) }],
    })
    expect(await ended).toBe(0)
    expect(performance.now() - leftAt).toBeLessThan(2000)
  })

  it.each([
    [
      'does not allow every agent',
      { kind: 'orvane-tavra-mcp-extension-ready', allowedAgentIds: [] },
      'Orvane Tavra extension does not allow every configured MCP agent identity',
    ],
    ['confirms none', { kind: 'orvane-tavra-mcp-hello', agentIds: [] }, 'invalid Orvane Tavra bridge hello'],
  ])('says why and ends, when the extension %s', async (_case, message, cause) => {
    const { url, ended, connects, receives, says, log } = await aNativeHost()
    await connects()
    const client = await aMcpClient(url, TOKEN)
    const asking = client.callTool({ name: 'tavra_profile' })
    await receives('profile')
    says(message)
    expect(await asking).toMatchObject({ isError: true })
    expect(await ended).toBe(1)
    expect(log()).toContain(`\nOrvane Tavra MCP bridge closed: ${cause}\n`)
  })

  it('keeps what libraries print off the channel', async () => {
    const preloaded = "process.on('SIGUSR2',()=>console.log('A_WARNING'))"
    vi.stubEnv('NODE_OPTIONS', `--import=data:text/javascript,${preloaded}`)
    onTestFinished(() => void vi.unstubAllEnvs())
    const { host, logs, connects } = await aNativeHost()
    await logs('listening')
    host.kill('SIGUSR2')
    await logs('A_WARNING')
    await connects()
  })

  it('outlives a browser that no longer reads', async () => {
    const { host, url, ended, connects, says } = await aNativeHost()
    await connects()
    const client = await aMcpClient(url, TOKEN)
    host.stdout.destroy()
    host.stderr.destroy()
    // Each is logged.
    for (const unlocked of [false, true, false]) {
      says({ kind: 'orvane-tavra-mcp-hello', agentIds: [CODEX], unlocked })
      await new Promise((resolve) => setTimeout(resolve, 50))
    }
    says({ kind: 'orvane-tavra-mcp-extension-ready', allowedAgentIds: [CODEX] })
    await expect
      .poll(async () => (await client.callTool({ name: 'tavra_profile' })).content)
      .toMatchObject([{ text: 'BRIDGE_UNAVAILABLE: Orvane Tavra browser companion is not connected' }])
    host.stdin.end()
    expect(await ended).toBe(0)
  })
})

describe('a native host that can not start', () => {
  const failure = (message: string) => `Orvane Tavra MCP native host failed: ${message}\n`

  it.each([
    [
      'started by another extension',
      { callerOrigin: `chrome-extension://${'b'.repeat(32)}/` },
      'Native host caller is not the configured Orvane Tavra extension',
    ],
    ['with agents of the owner alone', { tokens: { [CUSTOM]: TOKEN } }, 'expectedAgentIds are required'],
    ['without a valid port', { port: 1 }, 'Orvane Tavra MCP port is invalid'],
  ])('%s ends at once', async (_case, options, message) => {
    const { ended, log } = await aNativeHost(options)
    expect(await ended).toBe(1)
    expect(log()).toBe(failure(message))
  })

  it('because two agents have one token, or its port is taken, greets the extension until the browser leaves', async () => {
    const port = await freePort()
    const other = createServer().listen(port, '127.0.0.1')
    onTestFinished(() => void other.close())
    await once(other, 'listening')
    for (const [options, message] of [
      [{ port }, `listen EADDRINUSE: address already in use 127.0.0.1:${port}`],
      [{ tokens: { [CODEX]: TOKEN, [CUSTOM]: TOKEN } }, 'bearer tokens must be unique per client'],
    ] as const) {
      const { host, ended, log, logs, says, receives } = await aNativeHost(options)
      await logs(failure(message))
      says({ kind: 'orvane-tavra-mcp-extension-ready', allowedAgentIds: [CODEX] })
      await receives('orvane-tavra-mcp-host-hello')
      host.stdin.end()
      expect(await ended).toBe(1)
      expect(log()).toBe(failure(message))
    }
  })
})

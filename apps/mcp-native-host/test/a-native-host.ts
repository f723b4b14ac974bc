import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Client, StreamableHTTPClientTransport } from '@modelcontextprotocol/client'
import { expect, onTestFinished } from 'vitest'
import { createFrameReader, encodeFrame } from '../../../packages/local-agents/src/native-messaging/frames.ts'
import { freePort } from '../../server/test/free-port.ts'
import { endpointUrl } from '../src/config/native-host-config.ts'
import { aHome } from './a-home.ts'

const PROGRAM = join(import.meta.dirname, '../bin/native-host.ts')
const EXTENSION_ID = 'a'.repeat(32)
const CODEX = 'codex-orvane-tavra'

interface HostOptions {
  /** The agents with their tokens. */
  tokens?: Record<string, string>
  port?: number
  callerOrigin?: string
}

interface Received {
  kind: string
  id: string
  /** That of a request. */
  method?: string
}

/**
 * Starts the native host as a browser does, in a home folder of its own, and stands in for the extension at the other end
 * of its pipes.
 */
export async function aNativeHost({
  tokens = { [CODEX]: CODEX.repeat(2) },
  port,
  callerOrigin = `chrome-extension://${EXTENSION_ID}/`,
}: HostOptions = {}) {
  port ??= await freePort()
  const folder = join(await aHome(), '.orvane-tavra')
  await mkdir(folder)
  const clients = Object.fromEntries(Object.entries(tokens).map(([clientId, token]) => [clientId, { token }]))
  await writeFile(join(folder, 'mcp.json'), JSON.stringify({ extensionIds: [EXTENSION_ID], port, clients }))

  const host = spawn(process.execPath, [PROGRAM, callerOrigin])
  onTestFinished(() => void host.kill('SIGKILL'))
  // The host may have ended before everything was written to it.
  host.stdin.on('error', () => {})
  const ended = once(host, 'close').then(([status]) => status as number | null)
  const received: Received[] = []
  const messagesIn = createFrameReader()
  host.stdout.on('data', (chunk) => {
    for (const message of messagesIn(chunk)) received.push(message as Received)
  })
  let log = ''
  host.stderr.on('data', (chunk) => {
    log += chunk
  })

  const says = (message: object) => host.stdin.write(encodeFrame({ version: 1, ...message }))
  const logs = (line: string) => expect.poll(() => log).toContain(line)
  /** Waits for what the host sends next of this kind or method. */
  async function receives(what: string) {
    const next = () => received.findIndex(({ kind, method }) => kind === what || method === what)
    await expect.poll(next, { message: `${what} among what the host has sent` }).not.toBe(-1)
    return received.splice(next(), 1)[0]!
  }

  async function connects() {
    const agentIds = Object.keys(tokens)
    says({ kind: 'orvane-tavra-mcp-extension-ready', allowedAgentIds: agentIds })
    await receives('orvane-tavra-mcp-host-hello')
    says({ kind: 'orvane-tavra-mcp-hello', agentIds, unlocked: true })
    await logs('bridge connected')
  }

  return { host, url: endpointUrl(port), ended, log: () => log, logs, says, receives, connects }
}

/** Connects the official client, as the AI app to which the token belongs. */
export async function aMcpClient(url: string, token: string): Promise<Client> {
  const client = new Client({ name: 'an-ai-app', version: '1.0.0' })
  const requestInit = { headers: { authorization: `Bearer ${token}` } }
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit }))
  onTestFinished(() => client.close())
  return client
}

/** Another user of this computer has opened the port before the browser could start the native host. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { buffer, text } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { createOrvaneTavraMcpHandler } from '@orvane-tavra/tavra-mcp/transports'
import { expect, it, onTestFinished, vi } from 'vitest'
import { aToolService } from '../../../../packages/tavra-mcp/src/test/tool-service.ts'
import { freePort } from '../../../server/test/free-port.ts'
import { aHome, thisUser } from '../../test/a-home.ts'
import { serveOpenVault, WITH_PATIENCE } from '../../test/an-open-vault.ts'
import { endpointUrl, type NativeHostConfig } from '../config/native-host-config.ts'
import { installNativeHost } from '../install/install-native-host.ts'
import { answerChallenge, assertHostKnowsToken } from './host-proof.ts'

/**
 * Plays the part of the program behind the port: it gets each request as a web `Request` and gives
 * back what the caller will see.
 */
type Answer = (request: Request) => Promise<Response>

/** Opens the port and returns the list of what arrives there. */
async function anImpostor(port: number, answer: Answer): Promise<string[]> {
  // The same array is returned at once and filled later, so a test reads it after the programs
  // have run.
  const received: string[] = []
  const server = createServer(async (request, response) => {
    // Only a POST has its body read, since a `Request` with method GET and a body can't be
    // constructed.
    const body = request.method === 'POST' ? await buffer(request) : undefined
    // Raw header names and values are kept together with the body, so a token sent in either place
    // would be found by a plain text search.
    received.push([...request.rawHeaders, body].join('\n'))
    // These two are about the thief's own connection.
    const { host: _host, connection: _connection, ...headers } = request.headers
    const asked = new Request(endpointUrl(port), { method: request.method, headers: headers as HeadersInit, body })
    const answered = await answer(asked)
    response.writeHead(answered.status, Object.fromEntries(answered.headers))
    // Our programs leave before an answer without an end.
    await pipeline(answered.body ?? [], response).catch(() => {})
  })
  await once(server.listen(port, '127.0.0.1'), 'listening')
  // Closing the server alone would wait for connections that are still open, such as those of an
  // answer without an end.
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return received
}

async function run(program: string, args: string[] = [], input = '') {
  const env = { ...process.env, CONTROL_PLANE_API_KEY: 'key' }
  const path = join(import.meta.dirname, `../../bin/${program}.ts`)
  const child = spawn(process.execPath, [WITH_PATIENCE, path, ...args], { env })
  child.stdin.end(input)
  // Both streams are read while waiting for the end: a child whose pipe fills up would otherwise
  // block and never close.
  const [output, errors] = await Promise.all([text(child.stdout), text(child.stderr), once(child, 'close')])
  return { status: child.exitCode, output, errors }
}

// Each case builds its answer from the installed configuration, because the last one has to start
// a host with the same tokens.
it.each<[string, (config: NativeHostConfig) => Promise<Answer>]>([
  ['serves tools of its own', async () => createOrvaneTavraMcpHandler({ service: aToolService() }).fetch],
  [
    'answers without an end',
    async () => async () => new Response(new ReadableStream({ start: (answer) => answer.enqueue(Buffer.from(' ')) })),
  ],
  [
    'passes everything on to the host, which has moved to another port',
    async (config) => {
      // This host knows the right token, but it signs the origin with its own port. The proof
      // passed back therefore differs from the one expected for the impostor's port.
      const port = await freePort()
      await serveOpenVault({ ...config, port })
      return (request) => fetch(endpointUrl(port), request)
    },
  ],
])('gets no token from any of our programs when it %s', async (_case, answerOf) => {
  const home = await aHome()
  const port = await freePort()
  const { config } = await installNativeHost({ argv: [`--port=${port}`], user: thisUser(), writeOutput: false })
  const received = await anImpostor(port, await answerOf(config))
  const tunnelClient = join(home, 'tunnel-client')
  await writeFile(tunnelClient, '#!/bin/sh\necho started', { mode: 0o700 })
  const use = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name: 'tavra_use_credential' } }

  // All four programs meet the same impostor at once, so `received` holds what any of them sent.
  const [headers, bridge, tunnel, doctor] = await Promise.all([
    run('codex-headers'),
    run('claude-desktop-bridge', [`--url=${endpointUrl(port)}`], JSON.stringify(use)),
    run('tunnel', [`--tunnel-id=tunnel_${'0f'.repeat(16)}`, `--tunnel-client=${tunnelClient}`]),
    run('doctor'),
  ])

  const problem = `another program answers at ${endpointUrl(port)}, and it doesn't know this agent's key`
  expect(headers).toEqual({ status: 1, output: '', errors: expect.stringContaining(problem) })
  expect(tunnel).toEqual({ status: 1, output: '', errors: expect.stringContaining(problem) })
  // The bridge reports the failure as a JSON-RPC error under the id of the request, 1, where the
  // app that asked will look for it.
  expect(JSON.parse(bridge.output)).toMatchObject({ id: 1, error: { message: expect.stringContaining(problem) } })
  expect(doctor).toMatchObject({ status: 1, output: expect.stringContaining(`Tavra helper: ${problem}`) })

  // Without this count the next check would also pass if no program had reached the impostor.
  expect(received.length).toBeGreaterThanOrEqual(4)
  for (const { token } of Object.values(config.clients)) expect(received.join('\n')).not.toContain(token)
})

const AGENT = { clientId: 'codex-orvane-tavra', token: 'c'.repeat(64), authorizationFile: null }

it('a proof can not be used again', async () => {
  const port = await freePort()
  const headers = { 'orvane-tavra-host-challenge': `${AGENT.clientId} ${'n'.repeat(43)}` }
  // The challenge has the expected form, an id and 43 characters, so a real proof comes back. It
  // is bound to this nonce and this port.
  const earlier = answerChallenge(new Request(endpointUrl(port), { headers }), { [AGENT.clientId]: AGENT })!
  // An HMAC-SHA256 has 32 bytes, which make 43 characters in base64url without padding.
  expect(earlier.headers.get('orvane-tavra-host-proof')).toMatch(/^[\w-]{43}$/)
  await anImpostor(port, async () => earlier)
  // The port and the token are right here. Only the nonce differs, since each call draws a new
  // one.
  await expect(assertHostKnowsToken(endpointUrl(port), AGENT)).rejects.toThrow('another program answers')
})

it('a program that takes the connection and says nothing is left after a few seconds', async () => {
  const port = await freePort()
  await anImpostor(port, () => new Promise(() => {}))
  // Taken before the spy is set, or the replacement would call itself.
  const { timeout } = AbortSignal
  const waits = vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => timeout.call(AbortSignal, 50))
  onTestFinished(() => waits.mockRestore())
  await expect(assertHostKnowsToken(endpointUrl(port), AGENT)).rejects.toThrow(
    "a program listens and doesn't answer in time",
  )
  // The spy waits 50 ms whatever it is asked for, so the real limit is read from its recorded
  // argument.
  expect(waits.mock.calls[0]![0]).toBeLessThanOrEqual(5000)
})

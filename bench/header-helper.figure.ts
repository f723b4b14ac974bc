/** AI apps on the owner's computer start a helper for the header with which they reach the tools, and wait for it. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { AgentId } from '@orvane-tavra/local-agents/agent-ids'
import { defaultConfigPath } from '../apps/mcp-native-host/src/config/config-file.ts'
import { endpointUrl } from '../apps/mcp-native-host/src/config/native-host-config.ts'
import { answerChallenge } from '../apps/mcp-native-host/src/host-proof/host-proof.ts'
import { type Figure, ratio } from './compare.ts'

const HELPER = fileURLToPath(new URL('../apps/mcp-native-host/bin/codex-headers.ts', import.meta.url))
const clientId = AgentId.CODEX
const token = 'a'.repeat(64)

/**
 * Sets up a home folder as the helper expects it: a config file with the host's port and the path
 * of a second file, which holds the header. The host runs in this process and answers the helper's
 * challenge.
 */
async function measure(): Promise<number> {
  const home = mkdtempSync(join(tmpdir(), 'bench-header-'))
  const authorizationFile = join(home, 'bearer.txt')
  const host = createServer(async ({ headers, socket }, response) => {
    // The port is taken from the connection, as it isn't known yet when this handler is written.
    const asked = new Request(endpointUrl(socket.localPort!), { headers: headers as HeadersInit })
    const proof = await answerChallenge(asked, { [clientId]: { clientId, token, authorizationFile } })
    // Status and headers are the whole answer. A request that gets no proof fails here.
    response.writeHead(proof!.status, Object.fromEntries(proof!.headers)).end()
  })
  await once(host.listen(0, '127.0.0.1'), 'listening')
  const { port } = host.address() as AddressInfo
  const configPath = defaultConfigPath(home)
  mkdirSync(dirname(configPath), { recursive: true })
  writeFileSync(authorizationFile, `Bearer ${token}\n`, { mode: 0o600 })
  writeFileSync(configPath, JSON.stringify({ port, clients: { [clientId]: { authorizationFile } } }))
  // The least that any helper costs is the start of Node itself.
  const empty = join(home, 'empty.mjs')
  writeFileSync(empty, '')

  // Completes when the program's output ends, and doesn't look at its exit code. `HOME` is the
  // only variable passed on, so the helper looks in the temporary folder and not in the real home.
  const run = (file: string) => text(spawn(process.execPath, [file], { env: { HOME: home } }).stdout)
  const value = await ratio(
    async () => {
      // A helper that fails early would otherwise count as a fast one.
      if (!(await run(HELPER)).includes(token)) throw new Error('the header is missing')
    },
    () => run(empty),
  )
  host.close()
  rmSync(home, { recursive: true })
  return value
}

export const figures: Figure[] = [
  {
    name: 'the header with which an AI app reaches the tools, to an empty program',
    // 100 ms. The helper's modules are TypeScript, which Node reads as it is, and the host proves itself first.
    limit: 5,
    measure,
  },
]

/** AI apps start the adapter of Agent Shield each time, and wait until it answers. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildShieldBridge } from '../apps/mcp-native-host/src/agent-shield/build-shield-bridge.ts'
import { type Figure, ratio } from './compare.ts'

const FIRST_REQUEST = { jsonrpc: '2.0', id: 1, method: 'initialize', params: {} }

async function measure(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-agent-shield-'))
  await buildShieldBridge(folder)
  const empty = join(folder, 'empty.mjs')
  writeFileSync(empty, '')

  async function startAdapter() {
    const env = { ORVANE_TAVRA_SHIELD_PIPE: 'OrvaneTavra.Measured' }
    const adapter = spawn(process.execPath, [join(folder, 'bridge/shield-mcp-agent.mjs')], { env })
    // The newline ends the message, and closing the input tells the adapter that no more will
    // come.
    adapter.stdin.end(`${JSON.stringify(FIRST_REQUEST)}\n`)
    // The first chunk of output ends the measured time; the adapter's exit isn't awaited.
    await once(adapter.stdout, 'data')
  }
  // The empty program is timed until it exits, which gives the bare cost of starting Node.js. As a
  // ratio, the figure depends less on the machine: 150 ms against 50 ms would be 3, just the
  // limit.
  const value = await ratio(startAdapter, () => once(spawn(process.execPath, [empty], { env: {} }), 'exit'))
  rmSync(folder, { recursive: true })
  return value
}

export const figures: Figure[] = [
  { name: "Agent Shield's adapter from its start to its first answer, to an empty program", limit: 3, measure },
]

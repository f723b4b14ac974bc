/*
 * Checks which configuration file is read, first by asking `configPathInUse` directly, then by
 * starting each command-line program as a process of its own. The process test names a file whose
 * only content is a refused security mode, so the refusal in the output proves that the program
 * opened that very file.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, it } from 'vitest'
import { aHome } from '../../test/a-home.ts'
import { configPathInUse } from './config-file.ts'

it.each([
  ['another file where the environment names one', '/other.json', '/other.json'],
  ['the usual file where it names none', '', '/home/ada/.orvane-tavra/mcp.json'],
  ['the usual file where it says nothing of it', undefined, '/home/ada/.orvane-tavra/mcp.json'],
])('programs read %s', (_which, ORVANE_TAVRA_MCP_CONFIG, path) => {
  expect(configPathInUse({ home: '/home/ada', env: { ORVANE_TAVRA_MCP_CONFIG } })).toBe(path)
})

it.each([
  ['native-host', []],
  ['codex-headers', []],
  ['claude-headers', []],
  ['client-headers', ['--client-id=mine']],
  ['claude-desktop-bridge', []],
  ['doctor', []],
  ['tunnel', []],
])('the program %s heeds what its environment names', async (program, args) => {
  const path = join(await aHome(), 'other.json')
  // `loadNativeHostConfig` refuses this mode before it looks at extensions, port or agents, so the
  // file needs nothing else.
  await writeFile(path, '{ "nativeSecurityMode": "isolated" }')
  const child = spawn(process.execPath, [join(import.meta.dirname, `../../bin/${program}.ts`), ...args], {
    env: { ...process.env, ORVANE_TAVRA_MCP_CONFIG: path },
  })
  child.stdin.end('{ "id": 1, "method": "ping" }')
  // Both streams are drained while waiting for the end, since a child blocked on a full pipe would
  // never close.
  const [output, errors] = await Promise.all([text(child.stdout), text(child.stderr), once(child, 'close')])
  expect(output + errors).toContain('Native isolation requires an OS-attested broker')
})

/*
 * Calls the command's `main` in this process and compares its exit code and everything it writes.
 * Code 2, with the usage, is for a start that fails before anything listens; code 1 is for a port
 * that can't be had. One ticket serves all cases, through a variable and through a file in a
 * temporary folder.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { buildTicketString } from '../ticket/ticket-string.ts'
import { main } from './main.ts'

/**
 * Filler, but it has to parse: the test of the taken port gets as far as listening.
 */
const TICKET = buildTicketString({
  authority: 'relay.example',
  routeId: 'a'.repeat(32),
  spki: 'b'.repeat(64),
  bearer: 'c'.repeat(43),
})
const USAGE = 'usage: tavra-agent (--ticket-env NAME | --ticket-file PATH) [--port N]\n'

const folder = mkdtempSync(join(tmpdir(), 'agent-'))
afterAll(() => rmSync(folder, { recursive: true }))
/**
 * Written while the file loads and not in a hook, since the table below already uses the path.
 */
const file = join(folder, 'ticket')
// The line break at the end must do no harm to the ticket.
writeFileSync(file, `${TICKET}\n`)

async function run(args: string[], env: Record<string, string> = { TICKET }) {
  const written = { out: '', err: '' }
  // Collects in place of the process's own streams, piece by piece.
  const into = (name: 'out' | 'err') => ({ write: (text: string) => (written[name] += text) })
  const code = await main(args, env, { out: into('out'), err: into('err') })
  return { code, ...written }
}

it.each([
  ['a ticket among the arguments', ['--ticket', TICKET], 'unknown or unsafe argument'],
  ['a ticket alone', [TICKET], 'unknown or unsafe argument'],
  [
    'both places',
    ['--ticket-env', 'TICKET', '--ticket-file', file],
    'give exactly one of --ticket-env or --ticket-file',
  ],
  ['no place', ['--port', '0'], 'give exactly one of --ticket-env or --ticket-file'],
  ['a port above 65535', ['--port', '65536'], 'invalid port'],
  ['a port in hex', ['--port', '0x10'], 'invalid port'],
  ['no port', ['--ticket-env', 'TICKET', '--port'], 'missing value'],
  ['an option in place of a value', ['--port', '--ticket-env'], 'missing value'],
  ['a ticket as the name of a variable', ['--ticket-env', TICKET], 'invalid environment variable name'],
  ['a variable that is not set', ['--ticket-env', 'OTHER'], 'environment variable OTHER is not set'],
  ['a file that is not there', ['--ticket-file', join(folder, 'other')], 'could not read the ticket file'],
  ['something else than a ticket', ['--ticket-file', import.meta.filename], 'malformed ticket'],
])('started with %s, it says so and how it is used', async (_what, args, message) => {
  // The whole output is compared, so a ticket given by mistake can't slip into it unnoticed.
  expect(await run(args)).toEqual({ code: 2, out: '', err: `tavra-agent: ${message}\n${USAGE}` })
})

it('says when its port is taken', async () => {
  const other = createServer()
  await once(other.listen(0, '127.0.0.1'), 'listening')
  const { port } = other.address() as AddressInfo
  const ended = await run(['--ticket-file', file, '--port', String(port)])
  // Closed before the check, so that a failing check doesn't leave it listening.
  other.close()
  expect(ended).toEqual({ code: 1, out: '', err: 'tavra-agent: could not listen on 127.0.0.1\n' })
})

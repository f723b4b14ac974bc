/*
 * Starts the stdio program as a real child process and calls one tool through it, once for each
 * protocol revision in the shared list. The client negotiates in the given mode, and the test
 * first confirms which revision came out.
 */
import { fileURLToPath } from 'node:url'
import { Client } from '@modelcontextprotocol/client'
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio'
import { expect, it } from 'vitest'
import { REVISIONS } from '../test/clients.ts'

const PROGRAM = fileURLToPath(new URL('../test/stdio-program.ts', import.meta.url))

it.each(REVISIONS)('an agent that starts the program uses the tools over revision %s', async (revision, mode) => {
  const client = new Client({ name: 'test-client', version: '1.0.0' }, { versionNegotiation: { mode } })
  // `process.execPath` runs the program with the same Node binary as the test.
  await client.connect(new StdioClientTransport({ command: process.execPath, args: [PROGRAM] }))
  try {
    expect(client.getNegotiatedProtocolVersion()).toBe(revision)
    expect(await client.callTool({ name: 'tavra_use_credential', arguments: { grantId: 'grant-1' } })).toMatchObject({
      structuredContent: { status: 'succeeded' },
    })
  } finally {
    await client.close()
  }
})

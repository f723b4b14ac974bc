/*
 * Runs the relay as a process of its own and judges it by its output, its exit code and what its
 * clients see. The certificates go to a temporary folder, and their paths reach the relay through
 * its environment. It is told to listen on port 0, so the clients learn the real address from the
 * line it prints.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { afterAll, expect, it, onTestFinished } from 'vitest'
import { aVaultServer, clientsOf, identity } from '../test/a-relay.ts'

const folder = mkdtempSync(join(tmpdir(), 'relay-'))
const vault = await aVaultServer()
afterAll(async () => {
  rmSync(folder, { recursive: true })
  await vault.close()
})

/**
 * `env` is the child's whole environment, so no setting of the machine that runs the tests slips
 * in. The kill at the end keeps a failed test from leaving a relay behind.
 */
function startRelay(env: Record<string, string>) {
  const main = fileURLToPath(new URL('./main.ts', import.meta.url))
  const child = spawn(process.execPath, [main], { env, stdio: ['ignore', 'pipe', 'pipe'] })
  onTestFinished(() => void child.kill('SIGKILL'))
  return child
}

it('runs as a program, lets a call end before it stops, and logs nothing about it', async () => {
  for (const [name, content] of Object.entries(identity)) writeFileSync(join(folder, name), content)
  const child = startRelay({
    TAVRA_RELAY_LISTEN: '127.0.0.1:0',
    TAVRA_RELAY_TLS_CERT_FILE: join(folder, 'cert'),
    TAVRA_RELAY_TLS_KEY_FILE: join(folder, 'key'),
    TAVRA_RELAY_VAULT: vault.url,
    TAVRA_RELAY_VAULT_CA_FILE: join(folder, 'ca'),
    TAVRA_RELAY_CLIENT_CERT_FILE: join(folder, 'cert'),
    TAVRA_RELAY_CLIENT_KEY_FILE: join(folder, 'key'),
  })
  const errors = text(child.stderr)
  const [greeting] = await once(child.stdout, 'data')
  const [, address = ''] = /^Orvane Tavra relay listening on (wss:\/\/127\.0\.0\.1:\d+)\n$/.exec(greeting) ?? []
  const laterOutput = text(child.stdout)

  const { pc, agent } = clientsOf(address)
  const route = vault.aRoute()
  const busy = await pc(route)
  const caller = await agent(route)
  caller.send(Buffer.from('question'))
  await once(busy, 'message')
  // Opened only once `busy` is taken, since a newer free line would replace an older one.
  const free = await pc(route)

  child.kill('SIGTERM')
  expect(await once(free, 'close')).toEqual([1001, Buffer.alloc(0)])
  busy.send(Buffer.from('answer'))
  expect(String(await once(caller, 'message'))).toContain('answer')
  caller.close(1000)
  // Code 0 and no signal: the process ends by itself once nothing keeps it running.
  expect(await once(child, 'exit')).toEqual([0, null])
  expect(await Promise.all([errors, laterOutput])).toEqual(['', ''])
})

it('does not start with a setting missing, and names it', async () => {
  const child = startRelay({})
  expect(await text(child.stderr)).toBe('TAVRA_RELAY_LISTEN is missing\n')
  // The exit may come before the output has ended, and its event doesn't come twice.
  expect(child.exitCode ?? (await once(child, 'exit'))[0]).toBe(1)
})

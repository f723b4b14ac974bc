/** Agents use logins through real processes, and somebody dies in the middle. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readFile } from 'node:fs/promises'
import { connect } from 'node:net'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { aFolder } from '../../../../packages/local-agents/test/a-folder.ts'
import { receipt } from '../../../../packages/tavra-mcp/src/test/tool-service.ts'
import { aShieldedApp, aShieldHost, inContainer, PIPE_NAME } from '../../test/a-shield-host.ts'
import { shieldPipePath } from './adapter/shield-pipe.ts'

const AGENTS = ['agent-0000000000000001', 'agent-0000000000000002'] as const
const USE = { grantId: 'grant-1', itemId: 'item-1' }
const USED = { status: 'succeeded', output: { used: true }, receipt }
const PROFILE = { id: 'account-1' }
const ACTIVITY = { auditEvents: [], executionReceipts: [] }

/**
 * Makes one folder for each agent, in which its pipe is found. The folder around them also holds
 * `replays.json`, so a second host started on it carries on from the first.
 */
async function containers() {
  const folder = await aFolder()
  for (const agentId of AGENTS) await mkdir(join(folder, agentId))
  return folder
}

function isRunning(pid: number) {
  try {
    // Signal 0 only asks whether the process exists. For one that is gone, `kill` throws.
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

type Host = Awaited<ReturnType<typeof aShieldHost>>
// The browser's death is played by closing the host's standard input.
it.each<[string, (host: Host) => void]>([
  ['host', ({ host }) => host.kill('SIGKILL')],
  ['owner’s worker', ({ workerPid }) => process.kill(workerPid(), 'SIGKILL')],
  ['browser', ({ host }) => host.stdin.destroy()],
])('a use is never taken for failed, and never made again, when the %s dies in it', async (_who, kill) => {
  const folder = await containers()
  const first = await aShieldHost(folder, [...AGENTS])
  const app = await aShieldedApp(folder, AGENTS[0])
  // Left pending, because the kill has to come after the request has reached the browser and
  // before any answer.
  const lost = app.call('tavra_use_credential', USE)
  expect(await first.receives()).toMatchObject({ method: 'useCredential', agentId: AGENTS[0] })
  // Taken while the worker still lives, to check later that it doesn't outlive its host.
  const workerPid = first.workerPid()
  kill(first)
  // The call ends with a text and doesn't reject. The browser may have made the use already, so
  // the agent must hear that the result is unknown, not that it failed.
  expect(await lost).toMatch(/^USE_RESULT_UNKNOWN: /)
  await first.ended
  await expect.poll(() => isRunning(workerPid)).toBe(false)
  // No host runs now, and the repeat is still refused as blocked, not as a lost connection.
  expect(await app.call('tavra_use_credential', USE)).toMatch(/^USE_BLOCKED_UNKNOWN: /)

  const second = await aShieldHost(folder, [...AGENTS])
  // A new host doesn't lift the block. Only the look at recent activity below does, and the use
  // after it goes through.
  expect(await app.call('tavra_use_credential', USE)).toMatch(/^USE_BLOCKED_UNKNOWN: /)
  const looks = app.call('tavra_recent_activity')
  expect(await second.answers(ACTIVITY)).toMatchObject({ method: 'recentActivity' })
  expect(await looks).toEqual(ACTIVITY)
  const next = app.call('tavra_use_credential', USE)
  await second.answers(USED)
  expect(await next).toMatchObject({ status: 'succeeded' })
  // `received` holds the requests that no test step has taken yet. Both lists are empty, so
  // neither blocked use reached a browser.
  expect([...first.received, ...second.received]).toEqual([])
  const spent = JSON.parse(await readFile(join(folder, 'replays.json'), 'utf8'))
  // The lost use, the look and the last use went through a host, which makes three entries across
  // both hosts. The two blocked uses left none.
  expect(spent).toHaveLength(3)
})

it('a use is made once when the AI app dies in it, and the next app is served', async () => {
  const folder = await containers()
  const browser = await aShieldHost(folder, [...AGENTS])
  const app = await aShieldedApp(folder, AGENTS[0])
  // The client rejects when its process dies. The handler is attached at once, so the rejection is
  // never unhandled.
  const lost = app.call('tavra_use_credential', USE).catch(() => 'gone')
  const request = await browser.receives()
  process.kill(app.pid, 'SIGKILL')
  expect(await lost).toBe('gone')

  const next = await aShieldedApp(folder, AGENTS[0])
  // The first is still under way in the browser.
  expect(await next.call('tavra_use_credential', USE)).toContain('the login may have been filled in')
  // The other agent is served although the first agent's use has no answer yet.
  const other = (await aShieldedApp(folder, AGENTS[1])).call('tavra_use_credential', USE)
  expect(await browser.answers(USED)).toMatchObject({ agentId: AGENTS[1] })
  expect(await other).toMatchObject({ status: 'succeeded' })
  expect(request).toMatchObject({ agentId: AGENTS[0] })
  // The second app's use for the same agent never came to the browser.
  expect(browser.received).toEqual([])
})

it('a use that the AI app gives up is never made after that, and one under way counts as lost', async () => {
  const folder = await containers()
  const browser = await aShieldHost(folder, [...AGENTS])
  // The client itself is needed here, since a use is given up through the signal of its call.
  const { client, call } = await aShieldedApp(folder, AGENTS[0])
  const interrupt = new AbortController()
  const use = { name: 'tavra_use_credential', arguments: USE }
  const uses = [1, 2].map(() => client.callTool(use, { signal: interrupt.signal }))
  const next = call('tavra_profile')
  // Three calls are waiting, but only the first use has reached the browser: one agent's calls go
  // there one at a time.
  await expect.poll(() => browser.received).toHaveLength(1)
  interrupt.abort()
  expect(await Promise.allSettled(uses)).toMatchObject([{ status: 'rejected' }, { status: 'rejected' }])
  // Giving up doesn't call back what the browser already has, so the first use is still there to
  // be answered. The next request is the profile, which shows that the second use was dropped from
  // the queue.
  expect(await browser.answers(USED)).toMatchObject({ method: 'useCredential' })
  expect(await browser.answers(PROFILE)).toMatchObject({ method: 'profile' })
  expect(await next).toEqual(PROFILE)
  // The answer came after the app had given up, so the app never saw it and has to look first.
  expect(await call('tavra_use_credential', USE)).toMatch(/^USE_BLOCKED_UNKNOWN: /)
})

it('the uses that wait for their turn are never made once the AI app is gone', async () => {
  const folder = await containers()
  const browser = await aShieldHost(folder, [...AGENTS])
  // Starts the adapter without a client, so that the test can send several calls at once and then
  // close both pipes under it.
  const { command, args, cwd } = inContainer(folder, AGENTS[0])
  const adapter = spawn(command, args, { cwd })
  onTestFinished(() => void adapter.kill('SIGKILL'))
  const params = { name: 'tavra_use_credential', arguments: USE }
  const requests = [1, 2, 3].map((id) => ({ id, method: 'tools/call', params }))
  for (const request of [{ id: 0, method: 'initialize' }, ...requests]) {
    adapter.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...request })}\n`)
  }
  await expect.poll(() => browser.received).toHaveLength(1)
  adapter.stdin.destroy()
  adapter.stdout.destroy()
  // Ends the first use and with it the wait of the other two. If they were still queued, the next
  // would go to the browser now.
  await browser.answers(USED)
  // The adapter has to end by itself. The kill above is only there for a test that fails.
  await once(adapter, 'exit')
  expect(browser.received).toEqual([])
})

it('an agent whose use took too long looks before it uses more', async () => {
  const folder = await containers()
  const worker = join(import.meta.dirname, '../../bin/isolated-owner-worker.ts')
  const browser = await aShieldHost(folder, [...AGENTS], worker, '1000')
  const app = await aShieldedApp(folder, AGENTS[0])
  // This returns before the browser has answered. The answer that follows comes too late to change
  // what the agent was told.
  expect(await app.call('tavra_use_credential', USE)).toContain('the login may have been filled in')
  await browser.answers(USED)
  // The refusal begins with `DENIED` here, unlike the block in the tests above, but a look at
  // recent activity lifts it just the same.
  expect(await app.call('tavra_use_credential', USE)).toMatch(/^DENIED: /)
  const looks = app.call('tavra_recent_activity')
  await browser.answers(ACTIVITY)
  expect(await looks).toEqual(ACTIVITY)
  const next = app.call('tavra_use_credential', USE)
  await browser.answers(USED)
  expect(await next).toMatchObject({ status: 'succeeded' })
})

it('an agent that breaks every rule of the pipe keeps no other from its logins', async () => {
  const folder = await containers()
  const browser = await aShieldHost(folder, [...AGENTS])
  const app = await aShieldedApp(folder, AGENTS[1])
  // One use goes through first, so a failure at the end can only come from what the other agent
  // did in between.
  const served = app.call('tavra_use_credential', USE)
  await browser.answers(USED)
  expect(await served).toMatchObject({ status: 'succeeded' })

  const hostile = async (bytes: string | Buffer) => {
    const socket = connect(join(folder, AGENTS[0], shieldPipePath(PIPE_NAME)))
    // Without a listener, a connection reset by the other side would be thrown and end the test
    // run.
    socket.on('error', () => {})
    await once(socket, 'connect')
    socket.write(bytes)
    return socket
  }
  // `text.length` counts characters, which equals the bytes only because these texts are plain
  // ASCII. The header has the byte order of the machine, which must be little-endian.
  const frameOf = (text: string) => Buffer.concat([Buffer.from(Uint32Array.of(text.length).buffer), Buffer.from(text)])
  // Comes to 16,011 bytes, below the 16,384 allowed for a request, so its depth is what gets
  // tested and not its length.
  const deep = `{"params":${'['.repeat(8000)}${']'.repeat(8000)}}`
  // The first four bytes of the HTTP line, read as a length, give 542,393,671, far beyond the
  // limit. The other two have a valid length and fail on their content. Each time the other side
  // has to close the connection.
  for (const bytes of ['GET / HTTP/1.1', frameOf('[]'), frameOf(deep)]) await once(await hostile(bytes), 'close')
  // It hangs up each time, and the browser never answers.
  for (let n = 0; n < 20; n++) {
    const request = { version: 1, requestId: `request-${n}`, method: 'listAccess', params: {} }
    const socket = await hostile(frameOf(JSON.stringify(request)))
    // Only the first request gets to the browser, where it stays open. The later ones must be
    // answered without it, or this would wait forever.
    await (n === 0 ? browser.receives() : once(socket, 'data'))
    socket.destroy()
  }
  const next = app.call('tavra_use_credential', USE)
  // The next request that the browser gets is the other agent's, so none of the 19 later ones was
  // passed on.
  expect(await browser.answers(USED)).toMatchObject({ agentId: AGENTS[1] })
  expect(await next).toMatchObject({ status: 'succeeded' })
})

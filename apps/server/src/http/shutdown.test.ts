import { EventEmitter, once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { expect, it, vi } from 'vitest'
import { tendConnections } from './connections.ts'
import { installGracefulShutdown, type Worker } from './shutdown.ts'

/**
 * Signals are plain events here and `exit` only records its status, so the test run itself goes
 * on.
 */
class FakeProcess extends EventEmitter {
  exitCode: number | undefined
  exit = vi.fn<(status: number) => void>()
}

/** Starts a server with one open request on a connection that is kept alive, and its shutdown. */
async function busyServer({ workers = [], timeoutMs = 60_000 }: { workers?: Worker[]; timeoutMs?: number } = {}) {
  const server = createServer()
  tendConnections(server)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const process = new FakeProcess()
  const log = vi.fn()
  const stop = installGracefulShutdown({ servers: [server], workers, process, log, timeoutMs, forceExitMs: 100 })

  const { port } = server.address() as AddressInfo
  // Without a listener, an error on a connection that the server breaks off would be thrown and
  // fail the run.
  const client = connect(port, '127.0.0.1').on('error', () => {})
  client.write('GET / HTTP/1.1\r\nhost: a\r\n\r\n')
  // `once` gives the arguments of the event, request and response. Nobody has answered yet, so the
  // request stays open until a test ends the response.
  const [, response] = (await once(server, 'request')) as [unknown, ServerResponse]
  return { server, port, process, log, stop, client, response }
}

it('lets the open request finish, and waits for no other connection', async () => {
  const order: string[] = []
  const worker: Worker = { stop: () => order.push('stop'), drain: async () => order.push('drain') }
  const { port, process, log, stop, client, response } = await busyServer({ workers: [worker] })
  const silent = connect(port, '127.0.0.1')
  await once(silent, 'connect')

  process.emit('SIGTERM')
  process.emit('SIGINT')
  // The second signal must not stop the worker again, and draining has to wait while the response
  // is open.
  expect(order).toEqual(['stop'])
  response.end('done')
  // `toArray` completes only when the connection ends, so this also proves that the kept-alive
  // connection gets closed.
  const answer = (await client.toArray()).join('')
  // Joins the shutdown that the signal began: the order below still has a single "stop".
  await stop()
  expect(answer).toContain('done')
  expect(order).toEqual(['stop', 'drain'])
  expect(process.exit.mock.calls).toEqual([[0]])
  expect(log).not.toHaveBeenCalled()
})

it('breaks off what is still open at the deadline, and reports it', async () => {
  const { process, log, stop, client } = await busyServer({ timeoutMs: 500 })
  process.emit('SIGINT')
  await once(client, 'close')
  await stop()
  expect(log.mock.calls).toEqual([['Orvane Tavra graceful shutdown timed out']])
  // Here only the exit code is set. With nothing left open the process can end by itself, so
  // `exit` isn't called.
  expect(process.exitCode).toBe(1)
  expect(process.exit).not.toHaveBeenCalled()
})

it('ends the process when work goes on after the deadline', async () => {
  // This `drain` never settles, so only a forced exit can end the process.
  const workers = [{ stop() {}, drain: () => new Promise<void>(() => {}) }]
  const { process, response } = await busyServer({ workers, timeoutMs: 500 })
  response.end()
  process.emit('SIGTERM')
  await expect.poll(() => process.exit).toHaveBeenCalledWith(1)
})

it('goes on after a failure, and reports it', async () => {
  const failure = new Error('stuck')
  const fail = () => {
    throw failure
  }
  const { server, process, log, stop, response } = await busyServer({ workers: [{ stop: fail }] })
  response.end()
  // Starts the shutdown without a signal. The worker throws, yet the server must still be closed
  // and the status must be 1.
  await stop()
  expect(server.listening).toBe(false)
  expect(log.mock.calls).toEqual([['Orvane Tavra graceful shutdown failed', failure]])
  expect(process.exit.mock.calls).toEqual([[1]])
})

it('needs something to shut down', () => {
  const nothing = { servers: [], workers: [], process: new FakeProcess() }
  expect(() => installGracefulShutdown(nothing)).toThrow('shutdown needs servers and workers')
  // `busyServer` shows that a server without workers is enough, so it is the time limit of 0 that
  // is refused here.
  const noTime = { ...nothing, servers: [createServer()], timeoutMs: 0 }
  expect(() => installGracefulShutdown(noTime)).toThrow('shutdown needs servers and workers')
})

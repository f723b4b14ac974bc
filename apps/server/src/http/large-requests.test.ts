/*
 * Checks that large requests are worked on one at a time in order of arrival, that small ones
 * needn't wait, and that a client who leaves gives up its place without letting others jump ahead.
 * A fake request with an unconnected socket is enough for this, since the queue only watches the
 * socket for 'close'. The last test uses a real server for the memory that answers keep.
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import { type AddressInfo, Socket } from 'node:net'
import { Readable } from 'node:stream'
import { expect, it } from 'vitest'
import type { Answer } from './answers.ts'
import type { ApiRequest } from './api-request.ts'
import { noteCaller } from './callers.ts'
import { withLargeJson } from './large-requests.ts'
import { createListener } from './listener.ts'

const DONE: Answer = { status: 204, headers: {}, cors: false }
/**
 * About 3 MB, enough to be parsed in steps and so to join the queue, unlike the `[]` that cleo
 * sends.
 */
const LARGE = JSON.stringify(Array(30).fill('x'.repeat(100_000)))

it('works on large requests one after the other, and leaves out those whose clients have gone', async () => {
  const begun: string[] = []
  const { promise: adasWork, resolve: finishAda } = Promise.withResolvers<Answer>()

  function send(userId: string, body: string, work: Answer | Promise<Answer> = DONE) {
    const socket = new Socket()
    const arriving = Object.assign(Readable.from([Buffer.from(body)]), { headers: {}, socket })
    const request = arriving as unknown as IncomingMessage
    noteCaller(request, { kind: 'user', userId })
    const handled = withLargeJson({ request, authenticate: () => {} } as unknown as ApiRequest, 10_000_000, () => {
      begun.push(userId)
      return work
    })
    return { socket, handled }
  }

  const ada = send('ada', LARGE, adasWork)
  // Ada's work must have begun before the others are sent. It then stays open until `finishAda`,
  // which holds the queue still for the checks below.
  await expect.poll(() => begun).toEqual(['ada'])
  const bob = send('bob', LARGE)
  const eve = send('eve', LARGE)
  await send('cleo', '[]').handled
  // The expectation is attached before the socket is destroyed, so that the rejection never goes
  // unhandled.
  const refusal = expect(eve.handled).rejects.toThrow('the request broke off')
  eve.socket.destroy()
  await refusal
  const dan = send('dan', LARGE)
  // Eve's place has ended, but the one behind it still waits for Bob's as well, so Dan hasn't
  // begun.
  expect(begun).toEqual(['ada', 'cleo'])

  finishAda(DONE)
  await Promise.all([ada.handled, bob.handled, dan.handled])
  expect(begun).toEqual(['ada', 'cleo', 'bob', 'dan'])
})

it('what their answers keep counts as held memory, until slow clients have taken all of it', async () => {
  async function* endless() {
    for (;;) yield 'x'.repeat(100_000)
  }
  const listener = createListener(
    async () => ({ status: 200, headers: {}, cors: false, body: endless(), keeps: 100_000_000 }),
    () => DONE,
  )
  await using server = createServer(listener).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const open = () => fetch(`http://127.0.0.1:${port}`).then(({ body }) => body!.getReader())
  const [slowest, slow] = [await open(), await open()]
  // Three answers that keep 100,000,000 bytes each exceed the limit of 268,435,456. They are
  // equally large, so the one that moved least recently is cut off.
  await open()
  // 256 MiB hold two of them.
  await expect(readAll(slowest)).rejects.toThrow()
  expect((await slow.read()).done).toBe(false)
  server.closeAllConnections()
})

async function readAll(reader: ReadableStreamDefaultReader) {
  while (!(await reader.read()).done);
}

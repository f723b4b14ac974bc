import type { IncomingMessage } from 'node:http'
import { Socket } from 'node:net'
import { Readable } from 'node:stream'
import { expect, it } from 'vitest'
import type { ApiRequest } from './api-request.ts'
import { noteCaller } from './callers.ts'
import { withLargeJson } from './large-requests.ts'

const LARGE = JSON.stringify(Array(30).fill('x'.repeat(100_000)))

it('works on large requests one after the other, and leaves out those whose clients have gone', async () => {
  const begun: string[] = []
  const { promise: adasWork, resolve: finishAda } = Promise.withResolvers<void>()

  function send(userId: string, body: string, work?: Promise<void>) {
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
  await expect.poll(() => begun).toEqual(['ada'])
  const bob = send('bob', LARGE)
  const eve = send('eve', LARGE)
  await send('cleo', '[]').handled
  const refusal = expect(eve.handled).rejects.toThrow('the request broke off')
  eve.socket.destroy()
  await refusal
  const dan = send('dan', LARGE)
  expect(begun).toEqual(['ada', 'cleo'])

  finishAda()
  await Promise.all([ada.handled, bob.handled, dan.handled])
  expect(begun).toEqual(['ada', 'cleo', 'bob', 'dan'])
})

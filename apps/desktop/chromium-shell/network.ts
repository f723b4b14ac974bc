/** What the app answers to its pages, and what it fetches itself. */
import { readFile } from 'node:fs/promises'
import type { DesktopRuntime } from '../src/runtime/desktop-runtime.ts'
import { toPrivate, toShown } from './private-address.ts'

type Handler = Parameters<DesktopRuntime['protocol']['handle']>[1]

/** The browser ends when DevTools gets a message of 100 MB, in which the body is a third longer. */
const MOST_BYTES = 70_000_000

/** A page's request and the answer to it, as DevTools has them. */
interface PageRequest {
  url: string
  method: string
  headers: Record<string, string>
  postDataEntries?: { bytes?: string }[]
}
interface Answer {
  responseCode: number
  responseHeaders: { name: string; value: string }[]
  body: string
}

export type Network = ReturnType<typeof createNetwork>

export function createNetwork() {
  let handler: Handler = () => Response.error()

  const protocol: DesktopRuntime['protocol'] = {
    registerSchemesAsPrivileged() {},
    handle(_scheme, answerRequest) {
      handler = answerRequest
    },
  }

  const net: DesktopRuntime['net'] = {
    async fetch(input, init) {
      const address = input instanceof Request ? input.url : String(input)
      if (!address.startsWith('file:')) return fetch(input, init)
      return new Response(await readFile(new URL(address)))
    },
  }

  /** Has the app answer a request to one of its private addresses. Throws when there is no answer. */
  async function answer({ url, method, headers, postDataEntries }: PageRequest): Promise<Answer> {
    const sent = postDataEntries?.map(({ bytes = '' }) => Buffer.from(bytes, 'base64'))
    const response = await handler(
      new Request(toPrivate(url), {
        method,
        headers: Object.entries(headers).map(([name, value]): [string, string] => [name, toPrivate(value)]),
        body: sent ? Buffer.concat(sent) : null,
      }),
    )
    if (response.type === 'error') throw new TypeError('no answer')
    return {
      responseCode: response.status,
      responseHeaders: [...response.headers]
        // The body is whole and unpacked by now.
        .filter(([name]) => !['content-encoding', 'content-length', 'transfer-encoding'].includes(name))
        .map(([name, value]) => ({ name, value: name === 'location' ? toShown(value) : value })),
      body: (await readBody(response)).toString('base64'),
    }
  }

  return { protocol, net, answer }
}

async function readBody({ body }: Response): Promise<Buffer> {
  const pieces: Uint8Array[] = []
  let size = 0
  for await (const piece of body ?? []) {
    size += piece.length
    if (size > MOST_BYTES) throw new TypeError('the answer is too long')
    pieces.push(piece)
  }
  return Buffer.concat(pieces)
}

import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { KEY_PROVIDERS } from '../apps-and-providers.ts'
import { fetchFromProvider, type ProviderFetch } from '../requests/provider-fetch.ts'
import { answerAsProvider, type ProviderRequest } from './provider-answers.ts'

/** Stands in for all AI providers, on a free port. Stop it when the test is done. */
export async function aProvider() {
  const requests: ProviderRequest[] = []
  const server = createServer(async (incoming, response) => {
    const { method = '', url: path = '', headers } = incoming
    try {
      const request = { method, path, headers, body: await text(incoming) }
      requests.push(request)
      await provider.answer(request, response)
    } catch {
      // The caller has left, or the answer is to end like this.
      response.destroy()
    }
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')

  function stop() {
    server.close()
    server.closeAllConnections()
  }

  const provider = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** What has arrived so far. */
    requests,
    /** A test may put another one in its place: one that redirects, breaks off or never answers. */
    answer: answerAsProvider as (request: ProviderRequest, response: ServerResponse) => unknown,
    stop,
  }
  return provider
}

/** Sends to the stand-in what is meant for the real providers, and nothing else anywhere. */
export function upstreamTo({ url }: { url: string }): ProviderFetch {
  return async (asked, request) => {
    const provider = Object.entries(KEY_PROVIDERS).find(([, base]) => asked.startsWith(base))
    if (!provider) throw new Error(`${asked} belongs to no provider`)
    const [id, base] = provider
    return fetchFromProvider(`${url}/${id}/${asked.slice(base.length)}`, request)
  }
}

/** Sends from a computer that reaches nobody: nothing listens at that address. */
export const offline: ProviderFetch = (_url, request) => fetchFromProvider('http://127.0.0.1:1023', request)

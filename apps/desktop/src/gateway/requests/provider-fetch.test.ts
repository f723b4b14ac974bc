import { expect, it, onTestFinished } from 'vitest'
import { aProvider } from '../test/a-provider.ts'
import { fetchFromProvider } from './provider-fetch.ts'

// Everywhere else a stand-in takes its place.
it('sends a call to a provider, and follows no redirect with the key', async () => {
  const provider = await aProvider()
  onTestFinished(provider.stop)
  provider.answer = (_request, response) => response.writeHead(307, { location: '/elsewhere' }).end('moved')
  const headers = { 'x-api-key': 'key-of-the-owner' }
  const { signal } = new AbortController()
  const call = { method: 'POST', headers, body: Buffer.from('{}'), redirect: 'manual', signal } as const
  const answer = await fetchFromProvider(`${provider.url}/anthropic/messages`, call)
  expect([answer.status, await answer.text()]).toEqual([307, 'moved'])
  expect(provider.requests).toMatchObject([{ method: 'POST', path: '/anthropic/messages', headers, body: '{}' }])
})

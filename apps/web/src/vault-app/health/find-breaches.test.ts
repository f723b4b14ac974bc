/*
 * Runs the breach check on one made-up login while a fake stands in for the global `fetch`. Each
 * test gives the fake an answer, an error or an abort, then looks at the logins found, the message
 * or the reported requests. The app and the login are shared by the tests, but the fake is reset
 * before each one, so no answer carries over.
 */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApp } from '../app.ts'
import { findBreaches } from './find-breaches.ts'

const app = createApp({ baseUrl: '', desktop: null })
const shop = {
  record: { id: 'shop', vaultId: 'personal' },
  payload: { type: 'login', title: 'Shop', password: 'hunter2' },
} as DecryptedItem
// The end of the SHA-1 digest of "hunter2".
const range = 'D66A63D4BF1747940578EC3D0103530E21D:17000'

const fetched = vi.fn<typeof fetch>()
beforeEach(() => void vi.stubGlobal('fetch', fetched.mockReset()))
afterEach(() => vi.unstubAllGlobals())

function check({ signal = new AbortController().signal, onAsk = () => {} } = {}) {
  return findBreaches(app, [shop], { signal, onAsk })
}

it('finds a breached password, and reports its request', async () => {
  fetched.mockResolvedValue(new Response(range))
  const onAsk = vi.fn()
  // The count is the number behind the colon in `range`: 17000.
  expect(await check({ onAsk })).toEqual([{ itemId: 'shop', title: 'Shop', breachCount: 17_000 }])
  expect(onAsk).toHaveBeenCalledOnce()
})

it.each([
  ['the list answers with an error', async () => new Response('', { status: 503 }), 'breach check failed (HTTP 503)'],
  [
    'nobody answers',
    () => Promise.reject(new TypeError('Failed to fetch')),
    "Have I Been Pwned can't be reached. Check your connection and try again.",
  ],
])('says when %s', async (_case, answer, message) => {
  fetched.mockImplementation(answer)
  await expect(check()).rejects.toThrow(message)
})

it('ends its request when the person leaves', async () => {
  const leaving = new AbortController()
  // Aborts only once the request has begun, then rejects with the signal's reason, as a real fetch
  // does.
  fetched.mockImplementation((_url, init) => {
    leaving.abort()
    return init!.signal!.aborted ? Promise.reject(init!.signal!.reason) : Promise.resolve(new Response(range))
  })
  await expect(check({ signal: leaving.signal })).rejects.toThrow()
})

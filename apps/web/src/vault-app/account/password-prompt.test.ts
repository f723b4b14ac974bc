/*
 * Checks the two ways in which a session gets the vault password again: a handler that spends an
 * armed password before it asks, and a prompt that settles its promise by request id. Both run
 * without an app or a page.
 */
import { expect, it, vi } from 'vitest'
import { createPendingPrompt } from './password-prompt.ts'
import { createReunlockHandler } from './reunlock.ts'

const CANCELLED = { name: 'ReunlockCancelled', message: 'You cancelled the password check, so nothing was changed.' }

it('returns the armed password once, and asks the person from then on', async () => {
  const reunlock = createReunlockHandler({ ask: async () => 'asked for' })
  reunlock.arm('typed before')
  await expect(reunlock.handler()).resolves.toBe('typed before')
  await expect(reunlock.handler()).resolves.toBe('asked for')
  reunlock.arm('typed before')
  reunlock.disarm()
  await expect(reunlock.handler()).resolves.toBe('asked for')
})

it('keeps one request open: a newer request cancels it, and a late password for it is ignored', async () => {
  const onChange = vi.fn()
  const prompt = createPendingPrompt({ onChange })
  const first = prompt.ask()
  // The getter knows only the request that is open now, so the first id must be read before the
  // second request replaces it.
  const firstId = prompt.requestId
  const second = prompt.ask()
  await expect(first).rejects.toMatchObject(CANCELLED)
  expect(prompt.settle(firstId, 'too late')).toBe(false)

  expect(prompt.settle(prompt.requestId, 'right')).toBe(true)
  await expect(second).resolves.toBe('right')
  // Replacing a request reports the new id without a null in between; null comes only when the
  // last one is settled.
  expect(onChange.mock.calls).toEqual([[firstId], [expect.not.stringMatching(firstId!)], [null]])
})

it('counts an empty password as a cancellation', async () => {
  const prompt = createPendingPrompt()
  const asked = prompt.ask()
  prompt.settle(prompt.requestId, '')
  await expect(asked).rejects.toMatchObject(CANCELLED)
})

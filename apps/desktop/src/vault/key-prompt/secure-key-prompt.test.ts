/*
 * Drives the key prompt with a mocked dialog and fake time, from the request that goes in to the
 * answer that comes out. Each refused prompt rejects with the same text, so the rejection alone
 * doesn't tell which check refused. Several tests therefore also count the calls to the dialog, or
 * read `active`, which must be false again once a prompt has ended.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createSecureKeyPrompt, type KeyPromptRequest } from './secure-key-prompt.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const refusal = 'Protected key prompt unavailable.'
const enter: KeyPromptRequest = { operation: 'enter', title: 'Models' }
const reveal: KeyPromptRequest = { operation: 'reveal', title: 'Models', secret: 'sk-live' }
const live = () => true

/**
 * By default the dialog never answers, so a prompt stays open until it is cancelled or its time is
 * up.
 */
function aPrompt(answer: unknown = new Promise(() => {})) {
  const nativeDialog = { prompt: vi.fn(async (_request: KeyPromptRequest) => answer), cancel: vi.fn() }
  return { nativeDialog, keyPrompt: createSecureKeyPrompt({ nativeDialog }) }
}

it('asks for a key, or shows one, under a title of its own', async () => {
  // Both prompts get this same answer. `more` must not come through, and the secret only for
  // `enter`.
  const { nativeDialog, keyPrompt } = aPrompt({ status: 'confirmed', secret: 'sk-typed', more: 1 })
  expect(await keyPrompt.prompt(enter, live)).toEqual({ status: 'confirmed', secret: 'sk-typed' })
  expect(await keyPrompt.prompt(reveal, live)).toEqual({ status: 'confirmed' })
  const title = 'Orvane Tavra API key'
  const shown = nativeDialog.prompt.mock.calls.map(([request]) => request)
  expect(shown).toEqual([
    { operation: 'enter', title },
    { ...reveal, title },
  ])
  expect(keyPrompt.active).toBe(false)
})

// The lengths are one past their limits: 201 for 200, and 4097 for 4096.
it.each<[string, object]>([
  ['a title with a line break', { ...enter, title: 'a\nb' }],
  ['a title that is too long', { ...enter, title: 't'.repeat(201) }],
  ['a key to enter', { ...enter, secret: 'sk' }],
  ['no key to show', { ...reveal, secret: undefined }],
  ['a key that is too long', { ...reveal, secret: 's'.repeat(4097) }],
  ['another operation', { ...enter, operation: 'delete' }],
])('opens no dialog for %s', async (_what, request) => {
  const { nativeDialog, keyPrompt } = aPrompt()
  await expect(keyPrompt.prompt(request as KeyPromptRequest, live)).rejects.toThrow(refusal)
  expect(nativeDialog.prompt).not.toHaveBeenCalled()
})

it.each<[string, unknown]>([
  ['nothing', { status: 'confirmed' }],
  ['an empty key', { status: 'confirmed', secret: '' }],
  ['a key with a NUL', { status: 'confirmed', secret: 'a\0b' }],
  ['a key that is too long', { status: 'confirmed', secret: 's'.repeat(4097) }],
  ['another status', { status: 'ok', secret: 'sk' }],
  ['no object', null],
])('refuses a dialog that answers with %s', async (_what, answer) => {
  await expect(aPrompt(answer).keyPrompt.prompt(enter, live)).rejects.toThrow(refusal)
})

it('hides why a dialog fails', async () => {
  const { nativeDialog, keyPrompt } = aPrompt()
  nativeDialog.prompt.mockRejectedValue(new Error('no such module'))
  await expect(keyPrompt.prompt(enter, live)).rejects.toThrow(refusal)
  expect(keyPrompt.active).toBe(false)
})

it('closes the dialog at a lock and after a minute, and lets the next one open then', async () => {
  const { nativeDialog, keyPrompt } = aPrompt()
  // A dialog that fails to close holds nobody up.
  nativeDialog.cancel.mockRejectedValue(new Error('no dialog'))
  // The first round cancels at 59,999 ms. In the second, the clock passes 60,000 and the timer
  // cancels.
  for (const end of [keyPrompt.cancel, () => vi.advanceTimersByTime(60_000)]) {
    // Attached at once but awaited last, since the prompt rejects in between and that rejection
    // needs a handler.
    const asked = expect(keyPrompt.prompt(enter, live)).rejects.toThrow(refusal)
    await vi.advanceTimersByTimeAsync(59_999)
    // Refused because a dialog is open, and before it touches `active`, so the first prompt goes
    // on.
    await expect(keyPrompt.prompt(enter, live)).rejects.toThrow(refusal)
    expect(keyPrompt.active).toBe(true)
    end()
    expect(keyPrompt.active).toBe(false)
    await asked
  }
  expect(nativeDialog.prompt).toHaveBeenCalledTimes(2)
  expect(nativeDialog.cancel).toHaveBeenCalledTimes(2)

  const cancelled = expect(keyPrompt.prompt(enter, live)).rejects.toThrow(refusal)
  // `prompt` yields once before it opens the dialog. By then `active` is null, so the count stays
  // at two.
  keyPrompt.cancel()
  await cancelled
  expect(nativeDialog.prompt).toHaveBeenCalledTimes(2)
})

it('keeps what was typed to itself when the session has ended meanwhile', async () => {
  for (const endsAt of [1, 2, 3]) {
    const { nativeDialog, keyPrompt } = aPrompt({ status: 'confirmed', secret: 'sk-typed' })
    // The mock records a call before it runs, so call n returns n < `endsAt`. With 3, two checks
    // pass and the one after the answer refuses: one dialog was shown, and its key is dropped.
    const isLive = vi.fn(() => isLive.mock.calls.length < endsAt)
    await expect(keyPrompt.prompt(enter, isLive)).rejects.toThrow(refusal)
    expect(nativeDialog.prompt).toHaveBeenCalledTimes(endsAt === 3 ? 1 : 0)
  }
})

it.each([
  ['no dialog', { nativeDialog: { prompt: vi.fn() } as never }],
  ['an endless wait', { nativeDialog: { prompt: vi.fn(), cancel: vi.fn() }, timeoutMs: 300_001 }],
])('is not made with %s', (_what, options) => {
  expect(() => createSecureKeyPrompt(options)).toThrow('Trusted native dialog required')
})

/*
 * Runs watchQuestions against a fetch that answers from one mock, and moves its interval by hand.
 * Each test changes the answer, brings about a look and reads the effect in the app's state.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type App, createApp, update } from '../app.ts'
import { lockVault } from '../lock-vault.ts'
import { watchQuestions } from './watch-questions.ts'

let app: App
let stop: () => void
const answer = vi.fn<() => Response>()
beforeEach(() => {
  // The real setTimeout has to stay, because the last test waits on it.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  answer.mockReset().mockImplementation(() => Response.json({ records: [{}] }))
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => answer())
  app = createApp({ desktop: null })
  // A refusal that reached app.api would lock the vault here, so the last test fails if a look
  // goes through that client.
  app.api.onUnauthorised = () => lockVault(app)
  update(app, { place: { view: 'unlocked' } })
  stop = watchQuestions(app)
})
afterEach(() => {
  stop()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const count = () => app.state.get().open.waitingQuestions

it('counts what agents have begun to ask since the vault was opened', async () => {
  vi.advanceTimersByTime(30_000)
  // One look sends two requests, each answered with one record: 1 + 1 = 2.
  await expect.poll(count).toBe(2)
  answer.mockImplementation(() => Response.json({ records: [] }))
  document.dispatchEvent(new Event('visibilitychange'))
  await expect.poll(count).toBe(0)
  stop()
  answer.mockClear()
  vi.advanceTimersByTime(60_000)
  expect(answer).not.toHaveBeenCalled()
})

it('leaves a vault open whose session has ended elsewhere: somebody may be typing in it', async () => {
  answer.mockImplementation(() => Response.json({ error: 'unauthorised' }, { status: 401 }))
  vi.advanceTimersByTime(30_000)
  await expect.poll(() => answer.mock.calls).toHaveLength(2)
  // Leaves time for a late lock to show, since the view is unlocked at first anyway.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(app.state.get().place.view).toBe('unlocked')
})

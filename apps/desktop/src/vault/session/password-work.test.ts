/*
 * Derives the same key in this process and in a child process, and compares the results and how
 * long each holds up the event loop. The other cases follow what the caller gets when the child
 * fails, can't be started or is killed.
 */
import * as processes from 'node:child_process'
import { derivePasswordKey } from '@orvane-tavra/web-core/vault'
import { afterEach, expect, it, vi } from 'vitest'
import { longestTaskDuring } from '../../../../../bench/compare.ts'
import { derivePasswordKeyElsewhere } from './password-work.ts'

// With `spy`, the real `fork` still runs, and its calls and results are recorded.
vi.mock('node:child_process', { spy: true })
afterEach(() => vi.restoreAllMocks())

const PASSWORD = 'correct horse battery'
const salt = new Uint8Array(16).fill(7)

it('derives the same key as everywhere, and keeps nobody waiting', async () => {
  const kdf = { memoryKiB: 64 * 1024, iterations: 8, parallelism: 1 }
  let key: Uint8Array | undefined
  const hereMs = await longestTaskDuring(async () => (key = await derivePasswordKey(PASSWORD, salt, kdf)))
  const keptWaitingMs = await longestTaskDuring(async () => {
    expect(await derivePasswordKeyElsewhere(PASSWORD, salt, kdf)).toEqual(key)
  })
  expect(keptWaitingMs).toBeLessThan(hereMs / 2)

  // The child ends without an answer here, which isn't a kill, so the work is repeated in this
  // process, and its error reaches the caller.
  const tooMuch = { ...kdf, iterations: 11 }
  await expect(derivePasswordKeyElsewhere(PASSWORD, salt, tooMuch)).rejects.toThrow('above the maximum')
})

it('also derives it where no process can be started', async () => {
  const kdf = { memoryKiB: 8, iterations: 1, parallelism: 1 }
  vi.mocked(processes.fork).mockImplementationOnce(() => {
    throw new Error('no more processes')
  })
  expect(await derivePasswordKeyElsewhere(PASSWORD, salt, kdf)).toEqual(await derivePasswordKey(PASSWORD, salt, kdf))
  expect(processes.fork).toHaveBeenCalledOnce()
})

it('gives up when that process is killed, since the work may be more than the computer has memory for', async () => {
  const kdf = { memoryKiB: 64 * 1024, iterations: 10, parallelism: 1 }
  const deriving = derivePasswordKeyElsewhere(PASSWORD, salt, kdf)
  // `fork` runs before the first `await` of the call, so its result is recorded already.
  const started = vi.mocked(processes.fork).mock.results.at(-1)!
  started.value.kill('SIGKILL')
  await expect(deriving).rejects.toThrow('killed')
})

import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createAppEnd } from './app-end.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** An app whose windows never refuse to close. */
function anApp(leave: () => unknown = () => {}) {
  const happened: string[] = []
  const events = new EventEmitter()
  const app = Object.assign(events, {
    quit() {
      events.emit('before-quit')
      events.emit('will-quit', { preventDefault: () => happened.push('stays') })
    },
    exit: () => happened.push('exit'),
  })
  return { happened, ...createAppEnd(app as never, leave) }
}

it('ends the process once everything is closed, although the owner quits again meanwhile', async () => {
  const left = Promise.withResolvers<void>()
  const closed = Promise.withResolvers<void>()
  const { happened, atEnd, quit } = anApp(() => left.promise)
  atEnd(() => {
    happened.push('close')
    return closed.promise
  })
  void quit()
  const ended = quit()
  closed.resolve()
  await vi.advanceTimersByTimeAsync(1000)
  expect(happened).toEqual(['stays', 'close', 'stays'])
  left.resolve()
  await ended
  expect(happened.at(-1)).toBe('exit')
})

it('ends all the same when a step fails, and another never ends', async () => {
  const reported = vi.spyOn(console, 'error').mockReturnValue()
  const { happened, atEnd, quit } = anApp(() => Promise.reject(new Error('stuck')))
  atEnd(() => {
    throw new Error('stuck')
  })
  atEnd(() => new Promise(() => {}))
  atEnd(() => happened.push('the last step'))
  const ended = quit()
  await vi.advanceTimersByTimeAsync(10_000)
  await ended
  expect(happened).toEqual(['stays', 'the last step', 'exit'])
  expect(reported).toHaveBeenCalledTimes(2)
})

/**
 * Rests for those whose requests hold everybody up again and again.
 *
 * Some work can't be done in parts: new keys for a vault of a hundred thousand items, or a passport with ten thousand rules,
 * are prepared in steps, but stored whole or not at all. Now and then that does no harm. But whoever sent one after the other
 * would stop the server for everybody else. So a caller may hold others up for a second, and after that for a hundredth of
 * the time. Meanwhile their large requests wait. Small ones never do.
 */
import type { IncomingMessage } from 'node:http'
import { setTimeout } from 'node:timers/promises'
import { ValidationError } from '../validate/checks.ts'
import { AuthError } from './auth-error.ts'

/** In bytes. No smaller request takes long. */
const LARGE_REQUEST = 100_000
/** Nobody notices shorter work. */
const LONG_WORK_MS = 80
const FREE_WORK_MS = 1000
const SHARE_OF_TIME = 0.01
/** Pages don't wait much longer for an answer. */
const MAX_WAIT_MS = 15_000

/** By groups of callers: when all their long work will be forgotten. */
const forgottenAt = new Map<string, number>()

export function isLarge(size: number): boolean {
  return size >= LARGE_REQUEST
}

export function hasToRest(group: string, size: number): boolean {
  return isLarge(size) && restLeft(group) > 0
}

function restLeft(group: string): number {
  return (forgottenAt.get(group) ?? 0) - performance.now() - FREE_WORK_MS / SHARE_OF_TIME
}

/** Waits for the end of the rest, or refuses the request when that is too far away. */
export async function rest({ socket }: IncomingMessage, group: string): Promise<void> {
  const ms = restLeft(group)
  if (ms > MAX_WAIT_MS) {
    const minutes = Math.ceil(ms / 60_000)
    const time = minutes === 1 ? 'a minute' : `${minutes} minutes`
    throw new AuthError(`There were too many large changes. Try again in ${time}.`, 429, 'too_soon')
  }
  const gone = new AbortController()
  const leave = () => gone.abort()
  socket.once('close', leave)
  await setTimeout(Math.max(ms, 0), undefined, { signal: gone.signal }).catch(() => {
    // Fails, so that the request is kept no longer.
    throw new ValidationError('the request broke off')
  })
  socket.off('close', leave)
}

let isWatching = false

/**
 * To be called when long work begins, and whenever it goes on. All that it does before it waits for anything counts, but not
 * how long the disk takes: a slow one isn't the caller's fault.
 */
export function watchWork(group: string): void {
  if (isWatching) return
  isWatching = true
  const before = process.threadCpuUsage()
  // Runs before anything that others do.
  process.nextTick(() => {
    isWatching = false
    const { user, system } = process.threadCpuUsage(before)
    const workMs = (user + system) / 1000
    const now = performance.now()
    for (const [other, at] of forgottenAt) if (at <= now) forgottenAt.delete(other)
    if (workMs >= LONG_WORK_MS) forgottenAt.set(group, (forgottenAt.get(group) ?? now) + workMs / SHARE_OF_TIME)
  })
}

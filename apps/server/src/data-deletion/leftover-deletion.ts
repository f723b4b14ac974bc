import type { Database } from '../database/open-database.ts'
import { errorName } from '../lib/error-name.ts'
import { deleteNextLeftovers } from './long-logs.ts'

/** Others are served between two parts. */
const PAUSE_MS = 30
/** How often it looks for new deletions, and how long it waits after a failure, such as that of another server's lock. */
const REST_MS = 1000

/**
 * Deletes what the deletions of large accounts have left, part after part, until stopped. What a stopped server has left
 * goes on at its next start.
 */
export function createLeftoverDeletion(db: Database) {
  let timer: NodeJS.Timeout | undefined

  function deleteNext() {
    let isAnyLeft = false
    try {
      isAnyLeft = db.isOpen && deleteNextLeftovers(db)
    } catch (error) {
      console.error('The records of a deleted account could not be deleted:', errorName(error))
    }
    timer = setTimeout(deleteNext, isAnyLeft ? PAUSE_MS : REST_MS).unref()
  }

  const worker = {
    start() {
      timer ??= setTimeout(deleteNext, REST_MS).unref()
      return worker
    },
    stop() {
      clearTimeout(timer)
      timer = undefined
    },
  }
  return worker
}

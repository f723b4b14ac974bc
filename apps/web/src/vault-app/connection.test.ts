/*
 * Checks how a failure is sorted and put into words. Hand-made errors go straight into the
 * functions, so no server runs and the cases share no state. A piece of the page that didn't load
 * must be told apart from a lost connection, and a full disk from other faults of the server.
 */
import { ApiRequestError } from '@orvane-tavra/web-core'
import { expect, it } from 'vitest'
import { PIECE_MISSING } from '../lib/missing-piece.ts'
import { sentenceOf } from '../lib/sentence-of.ts'
import { answered, explain, isUnreachable, whatHappened } from './connection.ts'

const url = 'https://vault.example/assets/qr-1.js'

it.each([
  ['Chromium', `Failed to fetch dynamically imported module: ${url}`],
  ['Firefox', `error loading dynamically imported module: ${url}`],
  ['Safari', 'Importing a module script failed.'],
  ['the bundler', 'Unable to preload CSS for /assets/OpenVault-1.css'],
  ['the vault core', 'a file of the vault core could not be loaded (404)'],
])('blames neither the connection nor the person when %s reports a missing piece', (_who, message) => {
  const error = new TypeError(message)
  // The second argument is the sentence for a refusal. `explain` looks for a missing piece first,
  // so that sentence is never asked for.
  expect(explain(error, () => "That email and password don't match an account.")).toBe(PIECE_MISSING)
  expect(sentenceOf(error, 'Could not read this QR image.')).toBe(PIECE_MISSING)
  expect(isUnreachable(error)).toBe(false)
})

it('tells people of a full disk in the server’s words, and of no other fault of the server', async () => {
  const message = 'The disk is full. Free some space.'
  const full = new ApiRequestError(500, { error: 'disk_full', message })
  expect(explain(full, () => 'refused')).toBe(message)
  await expect(answered(Promise.reject(full))).rejects.toThrow(message)
  // The code is looked at before the status. Otherwise this 500 would read "the server could not
  // be reached."
  expect(whatHappened(full)).toBe(`there was no room left. ${message}`)
  const other = new ApiRequestError(500, { error: 'unavailable', message: 'socket 7 is gone' })
  expect(explain(other, () => 'refused')).toBe("The server can't be reached. Check your connection and try again.")
})

/*
 * Checks that valid text comes through unchanged and that unsuitable or unreadable files are
 * refused.
 */
import { expect, it } from 'vitest'
import { readBackupFile } from './read-backup-file.ts'

it('reads text', async () => {
  expect(await readBackupFile(new Blob(['{"ä":1}']))).toBe('{"ä":1}')
})

/**
 * Fails if called: the film is refused by size first, while the moved file turns this error into
 * its own message.
 */
const unread = () => Promise.reject(new Error('was read'))

it.each([
  ['a picture', new Blob([new Uint8Array([0x89, 0x50, 0xff])]), 'not an Orvane Tavra backup'],
  ['a film, without reading it', { size: 700_000_000, arrayBuffer: unread }, 'not an Orvane Tavra backup'],
  ['a file that has moved', { size: 1, arrayBuffer: unread }, 'The file could not be read. Choose it again.'],
])('refuses %s', async (_what, file, refusal) => {
  await expect(readBackupFile(file)).rejects.toThrow(refusal)
})

/*
 * Checks `readOrCreatePrivateFile` on real files, in a new temporary folder for each test. Listing
 * the folder afterwards shows whether a draft was left behind. The callbacks passed as `create`
 * make the cases: one must not run, one loses a race and one throws.
 */
import { chmodSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { readOrCreatePrivateFile } from './private-file.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'private-file-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const neverCalled = () => {
  throw new Error('a file that stands must not be made again')
}

it('makes the secret once, in a folder that need not exist, and leaves nothing else behind', () => {
  const path = join(folder, 'data', 'secret.txt')
  expect(readOrCreatePrivateFile(path, () => 'drawn')).toBe('drawn')
  expect(readOrCreatePrivateFile(path, neverCalled)).toBe('drawn')
  expect(statSync(path).mode & 0o777).toBe(0o600)
  expect(readdirSync(join(folder, 'data'))).toEqual(['secret.txt'])
})

it('takes a file as it stands, without the white space around it, and makes it private again', () => {
  const path = join(folder, 'secret.txt')
  writeFileSync(path, 'from before\n')
  // Unlike the mode of a new file, this one isn't narrowed by the umask, so the file surely starts
  // out readable by others.
  chmodSync(path, 0o644)
  expect(readOrCreatePrivateFile(path, neverCalled)).toBe('from before')
  expect(statSync(path).mode & 0o777).toBe(0o600)
  expect(readFileSync(path, 'utf8')).toBe('from before\n')
})

it('never replaces the file of another program that was faster', () => {
  const path = join(folder, 'secret.txt')
  // Runs after the check for an existing file and before the link is made, just where another
  // program could get in. The link then fails with EEXIST, and what is read back is `theirs`.
  const drawnTooLate = () => {
    writeFileSync(path, 'theirs')
    return 'ours'
  }
  expect(readOrCreatePrivateFile(path, drawnTooLate)).toBe('theirs')
  expect(readdirSync(folder)).toEqual(['secret.txt'])
})

it('leaves no half of a file when the secret can not be made', () => {
  const path = join(folder, 'secret.txt')
  const fail = () => {
    throw new Error('no randomness')
  }
  expect(() => readOrCreatePrivateFile(path, fail)).toThrow('no randomness')
  // `create` runs before the folder or the draft is touched, so its failure leaves nothing to
  // remove.
  expect(readdirSync(folder)).toEqual([])
})

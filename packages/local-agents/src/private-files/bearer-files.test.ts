import { type FileHandle, mkdir, open, rename, symlink, truncate, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, it, vi } from 'vitest'
import { aFolder } from '../../test/a-folder.ts'
import { readNativeAuthorizationFile } from './bearer-files.ts'

vi.mock('node:fs/promises', async (original) => {
  const fs = await original<typeof import('node:fs/promises')>()
  return { ...fs, open: vi.fn(fs.open) }
})

const TOKEN = 'a'.repeat(64)

let home: string
let bearerFile: string
beforeEach(async () => {
  home = await aFolder()
  bearerFile = join(home, 'bearer.txt')
  await writeFile(bearerFile, `Bearer ${TOKEN}\n`, { mode: 0o600 })
})

/** Reads the file while somebody else acts, either before it is opened or before it is read. */
async function readDuring(moment: 'open' | 'read', act: () => Promise<unknown>) {
  const { open: realOpen } = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises')
  let file: FileHandle | undefined
  vi.mocked(open).mockImplementationOnce(async (...args) => {
    if (moment === 'open') await act()
    file = await realOpen(...args)
    const readFile = file.readFile.bind(file)
    file.readFile = (async (encoding: 'utf8') => {
      if (moment === 'read') await act()
      return readFile(encoding)
    }) as typeof file.readFile
    return file
  })
  const result = await readNativeAuthorizationFile(bearerFile).catch((error: Error) => error.message)
  expect(file?.fd, 'the file is closed again').toBe(-1)
  return result
}

it('refuses a file that takes the place of the one it looked at', async () => {
  const other = join(home, 'other.txt')
  await writeFile(other, `Bearer ${'b'.repeat(64)}`, { mode: 0o600 })
  expect(await readDuring('open', () => rename(other, bearerFile))).toBe('authorization path changed during open')
})

it.each([
  ['shortened, with its time set back', () => truncate(bearerFile, 20).then(() => utimes(bearerFile, 1, 1))],
  ['written over with as many characters', () => writeFile(bearerFile, `Bearer ${'b'.repeat(64)}\n`)],
])('refuses a file that is %s while it is read', async (_how, change) => {
  await utimes(bearerFile, 1, 1)
  expect(await readDuring('read', change)).toBe('authorization file changed during read')
})

it.each<[string, string, (path: string) => Promise<unknown>]>([
  ['a folder', 'authorization path is not a regular file', (path) => mkdir(path)],
  ['a link', 'authorization path is not a regular file', (path) => symlink(bearerFile, path)],
  ['an empty file', 'authorization file size is invalid', (path) => writeFile(path, '', { mode: 0o600 })],
  ['a long file', 'authorization file size is invalid', (path) => writeFile(path, 'x'.repeat(4097), { mode: 0o600 })],
  [
    'a file that others may read',
    'authorization file permissions are too broad',
    (path) => writeFile(path, 'Bearer', { mode: 0o604 }),
  ],
])('refuses %s', async (_what, refusal, make) => {
  const path = join(home, 'another')
  await make(path)
  await expect(readNativeAuthorizationFile(path)).rejects.toThrow(refusal)
})

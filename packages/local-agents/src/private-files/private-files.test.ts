/*
 * Runs the private-file helpers on real files, in a temporary folder that each test makes for
 * itself. Permission bits are compared exactly, so the checks count on POSIX modes. Where a write
 * or read is refused, the tests look at the error and also at what is left on disk afterwards.
 */
import { chmod, lstat, mkdir, readdir, readFile, readlink, stat, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { aFolder } from '../../test/a-folder.ts'
import { atomicWritePrivate, readPrivateFile, refuseSymlink, writePrivateBackup } from './private-files.ts'

/**
 * The mask drops the file-type bits: a regular file's 0o100600 becomes 0o600.
 */
const modeOf = async (path: string) => (await stat(path)).mode & 0o777

it('replaces a file that others could read by one that only its owner can', async () => {
  const path = join(await aFolder(), 'mcp.json')
  await writeFile(path, 'old')
  // Set by chmod, because the umask could narrow a mode given on creation.
  await chmod(path, 0o644)

  await atomicWritePrivate(path, 'new')

  expect(await readFile(path, 'utf8')).toBe('new')
  expect(await modeOf(path)).toBe(0o600)
})

it('makes the folders on the way, and leaves nothing beside the file', async () => {
  const folder = join(await aFolder(), 'not', 'there', 'yet')
  // These bytes aren't valid UTF-8, so a detour through text would change them.
  await atomicWritePrivate(join(folder, 'mcp.json'), new Uint8Array([0xff, 0x00]))
  // `readdir` lists dotfiles too, so a leftover temporary file would show up here.
  expect(await readdir(folder)).toEqual(['mcp.json'])
  expect(await readPrivateFile(join(folder, 'mcp.json'))).toEqual(Buffer.from([0xff, 0x00]))
})

it('gives the owner every right to a file, whatever the umask takes away', async () => {
  const path = join(await aFolder(), 'mcp.json')
  // With this umask a new file starts with mode 0, and only a later chmod gives 0o600. The folder
  // has to exist before. The umask belongs to the whole process, so it is put back even when the
  // write fails.
  const umask = process.umask(0o777)
  await atomicWritePrivate(path, 'new').finally(() => process.umask(umask))
  expect(await modeOf(path)).toBe(0o600)
})

it('writes and reads through no link, and leaves link and target as they were', async () => {
  const home = await aFolder()
  const [target, link] = [join(home, 'target'), join(home, 'link')]
  await writeFile(target, 'untouched')
  await symlink(target, link)
  // The backup's path is derived by adding `.bak`, so this link lies where the copy of `copied`
  // would go.
  await symlink(target, join(home, 'copied.bak'))

  await expect(atomicWritePrivate(link, 'new')).rejects.toThrow(`Refusing to write through symlink: ${link}`)
  await expect(writePrivateBackup(join(home, 'copied'), 'new')).rejects.toThrow('Refusing to write through symlink: ')
  await expect(readPrivateFile(link, 'utf8')).rejects.toThrow(`Refusing to write through symlink: ${link}`)

  expect(await readlink(link)).toBe(target)
  expect(await readFile(target, 'utf8')).toBe('untouched')
})

it('leaves no half-written file behind when the target can’t be replaced', async () => {
  const home = await aFolder()
  // A file can't be renamed over a folder, so the write fails only after its temporary file
  // exists.
  await mkdir(join(home, 'folder'))
  await expect(atomicWritePrivate(join(home, 'folder'), 'new')).rejects.toThrow()
  expect(await readdir(home)).toEqual(['folder'])
  expect((await lstat(join(home, 'folder'))).isDirectory()).toBe(true)
})

it('keeps a copy beside the file', async () => {
  const path = join(await aFolder(), 'mcp.json')
  expect(await writePrivateBackup(path, 'earlier')).toBe(`${path}.bak`)
  expect(await readPrivateFile(`${path}.bak`, 'utf8')).toBe('earlier')
  expect(await modeOf(`${path}.bak`)).toBe(0o600)
})

it('says whether something is there, and passes on what keeps it from looking', async () => {
  const home = await aFolder()
  await writeFile(join(home, 'file'), '')
  expect(await refuseSymlink(join(home, 'file'))).toBe(true)
  expect(await refuseSymlink(home)).toBe(true)
  expect(await refuseSymlink(join(home, 'nothing'))).toBe(false)
  // Only ENOENT counts as absence. A path below a regular file gives ENOTDIR, which is thrown on.
  await expect(refuseSymlink(join(home, 'file', 'below'))).rejects.toMatchObject({ code: 'ENOTDIR' })
  await expect(readPrivateFile(join(home, 'nothing'))).rejects.toMatchObject({ code: 'ENOENT' })
})

/*
 * Checks `osExclusiveLock` on real files, within one process and against others. It only builds an
 * acquire function; calling that resolves to the release function, so `(await lock())()` takes the
 * lock and gives it back at once. Where a refusal is expected the wait is 0 or 50 ms, so that
 * `storage_lock_timeout` comes soon.
 */
import { chmod, mkdir, readdir, stat, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { aFolder } from '../../local-agents/test/a-folder.ts'
import { aProcess } from '../test/a-process.ts'
import { osExclusiveLock } from './exclusive-lock.ts'

const aFile = async () => join(await aFolder(), 'rows.json')

it('waits for a process that holds the lock, also for one that is stopped, and has the lock once that is killed', async () => {
  const file = await aFile()
  const holder = aProcess('hold-lock.ts', file)
  await expect.poll(() => holder.lines().length).toBeGreaterThan(1)
  await expect(osExclusiveLock(file, { waitMs: 50 })()).rejects.toMatchObject({ code: 'storage_lock_timeout' })

  holder.child.kill('SIGSTOP')
  await expect(osExclusiveLock(file, { waitMs: 50 })()).rejects.toMatchObject({ code: 'storage_lock_timeout' })

  // Called before the kill, so its first try meets the held lock and a later retry has to get it.
  const waiting = osExclusiveLock(file, { waitMs: 60_000 })()
  await holder.kill()
  await (await waiting)()
})

it('lets one in at a time within a process too, and keeps files apart', async () => {
  const file = await aFile()
  const release = await osExclusiveLock(file, { waitMs: 0 })()
  await (await osExclusiveLock(await aFile(), { waitMs: 0 })())()
  await expect(osExclusiveLock(file, { waitMs: 0 })()).rejects.toMatchObject({ code: 'storage_lock_timeout' })
  await release()
  await (await osExclusiveLock(file, { waitMs: 0 })())()
})

it('lets one in at a time also when they reach the file by two paths', async () => {
  const home = await aFolder()
  await mkdir(join(home, 'data'))
  await symlink(join(home, 'data'), join(home, 'link'))
  const release = await osExclusiveLock(join(home, 'data/rows.json'), { waitMs: 0 })()
  const byLink = osExclusiveLock(join(home, 'link/rows.json'), { waitMs: 0 })
  await expect(byLink()).rejects.toMatchObject({ code: 'storage_lock_timeout' })
  await release()
  await (await byLink())()
})

it.skipIf(process.platform === 'win32')(
  'can be held by no other user of the computer, nor in a copy of the folder',
  async () => {
    const file = await aFile()
    const lock = osExclusiveLock(file, { waitMs: 0 })
    await (await lock())()
    expect(await readdir(join(file, '..'))).toEqual(['rows.json.lock'])
    // A copy may be read-only or open to everybody. The lock has to set the rights back before it
    // opens the database.
    for (const copied of [0o444, 0o666]) {
      await chmod(`${file}.lock`, copied)
      await (await lock())()
      // 0o100600 is a regular file with rights 0o600. Size 0 shows that the write of
      // `user_version` never reached the file.
      expect(await stat(`${file}.lock`)).toMatchObject({ mode: 0o100600, size: 0 })
    }
  },
)

import { join } from 'node:path'
import { expect, it } from 'vitest'
import { aFolder } from '../../local-agents/test/a-folder.ts'
import { aProcess } from '../test/a-process.ts'
import { osExclusiveLock } from './exclusive-lock.ts'

const aFile = async () => join(await aFolder(), 'rows.json')

it('waits for a process that holds the lock, also for one that is stopped, and has the lock once that is killed', async () => {
  const file = await aFile()
  const holder = aProcess('hold-lock.ts', file)
  await expect.poll(holder.lines).toEqual(['held'])
  await expect(osExclusiveLock(file, { waitMs: 50 })()).rejects.toMatchObject({ code: 'storage_lock_timeout' })

  holder.child.kill('SIGSTOP')
  await expect(osExclusiveLock(file, { waitMs: 50 })()).rejects.toMatchObject({ code: 'storage_lock_timeout' })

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

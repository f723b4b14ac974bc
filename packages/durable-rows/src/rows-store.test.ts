/*
 * Runs the rows store on real files, with options that replace the platform, the lock or single
 * steps of the file system. `aStore` sets up the folder, the file and the store, and
 * `notingSystem` records flushes and renames in order or lets a case fail one of them. Cases then
 * compare three things: the code of the failure, the rows that a later read finds, and the names
 * left in the folder. A lock file beside the rows is expected there, as it is never deleted.
 */
import { execFileSync } from 'node:child_process'
import * as fs from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { aFolder } from '../../local-agents/test/a-folder.ts'
import { createDurableRowsStore, type RowsStoreOptions } from './rows-store.ts'

/** A store of which the file doesn't exist yet, or holds this text. */
async function aStore({ text, ...options }: { text?: string | Buffer } & Partial<RowsStoreOptions> = {}) {
  const folder = await aFolder()
  const file = join(folder, 'rows.json')
  if (text !== undefined) await fs.writeFile(file, text)
  return { folder, file, transact: createDurableRowsStore({ file, ...options }) }
}

function systemError(code: string) {
  return Object.assign(new Error(`${code}: /home/ada`), { code })
}

/** The real file system, which notes the order in which things reach the disk. `fail` may throw in place of a step. */
function notingSystem(steps: string[], fail = (_step: string) => {}) {
  async function note(step: string, act: () => Promise<void>) {
    // This comes first, so a step that is made to fail neither happens nor is noted. The others
    // are noted only once they are done.
    fail(step)
    await act()
    steps.push(step)
  }
  return {
    ...fs,
    async open(path: string, ...rest: [string, number?]) {
      const handle = await fs.open(path, ...rest)
      // Bound before `sync` is replaced, so the new one reaches the real flush and not itself.
      const flush = handle.sync.bind(handle)
      // Temporary names hold random digits, so they are noted under one fixed name that cases can
      // compare.
      handle.sync = () => note(`flush ${path.endsWith('.tmp') ? 'new rows' : path}`, flush)
      return handle
    },
    rename: (from: string, to: string) => note(`rename to ${basename(to)}`, () => fs.rename(from, to)),
  } as typeof fs
}

it('begins with no rows, in a private file and folder', async () => {
  const folder = join(await aFolder(), 'not', 'there')
  const file = join(folder, 'rows.json')
  const transact = createDurableRowsStore({ file })
  expect(await transact.read()).toEqual([])

  const transform = vi.fn((rows: unknown[]) => [...rows, { id: 'é' }])
  expect(await transact(transform)).toEqual({ committed: true })

  // One call with one argument, an empty array. The mock keeps that same array, so a transform
  // that pushed into it would change what is compared here.
  expect(transform.mock.calls).toEqual([[[]]])
  expect(await fs.readFile(file, 'utf8')).toBe('[{"id":"é"}]')
  expect((await fs.stat(file)).mode & 0o777).toBe(0o600)
  expect((await fs.stat(folder)).mode & 0o777).toBe(0o700)
})

it('answers only once the new rows would survive a power cut, with every folder above them', async () => {
  const steps: string[] = []
  const { folder, transact } = await aStore({ fs: notingSystem(steps) })
  await transact(() => ['first'])
  const above = [`flush ${folder}`]
  // For /tmp/a this adds /tmp and then /, the order in which the store flushes them before it
  // writes. The folder itself is flushed once more after the rename, as only that makes the new
  // name durable.
  for (let path = folder; path !== '/'; path = dirname(path)) above.push(`flush ${dirname(path)}`)
  const replaced = ['flush new rows', 'rename to rows.json', `flush ${folder}`]
  expect(steps).toEqual([...above, ...replaced])

  steps.length = 0
  await transact(() => ['second'])
  // The folders were flushed by the first transaction, and the store doesn't flush them again.
  expect(steps).toEqual(replaced)
})

it('writes nothing when the rows stay as they are, so a full disk does no harm then', async () => {
  const steps: string[] = []
  const { folder, transact } = await aStore({ text: '["kept"]', fs: notingSystem(steps) })
  await transact((rows) => rows)
  // The first is the end of the way up to the root, the second the flush that follows even when
  // nothing was replaced. A rewrite would have put its own steps between them.
  expect(steps.slice(-2)).toEqual(['flush /', `flush ${folder}`])
})

it('flushes the file itself on Windows, which can’t flush folders', async () => {
  const steps: string[] = []
  const lock = async () => async () => {}
  const { file, transact } = await aStore({ platform: 'win32', lock, fs: notingSystem(steps) })
  await transact(() => ['first'])
  // The last flush opens the file by its final name, after the rename. No folder shows up, since
  // the store flushes none on this platform.
  expect(steps).toEqual(['flush new rows', 'rename to rows.json', `flush ${file}`])
})

it('works in a home whose upper folders the owner can’t read or flush', async () => {
  // These two codes are passed over when the folders above are flushed. Another one, such as EIO,
  // would end the transaction with `storage_sync_failed`.
  const denied: Record<string, string> = { 'flush /': 'EINVAL', [`flush ${tmpdir()}`]: 'EACCES' }
  const fail = (step: string) => {
    if (denied[step]) throw systemError(denied[step])
  }
  const { transact } = await aStore({ fs: notingSystem([], fail) })
  expect(await transact(() => ['first'])).toEqual({ committed: true })
})

it('tells when it can’t be sure that the new rows would survive', async () => {
  let renamed = false
  const fail = (step: string) => {
    // The flag is checked before it is set, so the rename itself still goes through and the flush
    // after it is the first to fail. By then the new rows are in place, but perhaps not durable.
    if (renamed) throw systemError('EIO')
    renamed = step.startsWith('rename')
  }
  const { transact } = await aStore({ fs: notingSystem([], fail) })
  await expect(transact(() => ['first'])).rejects.toMatchObject({ code: 'storage_sync_failed' })
})

// Byte 0xff never occurs in UTF-8, yet decoding would quietly replace it and the JSON would parse.
// The last text has 2 ** 20 - 3 letters and four bytes of brackets and quotes, which is one byte
// more than the default limit.
it.each([
  ['an object', '{}', 'storage_corrupt'],
  ['half an array', '[{"id":', 'storage_corrupt'],
  ['nothing', '', 'storage_corrupt'],
  ['a damaged letter', Buffer.from([0x5b, 0x22, 0xff, 0x22, 0x5d]), 'storage_corrupt'],
  ['more than a megabyte', `["${'x'.repeat(2 ** 20 - 3)}"]`, 'storage_too_large'],
])('leaves a file alone that holds %s', async (_what, text, code) => {
  const { file, transact } = await aStore({ text })
  const transform = vi.fn(() => [])
  await expect(transact(transform)).rejects.toMatchObject({ code, message: code })
  await expect(transact.read()).rejects.toMatchObject({ code })
  expect(transform).not.toHaveBeenCalled()
  expect(await fs.readFile(file)).toEqual(Buffer.from(text))
})

// The store looks at the kind of file before it reads, or the pipe and the device would keep it
// busy for ever. `stat` follows the link, so it sees the device behind it.
it.each<[string, (file: string) => unknown]>([
  ['a folder', (file) => fs.mkdir(file)],
  ['a pipe that nobody writes to', (file) => execFileSync('mkfifo', [file])],
  ['a device that never ends', (file) => fs.symlink('/dev/zero', file)],
])('takes nothing that can’t be read for a missing file, and reads on once it has gone: %s', async (_what, put) => {
  const { file, transact } = await aStore()
  await put(file)
  await expect(transact(() => [])).rejects.toMatchObject({ code: 'storage_unreadable' })
  await fs.rm(file, { recursive: true })
  expect(await transact(() => [])).toEqual({ committed: true })
})

it.each([
  ['no array', () => ({}), { code: 'storage_invalid_transform' }],
  // If nobody looked at the promise, the whole process would end.
  ['a promise that fails', () => Promise.reject(new Error('late')), { code: 'storage_invalid_transform' }],
  ['too much', () => ['x'.repeat(2 ** 20)], { code: 'storage_full' }],
  [
    'an error',
    () => {
      throw new RangeError('own')
    },
    new RangeError('own'),
  ],
])('stores nothing when the transform answers %s, and goes on', async (_what, transform, failure) => {
  const { folder, transact } = await aStore({ text: '["kept"]' })
  const failing = transact(transform as () => unknown[])
  // Queued while the failing one is still under way, so it shows that a failure gives back both
  // the turn and the lock.
  const next = transact((rows) => [...rows, 'next'])
  await expect(failing).rejects.toMatchObject(failure)
  await next
  expect(await transact.read()).toEqual(['kept', 'next'])
  expect(await fs.readdir(folder)).toEqual(['rows.json', 'rows.json.lock'])
})

it('deletes what writers that died have left of this file, and nothing else', async () => {
  const { folder, transact } = await aStore()
  // Each misses the pattern in one way: eleven hex digits in place of twelve, the name of another
  // file, and more text after `.tmp`. The one added below matches, as capital hex digits count
  // too.
  const others = ['rows.json.12.0123456789a.tmp', 'other.json.12.0123456789ab.tmp', 'rows.json.12.0123456789ab.tmp.bak']
  for (const name of [...others, 'rows.json.12.0123456789aB.tmp']) await fs.writeFile(join(folder, name), '')
  await transact(() => [])
  expect((await fs.readdir(folder)).toSorted()).toEqual([...others, 'rows.json', 'rows.json.lock'].toSorted())
})

// There are six tries: five with waits of 20 to 100 ms after them, and a last one. Four failures
// cost 200 ms before the fifth try succeeds, while six use up all tries and the system's own error
// comes through. EIO isn't a sign of a busy file, so it ends the first try.
it.each([
  ['is free after four times', 4, 'EBUSY', ['new']],
  ['stays busy', 6, 'EPERM', ['old']],
  ['fails otherwise', 1, 'EIO', ['old']],
])('tries to replace a busy file again: one that %s', async (_what, failures, code, stored) => {
  let tries = 0
  const fail = (step: string) => {
    if (step.startsWith('rename') && ++tries <= failures) throw systemError(code)
  }
  const { folder, transact } = await aStore({ text: '["old"]', fs: notingSystem([], fail) })
  const answer = await transact(() => ['new']).catch((error) => error)
  expect(answer).toMatchObject(stored[0] === 'new' ? { committed: true } : { code })
  expect(await transact.read()).toEqual(stored)
  expect(await fs.readdir(folder)).toEqual(['rows.json', 'rows.json.lock'])
})

it('changes nothing where the system has no such lock, and still reads', async () => {
  // The default lock gets the same `platform` and refuses before the file is read. Reading takes
  // no lock, so it still works.
  const { transact } = await aStore({ text: '["kept"]', platform: 'darwin' })
  await expect(transact(() => [])).rejects.toMatchObject({ code: 'storage_lock_unsupported' })
  expect(await transact.read()).toEqual(['kept'])
})

// The checks run when the store is created, so the error is thrown at once and not through a
// promise. 2 ** 24 is the largest bound allowed, 16 megabytes.
it.each([
  [{ file: 'rows.json' }, 'Absolute storage path required'],
  [{ file: '/tmp/rows\0.json' }, 'Absolute storage path required'],
  [{ file: undefined }, 'Absolute storage path required'],
  [{ file: '/tmp/rows.json', maxBytes: 0 }, 'Invalid storage bound'],
  [{ file: '/tmp/rows.json', maxBytes: 2 ** 24 + 1 }, 'Invalid storage bound'],
])('refuses the options %j', (options, refusal) => {
  expect(() => createDurableRowsStore(options as RowsStoreOptions)).toThrow(new TypeError(refusal))
})

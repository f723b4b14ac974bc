/*
 * Runs the Windows updater on real files, with `whoami.exe` and `icacls.exe` played, so the cases
 * need no Windows. `anUpdater` joins the parts: a settings file that holds `mine`, a played access
 * list and the updater under test. Trouble is timed from inside the update: a replaced `fs`
 * function, the transform or `validateSession` acts when its step comes. Afterwards the cases look
 * at the error code, the text and the names left in the folder.
 */
import * as nodeFs from 'node:fs'
import { mkdirSync, readFileSync, renameSync, rmSync, statSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import type { FileSystem } from './found-file.ts'
import { aSettingsFile } from './test/a-settings-file.ts'
import { INHERITED, OWNER, PRIVATE, playedAccessLists } from './test/played-access-lists.ts'
import { createNodePrivateConfigUpdater } from './windows-config-updater.ts'

const refusedWith = (code: string) => expect.objectContaining({ code })
async function anUpdater(list = PRIVATE, fs?: FileSystem) {
  const settings = await aSettingsFile('mine')
  const lists = playedAccessLists(list)
  // Spreading copies `list` as it is now, while `execFile` goes on changing the played object. So
  // read the state from `lists`. An undefined `fs` falls back to the real one.
  const update = createNodePrivateConfigUpdater({ root: settings.home, platform: 'win32', fs, ...lists })
  return { ...settings, lists, update }
}

/** The real files, but so many reads fail from the moment in which the new settings are in place. */
function failingReads(times: number, inPlace = (_file: string) => {}): FileSystem {
  // Undefined until the first rename, so reads before it succeed. After that it counts the
  // failures still to come.
  let left: number | undefined
  return {
    ...nodeFs,
    renameSync(from: string, to: string) {
      nodeFs.renameSync(from, to)
      // Runs after the first rename alone, and `??=` sets the counter just once too. A later
      // rename, such as one that brings the old text back, starts no new round of failures.
      if (left === undefined) inPlace(to)
      left ??= times
    },
    openSync(path: string, flags: number) {
      // A `.tmp` file can still be opened, since the path has to end in `.json`. `Infinity` stays
      // the same when it is counted down.
      if (left && path.endsWith('.json')) {
        left--
        throw Object.assign(new Error('EBUSY'), { code: 'EBUSY' })
      }
      return nodeFs.openSync(path, flags)
    },
  } as FileSystem
}

it.each([
  ['once', 1],
  ['as long as the update lasts', Number.POSITIVE_INFINITY],
])('brings the old text back when the new one can’t be read %s', async (_how, times) => {
  const { file, text, names, update } = await anUpdater(PRIVATE, failingReads(times))
  expect(() => update(file, () => 'new')).toThrow(refusedWith('config_redirected'))
  expect([text(), names()]).toEqual(['mine', ['settings.json']])

  const missing = await anUpdater(PRIVATE, failingReads(times))
  rmSync(missing.file)
  expect(() => missing.update(missing.file, () => 'new')).toThrow(refusedWith('config_redirected'))
  expect(missing.names()).toEqual([])
})

it('keeps what another program saved right after the change, also when that can’t be read', async () => {
  const saveTheirs = (file: string) => {
    // Saved beside and renamed over, their text is a new entry in the folder. `isUnchanged` can
    // still tell while reads fail, since it uses `lstatSync` and opens nothing.
    writeFileSync(`${file}~`, 'theirs')
    renameSync(`${file}~`, file)
  }
  const { file, text, update } = await anUpdater(PRIVATE, failingReads(Number.POSITIVE_INFINITY, saveTheirs))
  expect(() => update(file, () => 'tokens')).toThrow(refusedWith('config_redirected'))
  expect(text()).toBe('theirs')
})

it('keeps what another program saves while the old text is being brought back', async () => {
  const fs = {
    ...nodeFs,
    writeFileSync(path: string, contents: Buffer, options: object) {
      nodeFs.writeFileSync(path, contents, options)
      // The update writes `mine` when the old text is on its way back, so their save lands in the
      // middle of that. `join` turns `app/x.tmp/../settings.json` into `app/settings.json`.
      if (contents.toString() === 'mine') writeFileSync(join(path, '../settings.json'), 'theirs')
    },
  } as FileSystem
  const { file, text, names, update } = await anUpdater(PRIVATE, fs)
  let asked = 0
  const validateSession = () => {
    asked++
    // Yes, yes, then no: the session ends once the new text is in place, which forces the way
    // back.
    return asked < 3
  }
  expect(() => update(file, () => 'tokens', { validateSession })).toThrow(
    refusedWith('gateway_session_rollback_conflict'),
  )
  expect([text(), names()]).toEqual(['theirs', ['settings.json']])
})

it('finds the file where letter case alone differs, which counts on no Windows', async () => {
  // The folder's real path now ends in `/APP`, while the expected one is put together from the
  // root and `app`. They match in lower case, which `isSamePath` compares on `win32` alone.
  const native = (path: string) => nodeFs.realpathSync.native(path).replace('/app', '/APP')
  const fs = { ...nodeFs, realpathSync: { native } } as unknown as FileSystem
  const { file, home, text, update } = await anUpdater(PRIVATE, fs)
  update(file, () => 'new')
  expect(text()).toBe('new')

  const elsewhere = createNodePrivateConfigUpdater({ root: home, platform: 'linux', fs })
  expect(() => elsewhere(file, () => 'newer')).toThrow(refusedWith('config_redirected'))
  expect(text()).toBe('new')
})

it.each<[string, string, string]>([
  ['a link on the way', 'link/settings.json', 'unsafe_config_directory'],
  ['a file in the place of a folder', 'app/settings.json/more.json', 'unsafe_config_directory'],
  ['a missing folder', 'app/deeper/settings.json', 'app_config_directory_missing'],
  ['a folder outside the root', '../settings.json', 'config_outside_root'],
  ['a link in the place of the file', 'app/link.json', 'unsafe_config_file'],
])('refuses %s, and leaves every access list alone', async (_what, path, code) => {
  const { home, folder, file, text, lists, update } = await anUpdater(INHERITED)
  symlinkSync(folder, join(home, 'link'))
  symlinkSync(file, join(folder, 'link.json'))
  expect(() => update(join(home, path), () => 'new')).toThrow(refusedWith(code))
  expect(text()).toBe('mine')
  // Folders are looked at before the access list, the file after it. So for a link in the place of
  // the file, the tools have already run.
  if (code !== 'unsafe_config_file') expect(lists.calls).toEqual([])
})

it.each(['while the new text is made', 'right before the change'])(
  'writes nothing into a folder to which the way leads %s',
  async (moment) => {
    const { home, folder, file, update } = await anUpdater()
    const elsewhere = join(home, 'elsewhere')
    mkdirSync(elsewhere)
    // One second after the epoch, so `mtimeMs` stays 1000 until an entry is made or removed in the
    // folder.
    utimesSync(elsewhere, 1, 1)
    const redirect = () => {
      // The real folder moves off with its file, and a link takes its name. `checkFolders` then
      // throws `unsafe_config_directory`, which `orRedirected` turns into `config_redirected`.
      renameSync(folder, join(home, 'moved'))
      symlinkSync(elsewhere, folder)
    }
    const isEarly = moment === 'while the new text is made'
    const transform = () => {
      if (isEarly) redirect()
      return 'new'
    }
    let asked = 0
    const validateSession = () => {
      asked++
      // The first question comes before the folders are looked at, which is too early for this
      // case.
      if (asked === 2 && !isEarly) redirect()
      return true
    }
    expect(() => update(file, transform, { validateSession })).toThrow(refusedWith('config_redirected'))
    // The time of a folder says whether anything was ever made in it.
    expect(statSync(elsewhere).mtimeMs).toBe(1000)
    expect(readFileSync(join(home, 'moved', 'settings.json'), 'utf8')).toBe('mine')
  },
)

it('lets no other file take the place of the one that it made', async () => {
  const { folder, file, text, names, update } = await anUpdater()
  let asked = 0
  const exchange = () => {
    asked++
    const [made] = names().filter((name) => name.endsWith('.tmp'))
    // Written over in place, the file keeps its name, so a look at the name alone would let
    // `other` become the settings.
    if (asked === 2) writeFileSync(join(folder, made!), 'other')
    return true
  }
  expect(() => update(file, () => 'new', { validateSession: exchange })).toThrow(refusedWith('config_redirected'))
  expect([text(), names()]).toEqual(['mine', ['settings.json']])
})

it('leaves an access list alone that names only the owner', async () => {
  const { file, lists, update } = await anUpdater(`D:PAI(A;OICI;0x1F01FF;;;${OWNER})`)
  update(file, () => 'new')
  expect(lists.calls).toEqual(['whoami.exe /fo csv /nh', 'icacls.exe /save'])
})

it('takes a folder from everybody but the owner before anything is written there', async () => {
  // Five entries: the three inherited ones go with `/inheritance:r`, which grants the owner anew,
  // and two removals take the rest. That leaves exactly `PRIVATE`.
  const { file, text, lists, update } = await anUpdater(`${INHERITED}(A;;FR;;;BU)(A;;FR;;;S-1-5-21-11-22-33-1002)`)
  update(file, (old) => {
    expect(lists.list).toBe(PRIVATE)
    return `${old} and new`
  })
  expect(text()).toBe('mine and new')
  expect(lists.calls.filter((call) => !call.endsWith('/save'))).toEqual([
    'whoami.exe /fo csv /nh',
    `icacls.exe /inheritance:r /grant:r *${OWNER}:(OI)(CI)F`,
    'icacls.exe /remove *S-1-5-32-545',
    'icacls.exe /remove *S-1-5-21-11-22-33-1002',
  ])
})

it.each([
  ['an account that no table knows', `D:PAI(A;OICI;FA;;;${OWNER})(A;;FR;;;ZZ)`],
  ['a rule against the owner', `D:PAI(A;OICI;FA;;;${OWNER})(D;;FW;;;${OWNER})`],
  ['a condition', `D:PAI(XA;;FX;;;${OWNER};(@User.a == "b"))`],
  ['a part about something else', `D:PAI(A;OICI;FA;;;${OWNER})S:AI`],
  ['nothing', ''],
])('says how to make a folder private whose access list has %s', async (_what, list) => {
  const { file, folder, text, names, update } = await anUpdater(list)
  // Stays uncalled, since the access list is settled before `replaceText` gets the transform.
  const transform = vi.fn(() => 'new')
  expect(() => update(file, transform)).toThrow(
    expect.objectContaining({
      code: 'private_config_directory_required',
      message:
        `Shield could not make ${folder} private to your Windows account, so nothing was written. ` +
        'Right-click the folder, open Properties > Security, leave only your own account with Full control, then connect again.',
    }),
  )
  expect(transform).not.toHaveBeenCalled()
  expect([text(), names()]).toEqual(['mine', ['settings.json']])
})

// `normalize` turns `/home/../home` into `/home`, and a root that changes this way is refused. The
// type is tested first because `isAbsolute` throws a `TypeError` for 5.
it.each(['home', '/home/../home', '/home/./ada', '', 5 as never])('refuses the root %j', (root) => {
  expect(() => createNodePrivateConfigUpdater({ root })).toThrow(refusedWith('invalid_config_root'))
})

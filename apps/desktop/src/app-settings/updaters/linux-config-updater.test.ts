/*
 * Checks which folders, files and links the Linux updater refuses, on real files whose modes,
 * owners or places are changed first. Refusals are matched by their code, and the old text has to
 * be there still where a test reads it back.
 */
import { chmodSync, chownSync, mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { updatePrivateGatewayConfig } from './linux-config-updater.ts'
import { aSettingsFile } from './test/a-settings-file.ts'

const refusedWith = (code: string) => expect.objectContaining({ code })

afterEach(() => void vi.restoreAllMocks())

// Write bits for others are looked at before their other rights: 0o775 has 0o020 and is unsafe,
// while 0o755 only lets others read and enter. The sticky bit of 0o1777 excuses nothing in the
// last folder.
it.each([
  [0o755, 'private_config_directory_required'],
  [0o710, 'private_config_directory_required'],
  [0o775, 'unsafe_config_directory'],
  [0o1777, 'unsafe_config_directory'],
])('refuses an app’s folder with mode %o', async (mode, code) => {
  const { file, folder, text } = await aSettingsFile('mine')
  chmodSync(folder, mode)
  expect(() => updatePrivateGatewayConfig(file, () => 'new')).toThrow(refusedWith(code))
  expect(text()).toBe('mine')
})

// 0o700 gives others nothing but has the owner's execute bit, and 0o4600 and 0o1600 have special
// bits; a settings file may have none of these.
it.each([0o644, 0o640, 0o602, 0o700, 0o4600, 0o1600])('refuses a file with mode %o', async (mode) => {
  const { file, text } = await aSettingsFile('mine')
  chmodSync(file, mode)
  expect(() => updatePrivateGatewayConfig(file, () => 'new')).toThrow(refusedWith('unsafe_config_file'))
  expect(text()).toBe('mine')
})

it('keeps a file read-only', async () => {
  const { file, mode, text } = await aSettingsFile('mine', 0o400)
  updatePrivateGatewayConfig(file, () => 'new')
  expect([text(), mode()]).toEqual(['new', 0o400])
})

it.runIf(process.getuid?.() === 0)('refuses what belongs to another account', async () => {
  const { file, folder, home, text } = await aSettingsFile('mine')
  for (const [path, code] of [
    [file, 'unsafe_config_file'],
    [folder, 'unsafe_config_directory'],
    [home, 'unsafe_config_directory'],
  ] as const) {
    chownSync(path, 65534, 65534)
    expect(() => updatePrivateGatewayConfig(file, () => 'new')).toThrow(refusedWith(code))
    // Given back at once, so that each round has one foreign path and the code can't come from
    // another.
    chownSync(path, 0, 0)
  }
  expect(text()).toBe('mine')
})

it('follows no link on the way, and passes on the system’s own refusal', async () => {
  const { home, file } = await aSettingsFile('mine')
  symlinkSync(join(home, 'app'), join(home, 'link'))
  symlinkSync(file, join(home, 'app', 'link.json'))
  const update = (path: string) => () => updatePrivateGatewayConfig(join(home, path), () => 'new')
  // A link in place of a folder gives ENOTDIR because a directory is asked for, one in place of
  // the file gives ELOOP.
  expect(update('link/settings.json')).toThrow(refusedWith('ENOTDIR'))
  expect(update('app/link.json')).toThrow(refusedWith('ELOOP'))
  expect(update('nowhere/settings.json')).toThrow(refusedWith('ENOENT'))
})

it('writes into no folder that took the place of the checked one', async () => {
  const { home, folder, file, names } = await aSettingsFile('mine')
  // Runs as the transform, when the old folder is already open. The new folder and file are
  // private too, so only the folder's identity can give the exchange away.
  const exchange = () => {
    renameSync(folder, join(home, 'moved'))
    mkdirSync(folder, { mode: 0o700 })
    writeFileSync(file, 'other', { mode: 0o600 })
    return 'new'
  }
  expect(() => updatePrivateGatewayConfig(file, exchange)).toThrow(refusedWith('config_directory_changed'))
  expect(names()).toEqual(['settings.json'])
})

it.each(['darwin', 'win32'] as const)('does nothing on %s', async (platform) => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform)
  const transform = vi.fn(() => 'new')
  expect(() => updatePrivateGatewayConfig('/settings.json', transform)).toThrow(
    refusedWith('native_private_config_backend_required'),
  )
  expect(transform).not.toHaveBeenCalled()
})

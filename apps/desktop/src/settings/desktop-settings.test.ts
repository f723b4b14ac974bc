import * as fs from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { aFolder } from '../../../../packages/local-agents/test/a-folder.ts'
import { openSettings } from './desktop-settings.ts'

vi.mock('node:fs', async (original) => {
  const real = await original<typeof import('node:fs')>()
  return { ...real, writeFileSync: vi.fn(real.writeFileSync) }
})

const aFile = async () => join(await aFolder(), 'vault', 'desktop-settings.json')

async function aFileWith(text: string) {
  const file = join(await aFolder(), 'desktop-settings.json')
  fs.writeFileSync(file, text)
  return file
}

const DEFAULTS = { serverChoice: null, idleSeconds: 300, bounds: null }

it.each([
  ['nothing', ''],
  ['half a file', '{"idleSeconds":6'],
  ['a list', '[1]'],
  ['a text', '"local"'],
  ['null', 'null'],
  ['an idle time of 0', '{"idleSeconds":0}'],
])('starts with the defaults when the file holds %s', async (_what, text) => {
  expect(openSettings(await aFileWith(text)).values).toEqual(DEFAULTS)
})

it('keeps what another version has saved', async () => {
  const file = await aFileWith('{"theme":"dark","idleSeconds":60}')
  const settings = openSettings(file)
  settings.change({ serverChoice: { mode: 'local', url: null } })
  expect(JSON.parse(fs.readFileSync(file, 'utf8'))).toEqual({
    ...DEFAULTS,
    theme: 'dark',
    idleSeconds: 60,
    serverChoice: { mode: 'local', url: null },
  })
})

it('makes a first file that only its owner can read', async () => {
  const file = await aFile()
  openSettings(file).change({})
  expect(fs.statSync(file).mode & 0o777).toBe(0o600)
})

it('leaves the old file whole when the disk is full, and says so to the person', async () => {
  const file = await aFile()
  const settings = openSettings(file)
  settings.change({})

  const { writeFileSync } = await vi.importActual<typeof import('node:fs')>('node:fs')
  vi.mocked(fs.writeFileSync).mockImplementationOnce((path, text) => {
    writeFileSync(path, String(text).slice(0, 5))
    throw new Error('ENOSPC: no space left on device, write')
  })
  const sentence = "Your settings couldn't be saved. Check that the disk has space left, then try again."
  expect(() => settings.change({ idleSeconds: 60 })).toThrow(new Error(sentence))

  expect([settings.values, openSettings(file).values]).toEqual([DEFAULTS, DEFAULTS])
  expect(fs.readdirSync(join(file, '..'))).toEqual(['desktop-settings.json'])
})

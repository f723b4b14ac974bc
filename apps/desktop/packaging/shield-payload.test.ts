/*
 * Runs the packaging checks on real folders. A small packaged app is written with a release file
 * and bridge files, and afterSign must accept or reject it by the digests pinned in that release
 * file. The last test fills a payload step by step and asks missingShieldFiles what is still
 * lacking.
 */
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, it } from 'vitest'
import { aFolder } from '../../../packages/local-agents/test/a-folder.ts'
import { afterSign } from './after-sign.ts'
import { missingShieldFiles } from './shield-payload.ts'

// printf 'a bridge' | sha256sum
const DIGEST = '5a0b83eef4133b065af4587dfc2f4e503d8aa3350795653a2f79b7ff4996d256'

async function aPackagedApp(release: unknown) {
  const appOutDir = await aFolder()
  const write = async (name: string, content: string) => {
    const path = join(appOutDir, 'resources/shield', name)
    await mkdir(dirname(path), { recursive: true })
    await writeFile(path, content)
  }
  // A string goes in raw, which lets a test write broken JSON. In an object, a key whose value is
  // undefined drops out, so the pins are then missing from the file.
  await write('release.json', typeof release === 'string' ? release : JSON.stringify(release))
  // The file outside.js lies beside the bridge folder and has the content that DIGEST pins, so a
  // pin leading there can fail for its path alone.
  for (const name of ['bridge/bridge.js', 'bridge/lib/worker.js', 'outside.js']) await write(name, 'a bridge')
  return { electronPlatformName: 'win32', appOutDir }
}

const pinned = (bridgeBundleSha256: unknown) => aPackagedApp({ bridgeBundleSha256 })

it('a build passes whose bridge files are those that were pinned', async () => {
  // Digests are compared in lower case and both separators split a path, so the last two keys lead
  // to the same file.
  const pins = { 'bridge.js': DIGEST, 'lib/worker.js': DIGEST.toUpperCase(), 'lib\\worker.js': DIGEST }
  await afterSign(await pinned(pins))
})

// The third value is what must follow the colon in the message. A null pin becomes the text
// "null", which equals no digest.
it.each<[string, unknown, string]>([
  ['a file has another content', { 'bridge.js': DIGEST, 'lib/worker.js': DIGEST.replace('1', '2') }, 'lib/worker.js'],
  ['a file is missing', { 'lib/gone.js': DIGEST }, 'lib/gone.js'],
  ['a pin is no text', { 'bridge.js': null }, 'bridge.js'],
  ['a pin leads out of the folder', { '../outside.js': DIGEST }, '../outside.js'],
  ['a pin leads out with the other separator', { 'lib\\..\\..\\outside.js': DIGEST }, 'lib\\..\\..\\outside.js'],
  ['a pin is an absolute path', { '/bridge.js': DIGEST }, '/bridge.js'],
  ['nothing is pinned', {}, 'release.json'],
  ['the pins are missing', undefined, 'release.json'],
  ['the pins are a list', [DIGEST], 'release.json'],
  [
    'many files changed, of which five are named',
    Object.fromEntries(['a', 'b', 'c', 'd', 'e', 'f', 'g'].map((name) => [name, DIGEST])),
    'a, b, c, d, e',
  ],
])('a build fails when %s', async (_case, pins, named) => {
  // An Error object is compared by its whole message, so a sixth name after "a, b, c, d, e" would
  // fail the test.
  const sentence = 'Packaging changed pinned Agent Shield bridge files (exclude resources/shield from signing): '
  await expect(afterSign(await pinned(pins))).rejects.toThrow(new Error(sentence + named))
})

it('a build without a readable release file fails', async () => {
  await expect(afterSign(await aPackagedApp('{'))).rejects.toThrow(SyntaxError)
  // The folder is empty, so the error comes from reading the file and names its path.
  await expect(afterSign({ electronPlatformName: 'win32', appOutDir: await aFolder() })).rejects.toThrow('release.json')
})

it('a build for another system has no payload to check', async () => {
  // This folder need not exist, since the platform is checked before anything is read.
  await afterSign({ electronPlatformName: 'darwin', appOutDir: '/nowhere' })
})

it('a payload that lacks a part is noticed before the build', async () => {
  const payload = await aFolder()
  expect(await missingShieldFiles(payload)).toEqual(['release.json', 'Install-Shield.ps1', 'bridge/'])
  await mkdir(join(payload, 'bridge'))
  // Empty files are enough here: only the names and a bridge folder with something in it count,
  // not the content.
  for (const name of ['release.json', 'Install-Shield.ps1', 'bridge/bridge.js'])
    await writeFile(join(payload, name), '')
  expect(await missingShieldFiles(payload)).toEqual([])
  await rm(join(payload, 'Install-Shield.ps1'))
  expect(await missingShieldFiles(payload)).toEqual(['Install-Shield.ps1'])
})

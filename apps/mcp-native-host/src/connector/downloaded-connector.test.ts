/*
 * Tries `persistDownloadedBundle` on real files: `aDownload` lays out a connector, with or without
 * a checksum beside it, and the tests look at the copy under the home folder or at the refusal.
 * The expected digest is computed from `CONNECTOR` itself, so the contents can change without
 * touching the cases. Accepted downloads come first, then the refusals, then the path that is
 * handed back as it is.
 */
import { readFile, stat, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { aFolder } from '../../../../packages/local-agents/test/a-folder.ts'
import { persistDownloadedBundle } from './downloaded-connector.ts'
import { sha256Hex } from './release/release-files.ts'

const CONNECTOR = 'console.log("connected")'
const DIGEST = sha256Hex(Buffer.from(CONNECTOR))
/**
 * Must equal what `checksumLine` returns, since the kept checksum is compared with it whole.
 */
const LINE = `${DIGEST}  tavra-connect.mjs\n`

async function aDownload(checksum: string | null) {
  const folder = await aFolder()
  const entryPath = join(folder, 'tavra-connect.mjs')
  await writeFile(entryPath, CONNECTOR)
  if (checksum !== null) await writeFile(`${entryPath}.sha256`, checksum)
  return entryPath
}

// The second case passes because the text is trimmed, the pattern ignores case and allows one
// asterisk, and the digest is put in small letters before it is compared.
it.each([
  ['as the build writes it', LINE],
  ['in capitals, with an asterisk', `\n${DIGEST.toUpperCase()} *TAVRA-CONNECT.mjs\r\n`],
])('a connector with its checksum %s is kept for the launch scripts', async (_case, checksum) => {
  const entryPath = await aDownload(checksum)
  const home = await aFolder()
  const kept = join(home, '.orvane-tavra/native-host/tavra-connect.mjs')
  expect(await persistDownloadedBundle(entryPath, home)).toBe(kept)
  expect(await readFile(kept, 'utf8')).toBe(CONNECTOR)
  expect((await stat(kept)).mode & 0o777).toBe(0o700)
  // The kept checksum is made afresh from the connector's bytes, not copied, so the variant in
  // capitals ends as `LINE` too.
  expect(await readFile(`${kept}.sha256`, 'utf8')).toBe(LINE)

  // A rewritten copy would hold the same bytes, so only the inode number can tell whether the file
  // was left alone.
  const { ino } = await stat(kept)
  await writeFile(`${kept}.sha256`, 'spoilt')
  await persistDownloadedBundle(entryPath, home)
  expect((await stat(kept)).ino, 'the same file as before').toBe(ino)
  expect(await readFile(`${kept}.sha256`, 'utf8')).toBe(LINE)
})

// `toThrow` looks for part of the message. Two lines fail because the pattern must match the whole
// trimmed text; 64 zeros are well formed, so that case gets as far as comparing digests.
it.each([
  ['no checksum', null, 'tavra-connect.mjs.sha256 is missing; the connector was not run.'],
  ['two checksum lines', LINE + LINE, 'tavra-connect.mjs.sha256 is malformed; the connector was not run.'],
  ['a checksum of another file', LINE.replace('connect', 'other'), 'is malformed; the connector was not run.'],
  [
    'the checksum of another connector',
    `${'0'.repeat(64)}  tavra-connect.mjs`,
    'tavra-connect.mjs failed its SHA-256 check; the connector was not run.',
  ],
])('a connector with %s is refused', async (_case, checksum, refusal) => {
  await expect(persistDownloadedBundle(await aDownload(checksum), await aFolder())).rejects.toThrow(refusal)
})

it('a connector with another name is refused', async () => {
  // Neither path has to exist, because the name is checked before any file is read.
  await expect(persistDownloadedBundle('/downloads/tavra-connect (1).mjs', '/home')).rejects.toThrow('has another name')
})

it('a link to a connector is refused', async () => {
  const link = join(await aFolder(), 'tavra-connect.mjs')
  // The link has the right name and leads to a good download, so being a link is all that is wrong
  // with it.
  await symlink(await aDownload(LINE), link)
  await expect(persistDownloadedBundle(link, await aFolder())).rejects.toThrow('symlink')
})

it('a program that runs from its source folder is no download', async () => {
  expect(await persistDownloadedBundle('/src/connect-main.ts', '/home')).toBe('/src/connect-main.ts')
})

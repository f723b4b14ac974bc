/*
 * Runs the shutdown on homes made for each test and compares the files before and after. Some
 * tests start the real program, which probes the port and reports through its exit status and its
 * two outputs. Others call the function with a listener check of their own, which also lets a test
 * act in the middle of a run. The cases cover what is removed, what stays, a second run, and the
 * refusals that must leave everything as it was.
 */
import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readdir, readFile, rename, symlink, writeFile } from 'node:fs/promises'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, it, onTestFinished } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import { freePort } from '../../../../server/test/free-port.ts'
import { aHome, thisUser } from '../../../test/a-home.ts'
import { installNativeHost } from '../../install/install-native-host.ts'
import { shutdownLegacyCompatibility } from './compat-shutdown.ts'

const PROGRAM = join(import.meta.dirname, '../../../bin/shield-compat-shutdown.ts')
const run = (...args: string[]) => promisify(execFile)(process.execPath, [PROGRAM, ...args])
/**
 * The check is replaced so that a program which happens to listen on the default port of this
 * computer can't fail a test.
 */
const shutdown = (home: string) => shutdownLegacyCompatibility({ home, isListenerLive: async () => false })

/** Everything in the folder: paths and contents. */
async function contentsOf(folder: string) {
  const files: Record<string, string> = {}
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name)
    // Links and folders are no files here, so neither shows up in the result. Tests that care
    // about a folder look for it on their own.
    if (entry.isFile()) files[path.slice(folder.length + 1)] = await readFile(path, 'utf8')
  }
  return files
}

/**
 * Makes the folder for scripts too, so a name in `files` may begin with `native-host/`.
 */
async function aLegacyFolder(files: Record<string, string>) {
  const home = await aFolder()
  const folder = join(home, '.orvane-tavra')
  await mkdir(join(folder, 'native-host'), { recursive: true })
  for (const [name, text] of Object.entries(files)) await writeFile(join(folder, name), text)
  return { home, folder }
}

it('leaves none of the keys of an earlier installation, and lets no other follow', async () => {
  const home = await aHome()
  const folder = join(home, '.orvane-tavra')
  await mkdir(folder)
  const OLD = 'an-older-key-of-forty-letters-or-so-0001'
  // An older version wrote the keys into the configuration. The installer keeps a copy of it, and so does a killed one.
  const older = JSON.stringify({ clients: { 'my-own-agent': { token: OLD } }, token: OLD })
  await writeFile(join(folder, 'mcp.json'), older)
  // The name fits the pattern for backups, and the next one fits that for authorization files,
  // which allows a dot in front.
  await writeFile(join(folder, '.mcp.json.1234.0123456789abcdef.tmp'), older)
  await writeFile(join(folder, '.mcp-authorization-a.txt.1234.0123456789abcdef.tmp'), `Bearer ${OLD}`)
  const port = await freePort()
  const install = () => installNativeHost({ argv: [`--port=${port}`], user: thisUser(), writeOutput: false })
  await install()
  // Collects the key of each file that begins with `Bearer`. Other files give an empty list, which
  // `flatMap` drops.
  const bearers = Object.values(await contentsOf(folder)).flatMap((text) => /^Bearer (\S+)/.exec(text)?.[1] ?? [])
  // Without this, the search for leftover keys below would pass even if the installer had written
  // none.
  expect(bearers.length).toBeGreaterThan(3)
  expect(bearers).toContain(OLD)

  const { stdout } = await run(`--home=${home}`)
  // The installer has already taken the keys out of `mcp.json`, so none is left there to scrub.
  // The two backups are its copy of the older configuration and the temporary file written above.
  expect(JSON.parse(stdout)).toMatchObject({ ok: true, port, scrubbedInlineTokens: 0, removed: { backups: 2 } })
  const left = await contentsOf(folder)
  expect(Object.keys(left)).toEqual(['mcp.json'])
  for (const token of bearers) expect(JSON.stringify(left)).not.toContain(token)
  // Only `mcp.json` is left, so the mark in it has to be enough to stop the installer.
  await expect(install()).rejects.toThrow('legacy bearer transport is disabled')
  // A second run finds nothing to remove and still succeeds, because missing files count as zero.
  expect(JSON.parse((await run(`--home=${home}`)).stdout).removed).toEqual({
    ...{ authorizationFiles: 0, helpers: 0, manifests: 0, backups: 0 },
  })
})

it('takes keys out of the configuration, and keeps the rest', async () => {
  // One client has a key, one has only a path, and one is no object at all. With the key at the
  // top that makes two to scrub. The path stays in the configuration, and nothing follows it.
  const clients = { a: { token: 'a' }, b: { authorizationFile: '/b' }, c: 7 }
  const { home, folder } = await aLegacyFolder({
    'mcp.json': JSON.stringify({ port: 80, clients, token: 'a' }),
    'native-host/orvane-tavra-mcp-host.bat': '',
    'native-host/orvane-tavra-.bat': 'stays',
    'native-host/orvane-tavra-Mine': 'stays',
    'notes.txt': 'stays',
  })
  // The name fits the pattern for authorization files, but `rm` without `recursive` fails on a
  // folder, so the removal has to pass over it.
  await mkdir(join(folder, 'mcp-authorization-folder'))
  // Port 80 isn't accepted as an endpoint, so the default 8113 is probed and reported, while the
  // file keeps its 80. Only one script counts as a helper: `orvane-tavra-.bat` has nothing between
  // the last hyphen and the ending, and `orvane-tavra-Mine` has a capital letter.
  expect(await shutdown(home)).toMatchObject({ port: 8113, scrubbedInlineTokens: 2, removed: { helpers: 1 } })
  const { 'mcp.json': config, ...others } = await contentsOf(folder)
  expect(JSON.parse(config!)).toEqual({
    ...{ port: 80, clients: { ...clients, a: {} }, nativeSecurityMode: 'isolated' },
  })
  expect(Object.values(others)).toEqual(['stays', 'stays', 'stays'])
  expect(await readdir(folder)).toContain('mcp-authorization-folder')
})

it.each([
  ['no configuration', undefined, false],
  ['one that can’t be read', '{"port": 9000, "token": "a', true],
])('marks a home with %s too', async (_what, text, replacedMalformedConfig) => {
  const { home, folder } = await aLegacyFolder(text === undefined ? {} : { 'mcp.json': text })
  // Nothing is saved from a text that can't be parsed, not even the port 9000 that can be seen in
  // it. The flag tells this case from a missing file, which counts as an empty configuration.
  expect(await shutdown(home)).toMatchObject({ port: 8113, replacedMalformedConfig })
  expect(await contentsOf(folder)).toEqual({ 'mcp.json': '{\n  "nativeSecurityMode": "isolated"\n}\n' })
})

it('changes nothing while the older host still serves', async () => {
  // A real listener, because this test runs the program with its own probe.
  const server = createServer().listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const { port } = server.address() as { port: number }
  // Programs on Windows put a mark in front.
  const files = { 'mcp.json': `\uFEFF${JSON.stringify({ port })}`, 'mcp-authorization-a.txt': 'Bearer a' }
  const { home, folder } = await aLegacyFolder(files)
  // The port in the message also shows that the mark in front was skipped. Had parsing failed, the
  // default port would have been probed instead.
  await expect(run(`--home=${home}`)).rejects.toMatchObject({
    code: 1,
    stderr: `Compatibility shutdown failed: A legacy Orvane Tavra listener is live on port ${port}; stop it, then run the installer again. Nothing was changed.\n`,
  })
  // The probe comes before the first write, so even the key file is still there.
  expect(await contentsOf(folder)).toEqual(files)
})

it.each(['.orvane-tavra', '.orvane-tavra/native-host', '.orvane-tavra/mcp.json'])(
  'touches nothing behind a link in the place of %s',
  async (place) => {
    const files = { 'mcp.json': '{}', 'mcp-authorization-a.txt': 'a', 'native-host/orvane-tavra-mcp-host': 'a' }
    const { home } = await aLegacyFolder(files)
    const elsewhere = join(await aFolder(), 'elsewhere')
    await rename(join(home, place), elsewhere)
    await symlink(elsewhere, join(home, place))
    // The links are checked before the configuration is read, so the refusal names the link itself
    // and comes before any change.
    await expect(shutdown(home)).rejects.toThrow(`Refusing to write through symlink: ${join(home, place)}`)
    // Puts the real file or folder back in the place of the link, since `contentsOf` would leave
    // out a linked file.
    await rename(elsewhere, `${elsewhere}-found`)
    await promisify(execFile)('rm', [join(home, place)])
    await rename(`${elsewhere}-found`, join(home, place))
    expect(await contentsOf(join(home, '.orvane-tavra'))).toEqual(files)
  },
)

it('touches nothing behind a link that is put there while it looks for the older host', async () => {
  const files = { 'mcp.json': '{}', 'mcp-authorization-a.txt': 'a' }
  const { home, folder } = await aLegacyFolder({})
  const { folder: elsewhere } = await aLegacyFolder(files)
  // Runs between the first check for links and the first write. The folder was real when it was
  // first checked, so only the second check can notice the swap.
  async function isListenerLive() {
    await rename(folder, `${folder}-before`)
    await symlink(elsewhere, folder)
    return false
  }
  await expect(shutdownLegacyCompatibility({ home, isListenerLive })).rejects.toThrow(
    'Refusing to write through symlink',
  )
  // Through the link, the shutdown would have rewritten this `mcp.json` and removed the key file.
  expect(await contentsOf(elsewhere)).toEqual(files)
})

it('needs a home', async () => {
  await expect(run()).rejects.toMatchObject({
    ...{ code: 1, stderr: 'Compatibility shutdown failed: --home=<directory> is required\n' },
  })
})

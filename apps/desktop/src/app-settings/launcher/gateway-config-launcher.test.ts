/*
 * Runs the launcher against real files in temporary home folders, from the first connection of an
 * app to the refusals that must leave the disk as it was. The helper aHome lays out the files and
 * returns the launcher with functions to read texts and rights below that home. Where the real
 * system can't easily show a case, such as a full disk, Windows or a folder swapped midway, a test
 * hands in a played file system or command instead. Many tests count the entries of a folder at
 * the end, which also catches copies or temporary files left behind.
 */
import { execFileSync } from 'node:child_process'
import * as nodeFs from 'node:fs'
import {
  chmodSync,
  chownSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import { cpuMsOf } from '../../../../../packages/local-agents/test/cpu-time.ts'
import { aConnection, refusal, theNextConnection } from '../formats/test/a-connection.ts'
import type { FileSystem } from '../updaters/found-file.ts'
import { INHERITED, PRIVATE, playedAccessLists } from '../updaters/test/played-access-lists.ts'
import { createGatewayConfigLauncher, type LauncherOptions } from './gateway-config-launcher.ts'
import { CONNECTABLE_APPS, type ConnectableApp, gatewayConfigPaths } from './gateway-config-paths.ts'

// One test makes process.platform say "darwin". Without this, the tests after it would see that as
// well.
afterEach(() => void vi.restoreAllMocks())

const COPY = '.before-tavra'

/** A home folder with these files, made by the apps themselves long ago: everybody may read them. */
async function aHome(files: Record<string, string | Buffer> = {}, options: Partial<LauncherOptions> = {}) {
  const home = await aFolder()
  const at = (path: string) => join(home, path)
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(at(path)), { recursive: true })
    writeFileSync(at(path), text, { mode: 0o644 })
    utimesSync(at(path), 1, 1)
  }
  // The empty env keeps variables of the machine that runs the tests out of the results. The
  // options come last, so a test can put its own in place of it.
  const launcher = createGatewayConfigLauncher({ home, env: {}, ...options })
  return {
    home,
    at,
    launcher,
    read: (path: string) => readFileSync(at(path), 'utf8'),
    // The mask drops the bits for the type of the entry, so the tests can compare with plain
    // rights such as 0o600.
    mode: (path: string) => statSync(at(path)).mode & 0o7777,
  }
}

/**
 * The Record type makes the compiler ask for a path here as soon as another app becomes
 * connectable.
 */
const FILES: Record<ConnectableApp, string> = {
  opencode: '.config/opencode/opencode.json',
  codex: '.codex/tavra.config.toml',
  'orvane-code': '.config/orvane-code/tavra-gateway.json',
}

describe.each(CONNECTABLE_APPS)('%s', (app) => {
  const file = FILES[app]

  it('is connected, and again, in a folder that isn’t there yet', async () => {
    const { launcher, at, read, mode } = await aHome()
    expect(launcher.paths[app]).toBe(at(file))
    expect(launcher.detect(app)).toBe(false)
    // The second round has another token and another port, and must replace what the first has
    // written.
    for (const gateway of [aConnection({ app }), theNextConnection({ app })]) {
      await launcher.write({ ...gateway, validateSession: () => true })
      expect(read(file)).toContain(gateway.token)
      expect(read(file)).toContain(gateway.baseUrl)
    }
    expect(launcher.detect(app)).toBe(true)
    expect([mode(dirname(file)), mode(file)]).toEqual([0o700, 0o600])
    // One entry means that neither a temporary file nor a copy has stayed beside the settings.
    expect(readdirSync(at(dirname(file)))).toHaveLength(1)
  })

  it('is connected where everybody could read its settings, which nobody else can afterwards', async () => {
    const { launcher, at, read, mode } = await aHome({ [file]: '' })
    // The rights are set by a call of their own, because the umask would cut those given to
    // mkdirSync.
    chmodSync(at(dirname(file)), 0o775)
    await launcher.write(aConnection({ app }))
    expect(read(file)).toContain('127.0.0.1')
    // The mask of prepareFolder turns 0o775 into 0o755 only. It takes the narrower one of
    // makePrivate to reach 0o700 for the folder, and to bring the file from 0o644 to 0o600.
    expect([mode(dirname(file)), mode(file)]).toEqual([0o700, 0o600])
  })

  it('is connected in a home folder that lies below a link', async () => {
    const { home, read } = await aHome()
    const link = join(await aFolder(), 'home')
    // The link stands for the folder above the home folder, not for the home folder itself. Only
    // that upper part is resolved by homeBelowLinks.
    symlinkSync(dirname(home), link)
    const launcher = createGatewayConfigLauncher({ home: join(link, basename(home)) })
    await launcher.write(aConnection({ app }))
    expect(read(file)).toContain('127.0.0.1')
    // The paths that are shown keep the form in which the home folder was given, with the link in
    // it.
    expect(launcher.paths[app]).toBe(join(link, basename(home), file))
  })

  it('is connected on Windows', async () => {
    const lists = playedAccessLists(INHERITED)
    // The platform is an option, and the command for access lists is played, so this runs on other
    // systems too. The list has to go from inherited rights to private ones.
    const { launcher, read } = await aHome({ [file]: '' }, { platform: 'win32', aclExecFile: lists.execFile })
    await launcher.write(aConnection({ app }))
    expect(read(file)).toContain('127.0.0.1')
    expect(lists.list).toBe(PRIVATE)
  })

  // Link, pipe and folder are recognised by lstat, before anything is opened. The link leads
  // nowhere, but it is the link itself that is looked at. The huge file has one byte more than 1
  // MiB, and the byte 0xfc never occurs in UTF-8.
  it.each<[string, string, (file: string) => void]>([
    ['a link', 'unsafe_config_file', (path) => symlinkSync('elsewhere', path)],
    ['a pipe that nobody writes to', 'unsafe_config_file', (path) => execFileSync('mkfifo', [path])],
    ['a folder', 'unsafe_config_file', (path) => mkdirSync(path)],
    ['a huge file', 'unsafe_config_file', (path) => writeFileSync(path, Buffer.alloc(2 ** 20 + 1))],
    ['text in another encoding', 'config_parse_failed', (path) => writeFileSync(path, Buffer.from([0x22, 0xfc, 0x22]))],
  ])('isn’t connected by way of %s', async (_what, code, put) => {
    const { launcher, at } = await aHome()
    mkdirSync(dirname(at(file)), { recursive: true })
    put(at(file))
    const connect = () => launcher.write({ ...aConnection({ app }), backup: true })
    expect(await cpuMsOf(() => expect(connect()).rejects.toThrow(refusal(code)))).toBeLessThan(500)
    // A copy was asked for, yet none may be made of something that is refused.
    expect(readdirSync(dirname(at(file)))).toHaveLength(1)
  })

  it('isn’t connected in a folder that is a link, or in a home folder that others can write to', async () => {
    const { launcher, home, at } = await aHome()
    // The home folder is checked before anything is made in it, and its rights are never
    // corrected, unlike those of the folders below it. So it must still be empty after the
    // refusal.
    chmodSync(home, 0o770)
    await expect(launcher.write(aConnection({ app }))).rejects.toThrow(refusal('unsafe_config_directory'))
    expect(readdirSync(home)).toEqual([])

    chmodSync(home, 0o700)
    mkdirSync(at('mine'))
    mkdirSync(dirname(at(dirname(file))), { recursive: true })
    symlinkSync(at('mine'), at(dirname(file)))
    await expect(launcher.write(aConnection({ app }))).rejects.toThrow(refusal('unsafe_config_directory'))
    // Nothing may have been written through the link. The app still counts as installed, because
    // its folder can be reached by that link.
    expect(readdirSync(at('mine'))).toEqual([])
    expect(launcher.detect(app)).toBe(true)
  })

  // Only root can give files to another account, so the test is skipped for everybody else.
  it.runIf(process.getuid?.() === 0)('isn’t connected in the folder or file of another account', async () => {
    const { launcher, at, mode, read } = await aHome({ [file]: '' })
    chownSync(at(file), 65534, 65534)
    await expect(launcher.write(aConnection({ app }))).rejects.toThrow(refusal('unsafe_config_file'))
    // Once the folder belongs to somebody else too, the refusal names the folder, as that is
    // checked before the file in it.
    chownSync(at(dirname(file)), 65534, 65534)
    await expect(launcher.write(aConnection({ app }))).rejects.toThrow(refusal('unsafe_config_directory'))
    // What belongs to another account keeps its rights: limitRights changes a mode only after
    // isOwn has agreed.
    expect([read(file), mode(file)]).toEqual(['', 0o644])
  })

  it('is never connected on macOS', async () => {
    vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
    const { launcher, home } = await aHome()
    const refused = refusal('native_private_config_backend_required')
    await expect(launcher.write(aConnection({ app }))).rejects.toThrow(refused)
    // With a folder of its own, the app would count as installed.
    expect(readdirSync(home)).toEqual([])
  })
})

// With a umask of 002, as many systems have it, each program leaves its folders open to the person's own group.
it.each(['opencode', 'orvane-code'] as const)('connects %s below a folder that a group can write to', async (app) => {
  const { launcher, at, mode, read } = await aHome()
  for (const gateway of [aConnection({ app }), theNextConnection({ app })]) {
    mkdirSync(at('.config'), { recursive: true })
    // The folder is opened to the group again before each round, so the second connection has to
    // cope with it as well.
    chmodSync(at('.config'), 0o775)
    await launcher.write(gateway)
    expect(read(FILES[app])).toContain(gateway.token)
    // This folder is shared with other programs. It loses only the right of others to write, from
    // 0o775 to 0o755, and isn't closed to 0o700 like an app's own.
    expect(mode('.config')).toBe(0o755)
  }
})

it('refuses a link in the place of the folder above an app’s own', async () => {
  // The app's own folder is a real one here, and only the one above it is a link. A check of the
  // last folder alone would miss that, so prepareFolder looks at each on the way down.
  const { launcher, at } = await aHome({ 'dotfiles/opencode/opencode.json': '' })
  symlinkSync(at('dotfiles'), at('.config'))
  const writing = launcher.write(aConnection({ app: 'opencode' }))
  await expect(writing).rejects.toThrow(refusal('unsafe_config_directory'))
})

const MINE =
  '{\n  "providers": {\n    "openai": {\n      "settings": {\n        "apiKey": "sk-mine"\n      }\n    }\n  }\n}\n'
/**
 * Nothing in here gets replaced by the gateway, so a copy of it is made only on request. The
 * settings above hold a key of the person's, which the gateway's token takes the place of.
 */
const OTHERS = '{ "theme": "dark" }\n'

describe('a copy of the person’s own settings', () => {
  const folder = '.config/opencode'

  it('is made when asked for, and then no other, however often the app is connected', async () => {
    const { launcher, at, read } = await aHome({ [FILES.opencode]: OTHERS })
    // In the second round the settings already hold the gateway, so they are no longer purely the
    // person's and get no copy. The first copy must still have the original text.
    for (const gateway of [aConnection({ app: 'opencode' }), theNextConnection({ app: 'opencode' })]) {
      await launcher.write({ ...gateway, backup: true })
      expect(read(FILES.opencode)).toContain(gateway.token)
      expect(read(FILES.opencode + COPY)).toBe(OTHERS)
      expect(readdirSync(at(folder))).toHaveLength(2)
    }
    // The person has put their own file back.
    writeFileSync(at(FILES.opencode), OTHERS)
    // These settings don't hold the gateway, so a copy is due again. But placeForCopy finds one
    // with the same bytes and returns null, and the folder stays at two entries.
    await launcher.write({ ...aConnection({ app: 'opencode' }), backup: true })
    expect(readdirSync(at(folder))).toHaveLength(2)
  })

  it('is made without being asked for when something of theirs is replaced, and takes the place of no other', async () => {
    // The name without a number is taken by a text of another length. So placeForCopy goes on to
    // "-2", which is free, and leaves the earlier copy alone.
    const { launcher, at, read, mode } = await aHome({ [FILES.opencode]: MINE, [FILES.opencode + COPY]: 'earlier' })
    await launcher.write(aConnection({ app: 'opencode' }))
    expect([read(FILES.opencode + COPY), read(`${FILES.opencode}${COPY}-2`)]).toEqual(['earlier', MINE])
    expect(mode(`${FILES.opencode}${COPY}-2`)).toBe(0o600)

    // From here on, the key in there is the gateway's.
    await launcher.write({ ...theNextConnection({ app: 'opencode' }), backup: true })
    // The three entries are the settings and the two copies. Even the request doesn't add one, now
    // that the gateway is in there.
    expect(readdirSync(at(folder))).toHaveLength(3)
  })

  // Such a file is refused when it has content of anybody else, so there is nothing of the
  // person's in it to keep.
  it.each(['codex', 'orvane-code'] as const)(
    'isn’t made of the file that %s has for the gateway alone',
    async (app) => {
      const { launcher, at } = await aHome()
      for (const gateway of [aConnection({ app }), theNextConnection({ app })]) {
        await launcher.write({ ...gateway, backup: true })
      }
      expect(readdirSync(dirname(at(FILES[app])))).toHaveLength(1)
    },
  )

  it('isn’t left half written on a full disk', async () => {
    const fsImpl = {
      ...nodeFs,
      writeFileSync(path: string, contents: Buffer, options: object) {
        // Nine bytes reach the disk before the error, as when space runs out midway. The file
        // exists by then, and keepOwnSettings has to remove it before it passes the error on.
        nodeFs.writeFileSync(path, contents.subarray(0, 9), options)
        throw Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' })
      },
    } as unknown as FileSystem
    const { launcher, at, read } = await aHome({ [FILES.opencode]: MINE }, { fsImpl })
    await expect(launcher.write(aConnection({ app: 'opencode' }))).rejects.toMatchObject({ code: 'ENOSPC' })
    expect(readdirSync(at('.config/opencode'))).toEqual(['opencode.json'])
    // The failed copy also stops the connection, so the key that couldn't be saved is still in its
    // place.
    expect(read(FILES.opencode)).toBe(MINE)
  })

  it.each<[string, ConnectableApp, Record<string, string>]>([
    ['codex_profile_conflict', 'codex', { [FILES.codex]: 'model = "mine"\n' }],
    ['orvane_code_config_conflict', 'orvane-code', { [FILES['orvane-code']]: '{}\n' }],
    ['config_parse_failed', 'opencode', { [FILES.opencode]: '{ // mine\n}\n' }],
    [
      'opencode_provider_override_requires_review',
      'opencode',
      {
        [FILES.opencode]: OTHERS,
        '.config/opencode/opencode.jsonc': '{ "providers": { "openai": { "package": "mine" } } }',
      },
    ],
  ])('isn’t made when the settings are refused (%s)', async (code, app, files) => {
    const { launcher, at, read } = await aHome(files)
    await expect(launcher.write({ ...aConnection({ app }), backup: true })).rejects.toThrow(refusal(code))
    // The folder must hold just the files that the case has put there. In the last case these are
    // two: the settings could be merged, and it is the jsonc file beside them that leads to the
    // refusal.
    expect(readdirSync(dirname(at(FILES[app])))).toHaveLength(Object.keys(files).length)
    for (const [path, text] of Object.entries(files)) expect(read(path)).toBe(text)
  })
})

describe('Codex’s own settings', () => {
  const BLOCK = ['# BEGIN TAVRA LOCAL GATEWAY', 'x = 1', '# END TAVRA LOCAL GATEWAY']

  it.each([
    ['line by line', ['a = 1', ...BLOCK, ''].join('\n'), [2, 4]],
    ['with Windows’ line ends and blanks', ['', '', ...BLOCK.map((line) => ` ${line}\t`)].join('\r\n'), [3, 5]],
    ['after an end without a beginning', [BLOCK[2], ...BLOCK].join('\n'), [2, 4]],
  ])('are refused while an older block for the gateway stands in them, %s', async (_how, text, lines) => {
    const { launcher, home } = await aHome({ '.codex/config.toml': text })
    await expect(launcher.write(aConnection({ app: 'codex' }))).rejects.toMatchObject({
      code: 'codex_legacy_config',
      lines,
      message:
        `Remove lines ${lines[0]}–${lines[1]} from your .codex/config.toml ` +
        '(from # BEGIN TAVRA LOCAL GATEWAY to # END TAVRA LOCAL GATEWAY), then check again.',
    })
    // The refusal comes before the profile for the gateway is written, so no second file stands
    // there.
    expect(readdirSync(join(home, '.codex'))).toEqual(['config.toml'])
  })

  // Only a beginning with an end somewhere after it makes a block, and each marker must fill its
  // line but for blanks around it.
  it.each([
    ['the beginning alone', `${BLOCK[0]}\n`],
    ['the end before the beginning', `${BLOCK[2]}\n${BLOCK[0]}\n`],
    ['the markers within a line', `a = "${BLOCK[0]}"\nb = "${BLOCK[2]}"\n`],
  ])('may hold %s', async (_what, text) => {
    const { launcher, read } = await aHome({ '.codex/config.toml': text })
    await launcher.write(aConnection({ app: 'codex' }))
    // Codex's own settings are only read, so they stay the same even when the connection succeeds.
    expect(read('.codex/config.toml')).toBe(text)
  })

  it('are read by a link, and refused at once where they can’t be read', async () => {
    const { launcher, at } = await aHome({ 'dotfiles/codex.toml': BLOCK.join('\n') })
    mkdirSync(at('.codex'))
    // Unlike the file that the launcher writes, this one may be a link, since many people keep
    // such settings elsewhere. The block must be found through it.
    symlinkSync(at('dotfiles/codex.toml'), at('.codex/config.toml'))
    const connect = () => launcher.write(aConnection({ app: 'codex' }))
    await expect(connect()).rejects.toMatchObject({ code: 'codex_legacy_config' })

    const refuse = () => expect(connect()).rejects.toThrow(refusal('config_parse_failed'))
    rmSync(at('.codex/config.toml'))
    // Nobody writes to this pipe, so an ordinary open for reading would wait forever.
    execFileSync('mkfifo', [at('.codex/config.toml')])
    await refuse()
    // The second says that it is a file, and empty, but has no end.
    for (const endless of ['/dev/zero', '/proc/self/pagemap']) {
      rmSync(at('.codex/config.toml'))
      symlinkSync(endless, at('.codex/config.toml'))
      // The size that a file claims can't be relied on to end the reading, so the limit has to
      // hold while bytes come in. The CPU time shows that it does.
      expect(await cpuMsOf(refuse)).toBeLessThan(500)
    }
    expect(readdirSync(at('.codex'))).toEqual(['config.toml'])
  })
})

it('makes no folder where another was put in the place of the one above', async () => {
  const home = await aFolder()
  const above = join(home, '.config')
  mkdirSync(above)
  const fsImpl = {
    ...nodeFs,
    // This swaps the folder after the launcher has checked it and just before the new one is made
    // in it. The app's folder thus ends up in the replacement.
    mkdirSync(path: string, options: object) {
      renameSync(above, join(home, 'moved'))
      mkdirSync(above)
      nodeFs.mkdirSync(path, options)
    },
  } as FileSystem
  const launcher = createGatewayConfigLauncher({ home, fsImpl })
  await expect(launcher.write(aConnection({ app: 'opencode' }))).rejects.toThrow(refusal('unsafe_config_directory'))
  // The folder above is no longer the same entry as before, so makeFolder removes what it has made
  // and refuses. Neither the replacement nor the folder that was moved away may hold anything.
  expect([readdirSync(above), readdirSync(join(home, 'moved'))]).toEqual([[], []])
})

it('knows which apps it can connect', async () => {
  const { launcher, at } = await aHome({ '.cline/data/settings.json': '{}', '.config/opencode': 'a file' })
  // The method is passed to filter on its own, so it has to work without its object. The name
  // "__proto__" must not count as an app, although a plain lookup in an object would find
  // something there.
  expect(['opencode', 'codex', 'cline', 'orvane-code', '__proto__', undefined].filter(launcher.connectable)).toEqual([
    'opencode',
    'codex',
    'orvane-code',
  ])
  // Settings of Cline don't make it an app that is detected, and a file in the place of OpenCode's
  // folder doesn't either.
  expect([launcher.detect('cline'), launcher.detect('opencode')]).toEqual([false, false])
  for (const input of [
    aConnection({ app: 'cline' as const }),
    undefined as never,
    aConnection({ app: '__proto__' as never }),
  ]) {
    // Even without a connection at all, the promise is rejected with this code rather than with a
    // TypeError from reading a property.
    await expect(launcher.write(input)).rejects.toThrow(refusal('app_not_supported'))
  }
  expect(readdirSync(at('.'))).toEqual(['.cline', '.config'])
})

it('names what lets an app bypass the gateway', async () => {
  const { launcher, at } = await aHome({ '.local/share/opencode/auth.json': '{}' }, { env: { OPENAI_API_KEY: '' } })
  // The entries give the name of a variable or the path of a file, but nothing of what it holds.
  expect(launcher.competing('opencode')).toEqual([
    { kind: 'env', provider: 'openai', name: 'OPENAI_API_KEY' },
    { kind: 'file', name: at('.local/share/opencode/auth.json') },
  ])
  // The same home folder and variables yield nothing for Codex: what competes depends on the app.
  expect(launcher.competing('codex')).toEqual([])
})

it('needs an absolute home folder', () => {
  // From a relative folder, the paths would change with the working directory of the process.
  for (const home of ['ada', '', undefined as never]) {
    expect(() => gatewayConfigPaths(home)).toThrow(new TypeError('Absolute home directory required'))
  }
})

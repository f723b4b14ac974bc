/*
 * Searches for OpenCode's credentials in folders and environments that each test makes itself and
 * passes in as arguments. `storeLogins` writes a file at the path that `openCodeAuthPath` gives,
 * and the expectations compare that path with the one the search reports. Some tests search both
 * before and after a file is put in place, so the order of their steps is part of what they prove.
 */
import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, it } from 'vitest'
import { aFolder } from '../../../../packages/local-agents/test/a-folder.ts'
import { detectCompetingCredentials, openCodeAuthPath } from './competing-credentials.ts'

const inOpenCode = (home: string, env: NodeJS.ProcessEnv = {}) =>
  detectCompetingCredentials({ app: 'opencode', home, env })

/** Puts logins where OpenCode keeps them, and returns their path. */
async function storeLogins(home: string, env: NodeJS.ProcessEnv = {}, text = '{}') {
  const path = openCodeAuthPath(home, env)
  // `writeFile` makes no folders, and a new home has none of those above `auth.json`.
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, text)
  return path
}

it('names every credential of OpenCode by its place, in a fixed order', async () => {
  const home = await aFolder()
  const name = await storeLogins(home)
  // The order here differs from the expected one on purpose: the answer follows the table of known
  // variables, not the environment. `OPENAI_API_KEY` is empty and still counts, because only its
  // presence is looked at, while `AWS_REGION` must be left out.
  const env = {
    OPENCODE_CONFIG_CONTENT: '{}',
    GOOGLE_API_KEY: 'secret',
    GEMINI_API_KEY: 'secret',
    OPENAI_API_KEY: '',
    AWS_REGION: 'eu-central-1',
    '302AI_API_KEY': 'secret',
  }
  expect(inOpenCode(home, env)).toEqual([
    { kind: 'env', provider: '302ai', name: '302AI_API_KEY' },
    { kind: 'env', provider: 'google', name: 'GEMINI_API_KEY' },
    { kind: 'env', provider: 'google', name: 'GOOGLE_API_KEY' },
    { kind: 'env', provider: 'openai', name: 'OPENAI_API_KEY' },
    { kind: 'env', name: 'OPENCODE_CONFIG_CONTENT' },
    { kind: 'file', name },
  ])
})

it.each(['codex', 'orvane-code'] as const)('finds nothing for %s', async (app) => {
  const home = await aFolder()
  await storeLogins(home)
  // A variable and a filled file are both there, so the empty answer can only come from the choice
  // of app.
  expect(detectCompetingCredentials({ app, home, env: { OPENAI_API_KEY: 'secret' } })).toEqual([])
})

it('looks for stored logins in the data folder that the person has chosen', async () => {
  const home = await aFolder()
  const env = { XDG_DATA_HOME: await aFolder() }
  await storeLogins(home)
  // The home folder does hold logins, but a full path in `XDG_DATA_HOME` replaces that place and
  // isn't merely searched first.
  expect(inOpenCode(home, env)).toEqual([])

  const name = await storeLogins(home, env)
  expect(name).toBe(join(env.XDG_DATA_HOME, 'opencode', 'auth.json'))
  expect(inOpenCode(home, env)).toEqual([{ kind: 'file', name }])
})

it('looks in the home folder when the chosen data folder has no full path', async () => {
  const home = await aFolder()
  const name = await storeLogins(home)
  expect(name).toBe(join(home, '.local', 'share', 'opencode', 'auth.json'))
  // `data` is a relative path, so it is passed over for `.local/share` in the home folder.
  expect(inOpenCode(home, { XDG_DATA_HOME: 'data' })).toEqual([{ kind: 'file', name }])
})

it('finds no logins in an empty file, a folder or a link to nothing, but follows a link to a file', async () => {
  const home = await aFolder()
  await storeLogins(home, {}, '')
  expect(inOpenCode(home)).toEqual([])

  const withFolder = await aFolder()
  // This makes `auth.json` itself a folder: the path exists, but `isFile()` is false.
  await mkdir(openCodeAuthPath(withFolder, {}), { recursive: true })
  expect(inOpenCode(withFolder)).toEqual([])

  const withLink = await aFolder()
  const link = openCodeAuthPath(withLink, {})
  await mkdir(dirname(link), { recursive: true })
  await symlink(join(withLink, 'elsewhere.json'), link)
  // `statSync` follows the link and throws as its target is missing, which counts as no file. Once
  // the target is filled, the answer names the link, not the target.
  expect(inOpenCode(withLink)).toEqual([])
  await writeFile(join(withLink, 'elsewhere.json'), '{}')
  expect(inOpenCode(withLink)).toEqual([{ kind: 'file', name: link }])
})

it('looks for no file without the full path of a home folder', async () => {
  const env = { XDG_DATA_HOME: await aFolder(), OPENAI_API_KEY: 'secret' }
  // The logins do exist under the full path in `XDG_DATA_HOME`. They still go unreported, since an
  // empty home rules out the file search, though not the search of variables.
  await storeLogins('', env)
  expect(inOpenCode('', env)).toEqual([{ kind: 'env', provider: 'openai', name: 'OPENAI_API_KEY' }])
})

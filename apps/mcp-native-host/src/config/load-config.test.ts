/*
 * Checks how `mcp.json` is turned into a validated configuration, and how agents are then listed
 * and looked up in it. The tests write real files into new folders and read them through
 * `loadNativeHostConfig`, because file size, permissions and links are part of what is checked.
 * Most cases start from the valid configuration of `aConfig` and spoil one thing, so that the
 * expected message can have only one cause.
 */
import { symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { aFolder } from '../../../../packages/local-agents/test/a-folder.ts'
import { clientConfig, configuredAgents, configuredClientIds, loadNativeHostConfig } from './load-config.ts'

/**
 * Its 64 characters lie inside the accepted range of 32 to 512.
 */
const TOKEN = 'a'.repeat(64)
/**
 * The letters a to p twice over make the 32 characters that an extension id must have.
 */
const EXTENSION_ID = 'abcdefghijklmnopabcdefghijklmnop'

/**
 * `more` is spread last, so it replaces whole keys and does not merge `clients`. A key given as
 * undefined disappears in `JSON.stringify`, which is how cases below leave out a setting.
 */
const aConfig = (more: object = {}) => ({
  extensionIds: [EXTENSION_ID],
  port: 8113,
  clients: { 'codex-orvane-tavra': { token: TOKEN } },
  ...more,
})

/** Writes `mcp.json` into a new folder and reads it. */
async function load(config: unknown) {
  const path = join(await aFolder(), 'mcp.json')
  await writeFile(path, JSON.stringify(config))
  return loadNativeHostConfig(path)
}

/** Reads a configuration whose one agent has this bearer file. */
async function loadWithFile(text: string, mode = 0o600) {
  // The mode applies because the file is new; `writeFile` does not change the permissions of a
  // file that exists.
  const path = join(await aFolder(), 'bearer.txt')
  await writeFile(path, text, { mode })
  return load(aConfig({ clients: { 'my-agent': { authorizationFile: path } } }))
}

it('reads the extensions, the port and the agents with their tokens', async () => {
  const folder = await aFolder()
  const authorizationFile = join(folder, 'bearer.txt')
  await writeFile(authorizationFile, `Bearer ${TOKEN}\n`, { mode: 0o600 })
  // The inline token is far too short to be accepted, so a successful load shows that the bearer
  // file takes precedence over it.
  const clients = { 'my-agent': { authorizationFile, name: 'My agent', token: 'not read' } }

  const config = await load(aConfig({ clients, extensionIds: [EXTENSION_ID, EXTENSION_ID], somethingElse: true }))

  // Repeated extension ids stay repeated and in order, the line break after the token is gone, and
  // the unknown key is dropped.
  expect(config).toEqual({
    extensionIds: [EXTENSION_ID, EXTENSION_ID],
    extensionOrigins: [`chrome-extension://${EXTENSION_ID}/`, `chrome-extension://${EXTENSION_ID}/`],
    port: 8113,
    clients: { 'my-agent': { clientId: 'my-agent', token: TOKEN, authorizationFile, name: 'My agent' } },
  })
})

it('reads the older forms, for one extension and one agent', async () => {
  // The empty list in `clients` is not a plain object, so `clientEntries` falls back to the single
  // `clientId` and `token`. In the same way `extensionId` counts only because `extensionIds` is no
  // array.
  const config = await load({ extensionId: EXTENSION_ID, port: 8113, clientId: 'my-agent', token: TOKEN, clients: [] })
  expect(config.extensionIds).toEqual([EXTENSION_ID])
  expect(config.clients).toEqual({ 'my-agent': { clientId: 'my-agent', token: TOKEN, authorizationFile: null } })
})

const withClient = (id: string, entry: unknown) => aConfig({ clients: { [id]: entry } })

// Ports 1023 and 65536 lie just outside the range, and a name of 61 characters is one too long.
// The missing bearer file comes with a good inline token, which must not be used in its place. In
// the last case the bearer file does not exist either, so the expected message shows that the mode
// is checked before any agent's file is opened.
it.each<[string, unknown, string]>([
  ['something else than an object', [aConfig()], 'Orvane Tavra MCP config must be an object'],
  ['no extension', aConfig({ extensionIds: undefined }), 'Orvane Tavra extensionIds are invalid'],
  ['an empty list of extensions', aConfig({ extensionIds: [] }), 'Orvane Tavra extensionIds are invalid'],
  ['an id with a letter after p', aConfig({ extensionIds: ['q'.repeat(32)] }), 'Orvane Tavra extensionIds are invalid'],
  ['a port as text', aConfig({ port: '8113' }), 'Orvane Tavra MCP port is invalid'],
  ['a port below 1024', aConfig({ port: 1023 }), 'Orvane Tavra MCP port is invalid'],
  ['a port above 65535', aConfig({ port: 65_536 }), 'Orvane Tavra MCP port is invalid'],
  ['no agents', aConfig({ clients: undefined }), 'Orvane Tavra MCP clients are unavailable'],
  ['an empty list of agents', aConfig({ clients: {} }), 'Orvane Tavra MCP must configure at least one client identity'],
  ['an agent id in capitals', withClient('My-Agent', {}), 'Orvane Tavra MCP client identity is invalid: My-Agent'],
  ['an id with a line break', withClient('my-agent\n', {}), 'Orvane Tavra MCP client identity is invalid: my-agent\n'],
  ['an agent that is a list', withClient('my-agent', []), 'Orvane Tavra MCP client config is invalid for my-agent'],
  [
    'a name of 61 characters',
    withClient('my-agent', { token: TOKEN, name: 'n'.repeat(61) }),
    'Orvane Tavra MCP client name is invalid for my-agent',
  ],
  ['a short token', withClient('my-agent', { token: 'short' }), 'Orvane Tavra MCP token is invalid for my-agent'],
  [
    'a missing bearer file',
    withClient('my-agent', { authorizationFile: '/not/there', token: TOKEN }),
    'Orvane Tavra MCP authorization file is unavailable for my-agent',
  ],
  [
    'another way for agents to connect',
    aConfig({ nativeSecurityMode: 'isolated', clients: { 'my-agent': { authorizationFile: '/not/read' } } }),
    'Native isolation requires an OS-attested broker; legacy bearer transport is disabled',
  ],
])('refuses %s', async (_what, config, refusal) => {
  // Given an Error, `toThrow` compares the whole message; given a string, it would accept a part
  // of it.
  await expect(load(config)).rejects.toThrow(new Error(refusal))
})

it('never quotes a file that it can’t parse', async () => {
  const path = join(await aFolder(), 'mcp.json')
  // The text breaks off right after the token, where a JSON parser's message could show the
  // surrounding characters.
  await writeFile(path, `{"token": "${TOKEN}" oops`)
  const error = await loadNativeHostConfig(path).catch((error: Error) => error)
  expect(error).toEqual(new Error(`Orvane Tavra MCP config is unavailable at ${path}`))
  // An attached cause would carry the parser's message, and with it the token, into whatever
  // prints the error.
  expect(error).not.toHaveProperty('cause')
})

// Each limit is tried one step outside: 4097 bytes against 4096, and tokens of 31 and 513
// characters against 32 to 512. Mode 0o640 differs from the accepted 0o600 by the group's read bit
// alone.
it.each([
  ['empty', '', 0o600, 'authorization file is outside size limits'],
  ['of more than 4096 bytes', 'x'.repeat(4097), 0o600, 'authorization file is outside size limits'],
  ['that its group may read', `Bearer ${TOKEN}`, 0o640, 'authorization file permissions must deny group/other access'],
  ['with a token of 31 characters', `Bearer ${'a'.repeat(31)}`, 0o600, 'token is invalid'],
  ['with a token of 513 characters', `Bearer ${'a'.repeat(513)}`, 0o600, 'token is invalid'],
  ['that begins in lower case', `bearer ${TOKEN}`, 0o600, 'token is invalid'],
  ['of two lines', `Bearer ${TOKEN}\n${TOKEN}`, 0o600, 'token is invalid'],
])('refuses a bearer file %s', async (_what, text, mode, refusal) => {
  await expect(loadWithFile(text, mode)).rejects.toThrow(`Orvane Tavra MCP ${refusal} for my-agent`)
})

it('refuses a bearer file that is a link', async () => {
  const folder = await aFolder()
  // The target would be accepted if it were named directly, so the link is the only reason to
  // refuse.
  await writeFile(join(folder, 'bearer.txt'), `Bearer ${TOKEN}`, { mode: 0o600 })
  await symlink(join(folder, 'bearer.txt'), join(folder, 'link'))
  await expect(load(withClient('my-agent', { authorizationFile: join(folder, 'link') }))).rejects.toThrow(
    'Orvane Tavra MCP authorization file must be a regular file (symlinks refused) for my-agent',
  )
})

it('lists the agents that are set up by themselves before the others, and names each', async () => {
  // This id is longer than the 60 characters shown for an agent without a name, so it is cut to 57
  // characters plus three dots.
  const longId = 'x'.repeat(63)
  const config = await load(
    aConfig({
      clients: {
        [longId]: { token: TOKEN },
        'claude-orvane-tavra': { token: TOKEN, name: 'Claude Code' },
        'my-agent': { token: TOKEN },
        'codex-orvane-tavra': { token: TOKEN },
      },
    }),
  )
  // The supported ids follow their fixed order, Codex before Claude, although the file has them
  // the other way round. The others keep the order of the file.
  expect(configuredClientIds(config)).toEqual(['codex-orvane-tavra', 'claude-orvane-tavra', longId, 'my-agent'])
  expect(configuredAgents(config)).toEqual([
    { id: 'codex-orvane-tavra', name: 'codex-orvane-tavra' },
    { id: 'claude-orvane-tavra', name: 'Claude Code' },
    { id: longId, name: `${'x'.repeat(57)}...` },
    { id: 'my-agent', name: 'my-agent' },
  ])
})

it('finds an agent by its id, and nothing that every object has', async () => {
  const config = await load(aConfig())
  expect(clientConfig(config, 'codex-orvane-tavra').token).toBe(TOKEN)
  // The word `constructor` is a well-formed id, so only the own-property check keeps the inherited
  // function from being returned. `__proto__` already fails the id pattern, hence the different
  // message.
  expect(() => clientConfig(config, 'constructor')).toThrow('Orvane Tavra MCP client is not configured: constructor')
  expect(() => clientConfig(config, '__proto__')).toThrow('Orvane Tavra MCP client identity is invalid: __proto__')
})

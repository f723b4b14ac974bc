/*
 * Checks how our server gets into Claude Desktop's settings. The merge is tested on plain strings
 * against exact texts, so one changed character elsewhere fails. Refusals run through the writing
 * function on real files instead, because there the file has to stay as it was and no copy may
 * appear beside it.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { aFolder } from '../../test/a-folder.ts'
import { claudeDesktopConfigPath, mergeDesktopConfig, writeDesktopConfig } from './claude-desktop-config.ts'

const SERVER = { command: '/home/ada/bridge' }
const ALONE = `{
  "mcpServers": {
    "orvane-tavra": {
      "command": "/home/ada/bridge"
    }
  }
}
`
const BYTE_ORDER_MARK = '\uFEFF'

// biome-ignore format: a table reads by its columns
it.each([
  ['darwin', { XDG_CONFIG_HOME: '/xdg' }, '/Users/ada', '/Users/ada/Library/Application Support/Claude'],
  ['win32', { APPDATA: 'D:\\Roaming' }, 'C:\\Users\\ada', 'D:\\Roaming\\Claude'],
  ['win32', { APPDATA: '' }, 'C:\\Users\\ada', 'C:\\Users\\ada\\AppData\\Roaming\\Claude'],
  ['linux', { XDG_CONFIG_HOME: '/xdg' }, '/home/ada', '/xdg/Claude'],
  ['linux', { XDG_CONFIG_HOME: '' }, '/home/ada', '/home/ada/.config/Claude'],
] as const)('finds the settings on %s with %j', (platform, env, home, folder) => {
  // Follows the platform in the row, not the one that runs the test, since the code picks its way
  // of joining by that argument. An empty variable counts as unset and leads to the folder below
  // home.
  const separator = platform === 'win32' ? '\\' : '/'
  expect(claudeDesktopConfigPath(platform, env, home)).toBe(`${folder}${separator}claude_desktop_config.json`)
})

// The row with numbers shows why the text is edited in place: parsing and writing it anew would
// round 12345678901234567890, drop the first "id", turn 1.0 into 1 and move "10" to the front.
// Brackets inside texts, such as "}" and "]", must not be taken for the end of an object or list.
it.each([
  ['no settings', ' \n', ALONE],
  ['an empty object', '{}\n', ALONE],
  ['no servers', '{\n  "mcpServers": null\n}\n', ALONE],
  [
    'numbers and texts that a program would write in another way',
    '{ "id": 12345678901234567890, "id": 1.0, "10": "\\u00e9" }',
    '{ "id": 12345678901234567890, "id": 1.0, "10": "\\u00e9",\n  "mcpServers": {\n    "orvane-tavra": {\n      "command": "/home/ada/bridge"\n    }\n  } }',
  ],
  [
    'an older entry among others, tabs, Windows line ends and a byte order mark',
    `${BYTE_ORDER_MARK}{\r\n\t"mcpServers": {\r\n\t\t"orvane-tavra": {"command": "}"},\r\n\t\t"b": {"command": "b"}\r\n\t},\r\n\t"c":  1\r\n}`,
    `${BYTE_ORDER_MARK}{\r\n\t"mcpServers": {\r\n\t\t"orvane-tavra": {\r\n\t\t\t"command": "/home/ada/bridge"\r\n\t\t},\r\n\t\t"b": {"command": "b"}\r\n\t},\r\n\t"c":  1\r\n}`,
  ],
  [
    'other servers',
    '{\n    "mcpServers": {\n        "b": {}\n    }\n}',
    '{\n    "mcpServers": {\n        "b": {},\n        "orvane-tavra": {\n            "command": "/home/ada/bridge"\n        }\n    }\n}',
  ],
  [
    'lists and objects everywhere',
    '{ "a": [[1], { "b": [] }], "mcpServers": { "b": { "args": ["-y", "]"], "env": { "c": "}" } } }, "d": [{}] }',
    '{ "a": [[1], { "b": [] }], "mcpServers": { "b": { "args": ["-y", "]"], "env": { "c": "}" } },\n    "orvane-tavra": {\n      "command": "/home/ada/bridge"\n    } }, "d": [{}] }',
  ],
  [
    'an empty list of servers',
    '{\n  "mcpServers": {},\n  "a": 1\n}',
    '{\n  "mcpServers": {\n    "orvane-tavra": {\n      "command": "/home/ada/bridge"\n    }\n  },\n  "a": 1\n}',
  ],
  [
    'our entry, laid out in another way',
    '{ "mcpServers": { "orvane-tavra": {"command":"/home/ada/bridge"} } }',
    '{ "mcpServers": { "orvane-tavra": {"command":"/home/ada/bridge"} } }',
  ],
])('puts our entry into a file with %s, and changes nothing else', (_about, existing, merged) => {
  expect(mergeDesktopConfig(existing, SERVER)).toBe(merged)
  // A second merge finds an equal entry and returns the text as it is, so repeated runs change
  // nothing.
  expect(mergeDesktopConfig(merged, SERVER)).toBe(merged)
})

it.each([
  ['[]', 'claude_desktop_config.json is not a JSON object'],
  ['{"mcpServers":[]}', 'claude_desktop_config.json has a non-object mcpServers'],
  ['{"mcpServers":{"b":{}},"mcpServers":{}}', 'The file has "mcpServers" twice'],
  ['{"mcpServers":{"orvane-tavra":1,"orvane\\u002dtavra":2}}', 'The file has "orvane-tavra" twice'],
  ['{"API_KEY":sk-live-12}', /^claude_desktop_config\.json is not valid JSON$/],
])('refuses %s', async (existing, refusal) => {
  const path = join(await aFolder(), 'settings.json')
  await writeFile(path, existing)
  await expect(writeDesktopConfig(SERVER, path)).rejects.toThrow(refusal)
  expect(await readFile(path, 'utf8')).toBe(existing)
  await expect(readFile(`${path}.bak`)).rejects.toThrow('ENOENT')
})

it('keeps what the file held before, where there was one', async () => {
  const path = join(await aFolder(), 'Claude', 'settings.json')
  expect(await writeDesktopConfig(SERVER, path)).toBe(path)
  expect(await readFile(path, 'utf8')).toBe(ALONE)
  await expect(readFile(`${path}.bak`)).rejects.toThrow('ENOENT')

  await writeFile(path, '{}\n')
  // Our server changes there once, and then stays.
  await writeDesktopConfig({ command: 'earlier' }, path)
  // The first run replaces the earlier entry, the second has nothing to write. Neither may replace
  // the copy, which still holds the settings from before our server came in.
  for (let run = 0; run < 2; run++) await writeDesktopConfig(SERVER, path)
  expect([await readFile(path, 'utf8'), await readFile(`${path}.bak`, 'utf8')]).toEqual([ALONE, '{}\n'])
})

it('refuses a file in another encoding, which writing would destroy', async () => {
  const path = join(await aFolder(), 'settings.json')
  // In latin1 the last letter is the single byte E9, which is no valid UTF-8 before a quote.
  // Decoding it would put a replacement character there, so the bytes are compared, not the text.
  const contents = Buffer.from('{"name":"Ren\xe9"}', 'latin1')
  await writeFile(path, contents)
  await expect(writeDesktopConfig(SERVER, path)).rejects.toThrow('claude_desktop_config.json is not UTF-8 text')
  expect(await readFile(path)).toEqual(contents)
})

/*
 * Checks how our server's table gets into Codex's TOML settings, and when the file is left to the
 * person instead. The merge is tested on strings: accepted settings are merged twice, and refused
 * ones must give the reason together with the table to paste in. The later tests write real files
 * and follow the copy beside them through several writes. There the order of the writes matters,
 * since whether a copy is made depends on what the file held before.
 */
import { readFile, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { aFolder } from '../../test/a-folder.ts'
import { cpuMsOf } from '../../test/cpu-time.ts'
import { codexConfigBlock, codexConfigPath, mergeCodexConfig, writeCodexConfig } from './codex-config.ts'

const SERVER = { id: 'codex-orvane-tavra', url: 'http://127.0.0.1:8113/mcp', headersHelper: '/home/ada/headers' }
const BLOCK = `[mcp_servers."codex-orvane-tavra"]
url = "http://127.0.0.1:8113/mcp"
http_headers_helper = "/home/ada/headers"
`
/**
 * The same server at another address and without the helper line, so a merge has to replace it.
 */
const OLD = '[mcp_servers."codex-orvane-tavra"]\nurl = "http://127.0.0.1:9000/mcp"\n'
const BYTE_ORDER_MARK = '\uFEFF'

it('writes a program with its arguments as TOML reads them', () => {
  const command = 'C:\\Program Files\\Tavra "2"\\host.exe'
  // The template literal takes away one level of escapes: four backslashes here are two in the
  // file, which TOML reads as one.
  expect(codexConfigBlock({ id: 'orvane-tavra', command, args: ['--mode=a', 'b'] })).toBe(
    `[mcp_servers."orvane-tavra"]
command = "C:\\\\Program Files\\\\Tavra \\"2\\"\\\\host.exe"
args = ["--mode=a", "b"]
`,
  )
  // The line for the arguments is written even when there are none.
  expect(codexConfigBlock({ id: 'orvane-tavra', command: 'host' })).toContain('\nargs = []\n')
  for (const wrong of [
    { command: '' },
    { command: 7 },
    { command: 'host', args: [7] },
    { command: 'host', args: '--mode' },
  ]) {
    // The types forbid these values, so the cast is needed to reach the check at run time. The
    // text '--mode' has to fail as well, although it has a length like a list.
    const server = { id: 'orvane-tavra', ...wrong } as Parameters<typeof codexConfigBlock>[0]
    expect(() => codexConfigBlock(server)).toThrow('Codex command server needs a command and string args')
  }
})

// A new table goes to the end behind a blank line, with plain line feeds even where the file has
// Windows ones. An old table is cut up to the next heading, so "# For work" goes with it. Tables
// below ours stay if they fit an address, as http_headers does. The brackets in comments and texts
// must not make a list on one line look open.
it.each([
  ['an empty file', '', BLOCK],
  ['a last line without an end', 'a = 1', `a = 1\n\n${BLOCK}`],
  ['Windows line ends', 'a = 1\r\n[b]\r\n', `a = 1\r\n[b]\r\n\n${BLOCK}`],
  ['a byte order mark', `${BYTE_ORDER_MARK}${OLD}`, `${BYTE_ORDER_MARK}${BLOCK}`],
  ['our table before another one', `a = 1\n${OLD}\n[b]\nc = 1\n`, `a = 1\n${BLOCK}[b]\nc = 1\n`],
  ['our table with a bare name', '[ mcp_servers . codex-orvane-tavra ] # ours\r\nurl = "x"\r\n', BLOCK],
  [
    'our table in the other form',
    '[mcp_servers."codex-orvane-tavra"]\ncommand = "host"\nenv = { A = "1" }\ncwd = "/" # slow\n\n# For work\n[b]\n',
    `${BLOCK}[b]\n`,
  ],
  [
    'our table above those that fit it',
    `${OLD}bearer_token_env_var = "A"\n\n[mcp_servers.codex-orvane-tavra.http_headers]\nB = "2"\n[mcp_servers.codex-orvane-tavra.tools.c]\n`,
    `${BLOCK}[mcp_servers.codex-orvane-tavra.http_headers]\nB = "2"\n[mcp_servers.codex-orvane-tavra.tools.c]\n`,
  ],
  [
    'other servers in any form',
    '[mcp_servers]\nb = { url = "x" }\nc.url = "y"\n[mcp_servers.d]\nurl = "z"\n[mcp_servers.d.env]\n[[list]]\n[[list]]\n',
    `[mcp_servers]\nb = { url = "x" }\nc.url = "y"\n[mcp_servers.d]\nurl = "z"\n[mcp_servers.d.env]\n[[list]]\n[[list]]\n\n${BLOCK}`,
  ],
  [
    'lists on one line',
    'a = [1, [2]] # [\nb = [] # [\nc = "[#" # it\'s\n',
    `a = [1, [2]] # [\nb = [] # [\nc = "[#" # it's\n\n${BLOCK}`,
  ],
])('puts our table into settings with %s, and changes nothing else', (_about, existing, merged) => {
  expect(mergeCodexConfig(existing, SERVER)).toBe(merged)
  // Now our table is there in the written form, so it is replaced by itself and no second one is
  // added.
  expect(mergeCodexConfig(merged, SERVER)).toBe(merged)
})

/**
 * These are parts of the message. The table below completes them to the whole sentence, while
 * toThrow is content with the part.
 */
const ANOTHER_FORM = 'defines MCP servers in another form'
const UNCLEAR = 'contains an unclear line'

// biome-ignore format: a table reads by its columns
it.each([
  ['an inline table of servers', 'mcp_servers = { b = { url = "x" } }', ANOTHER_FORM],
  ['dotted keys without a heading', 'mcp_servers.codex-orvane-tavra.url = "x"', ANOTHER_FORM],
  ['a list of servers', '[[mcp_servers]]\nurl = "x"', ANOTHER_FORM],
  ['our server as an inline table', '[mcp_servers]\ncodex-orvane-tavra = { url = "x" }', ANOTHER_FORM],
  ['the same below a comment', '[mcp_servers]\n# Mine\ncodex-orvane-tavra = { url = "x" }', ANOTHER_FORM],
  ['our server in dotted keys', '["mcp_servers"]\n"codex-orvane-tavra" . url = "x"', ANOTHER_FORM],
  ['our server in single quotes', "[mcp_servers.'codex-orvane-tavra']\nurl = 'x'", ANOTHER_FORM],
  ['our server with an escape', '[mcp_servers."codex\\u002Dorvane-tavra"]', ANOTHER_FORM],
  ['our server below a quoted name', '["mcp_servers".codex-orvane-tavra]', ANOTHER_FORM],
  ['one of our settings as a table', `${OLD}[mcp_servers.codex-orvane-tavra.url]`, ANOTHER_FORM],
  ['a table below one of our settings', `${OLD}[mcp_servers.codex-orvane-tavra.url.x]`, ANOTHER_FORM],
  ['a table that only fits a program', `${OLD}[mcp_servers.codex-orvane-tavra.env]\nB = "2"`, ANOTHER_FORM],
  ['the same without a table of ours', '[mcp_servers.codex-orvane-tavra.env]\nB = "2"', ANOTHER_FORM],
  ['our server as a list', '[[mcp_servers.codex-orvane-tavra]]', ANOTHER_FORM],
  ['our server twice', `${OLD}[mcp_servers.codex-orvane-tavra]`, 'contains duplicate headings'],
  ['a table twice', '[a]\n["a"]', 'contains duplicate headings'],
  ['three quotes in a comment', "# '''", 'contains a multi-line string'],
  ['a list over several lines', 'a = [\n1]', 'contains a multi-line array'],
  ['a list that ends in a comment', 'a = [1 # ]\n]', 'contains a multi-line array'],
  ['a list that goes on like a heading', 'a = [[1],\n[2]]', UNCLEAR],
  ['a table that goes on like a value', 'a = { b = 1,\nc = 2 }', UNCLEAR],
  ['a text without an end', 'a = "b', UNCLEAR],
  ['brackets the wrong way round', 'a = ][', UNCLEAR],
  ['an escape that only TOML has', '[mcp_servers."codex\\U0000002Dorvane-tavra"]', UNCLEAR],
  ['line ends that TOML has not', 'a = 1\r[mcp_servers]\rb = 1', UNCLEAR],
])('leaves settings with %s to the person', (_about, existing, reason) => {
  // Headings are compared by the names they are read as, so [a] and ["a"] count as twice the same.
  // Our own heading must also be spelled in one of two ways, bare or in double quotes. With single
  // quotes or an escape it still names our server, but is refused as another form.
  const message = `Codex config ${reason}; refusing to edit it automatically.`
  const refusal = expect.objectContaining({ message, code: 'UNSAFE_CODEX_CONFIG', block: BLOCK })
  expect(() => mergeCodexConfig(existing, SERVER)).toThrow(refusal)
})

it('refuses a long text without an end at once', async () => {
  // The text holds 100,000 escaped quotes and never closes. A pattern that went back over them
  // again and again would run far past the limit.
  const merge = () => mergeCodexConfig(`a = "${'\\"'.repeat(100_000)}`, SERVER)
  expect(await cpuMsOf(() => expect(merge).toThrow(UNCLEAR))).toBeLessThan(500)
})

it('gives a program its variables, and refuses the headers of an address', () => {
  const server = { id: 'orvane-tavra', command: 'host' }
  // The person's table stands below an address table of ours, which the merge then turns into one
  // for a program.
  const below = (table: string) =>
    `[mcp_servers.orvane-tavra]\nurl = "x"\n[mcp_servers.orvane-tavra.${table}]\nB = "2"\n`
  // "env" fits a program and stays below the new table. "http_headers" fits only an address, so
  // the next merge is refused.
  expect(mergeCodexConfig(below('env'), server)).toBe(
    `${codexConfigBlock(server)}[mcp_servers.orvane-tavra.env]\nB = "2"\n`,
  )
  expect(() => mergeCodexConfig(below('http_headers'), server)).toThrow(ANOTHER_FORM)
})

it('takes the table below another server for no table of ours', () => {
  // This heading has three names: the server "a" and its table "b". Joined with dots, the id "a.b"
  // looks the same, so only the count of names tells them apart. Ours is written in quotes, as two
  // names.
  const theirs = '[mcp_servers.a.b]\nurl = "x"\n'
  const server = { ...SERVER, id: 'a.b' }
  expect(mergeCodexConfig(theirs, server)).toBe(`${theirs}\n${codexConfigBlock(server)}`)
})

it('saves the settings, and keeps the previous ones beside them when something changes', async () => {
  const home = await aFolder()
  const path = codexConfigPath(home)
  expect(path).toBe(join(home, '.codex', 'config.toml'))
  const backup = `${path}.bak`
  expect(await writeCodexConfig(SERVER, path)).toEqual({ path, changed: true })
  expect(await readFile(path, 'utf8')).toBe(BLOCK)
  expect(await writeCodexConfig(SERVER, path)).toEqual({ path, changed: false })
  // The first write found no file and the second changed nothing, so there was nothing to copy.
  await expect(readFile(backup)).rejects.toThrow('ENOENT')

  await writeFile(path, OLD)
  // The old settings hold our server already, yet they are copied, since no copy lies there so
  // far.
  expect(await writeCodexConfig(SERVER, path)).toEqual({ path, changed: true })
  expect([await readFile(path, 'utf8'), await readFile(backup, 'utf8')]).toEqual([BLOCK, OLD])
})

it('keeps the person’s own settings when our server changes in them later', async () => {
  const path = join(await aFolder(), 'config.toml')
  const own = 'model = "gpt-5"\n'
  await writeFile(path, own)
  // The first round adds our server and copies the person's own settings. The second changes only
  // the address; a new copy would then hold our table and the person's own text would be lost from
  // it.
  for (const url of ['http://127.0.0.1:8113/mcp', 'http://127.0.0.1:9000/mcp']) {
    expect(await writeCodexConfig({ ...SERVER, url }, path)).toEqual({ path, changed: true })
  }
  expect(await readFile(`${path}.bak`, 'utf8')).toBe(own)
})

it.each([
  ['it would become unreadable', Buffer.from('mcp_servers = {}')],
  ['it is in another encoding', Buffer.from(`# Ren\xe9\n${OLD}`, 'latin1')],
  ['it is in UTF-16', Buffer.from(BYTE_ORDER_MARK + OLD, 'utf16le')],
])('writes nothing when %s', async (_about, contents) => {
  const path = join(await aFolder(), 'config.toml')
  await writeFile(path, contents)
  // The first file is readable but defines the servers in another form, while the other two fail
  // the check for UTF-8. All end in the same code and table, so a caller can treat them alike.
  await expect(writeCodexConfig(SERVER, path)).rejects.toMatchObject({ code: 'UNSAFE_CODEX_CONFIG', block: BLOCK })
  expect(await readFile(path)).toEqual(contents)
  await expect(readFile(`${path}.bak`)).rejects.toThrow('ENOENT')
})

it('follows no link', async () => {
  const folder = await aFolder()
  const path = join(folder, 'config.toml')
  await writeFile(join(folder, 'elsewhere'), 'a = 1')
  await symlink(join(folder, 'elsewhere'), path)
  // The link is refused before the file is read. Its target holds settings that would merge
  // without trouble, so only the link can be the reason.
  await expect(writeCodexConfig(SERVER, path)).rejects.toThrow(`Refusing to write through symlink: ${path}`)
  expect(await readFile(join(folder, 'elsewhere'), 'utf8')).toBe('a = 1')
})

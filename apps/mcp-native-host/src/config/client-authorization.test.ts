import { mkdir, open, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { beforeEach, expect, it, vi } from 'vitest'
import { aFolder } from '../../../../packages/local-agents/test/a-folder.ts'
import { loadNativeClientAuthorization } from './client-authorization.ts'
import { defaultConfigPath } from './config-file.ts'

vi.mock('node:fs/promises', async (original) => {
  const fs = await original<typeof import('node:fs/promises')>()
  return { ...fs, open: vi.fn(fs.open) }
})

const TOKEN = 'a'.repeat(64)

let home: string
let bearerFile: string
let configPath: string
beforeEach(async () => {
  home = await aFolder()
  bearerFile = join(home, 'bearer.txt')
  await writeFile(bearerFile, `Bearer ${TOKEN}\n`, { mode: 0o600 })
  configPath = defaultConfigPath(home)
  await mkdir(dirname(configPath))
})

const writeConfig = (config: unknown) => writeFile(configPath, JSON.stringify(config))

it('reads the header of one agent without its line break, and opens no other agent’s file', async () => {
  vi.mocked(open).mockClear()
  await writeConfig({
    clients: { 'my-agent': { authorizationFile: bearerFile }, other: { authorizationFile: join(home, 'other.txt') } },
  })
  expect(await loadNativeClientAuthorization('my-agent', configPath)).toEqual({ Authorization: `Bearer ${TOKEN}` })
  expect(vi.mocked(open).mock.calls.map(([path]) => path)).toEqual([configPath, bearerFile])
})

const NOT_CONFIGURED = 'Orvane Tavra MCP client is not configured: constructor'
const UNAVAILABLE = 'Orvane Tavra MCP authorization file is unavailable'

it.each<[string, string, unknown, string]>([
  ['no id', '', {}, 'Orvane Tavra MCP client identity is invalid'],
  ['a configuration that is a list', 'my-agent', [{}], 'Orvane Tavra MCP config is invalid'],
  ['an id that only every object has', 'constructor', { clients: {} }, NOT_CONFIGURED],
  ['an id that isn’t that of the older single agent', 'constructor', { clientId: 'my-agent' }, NOT_CONFIGURED],
  ['an agent of the older form', 'my-agent', { clientId: 'my-agent', token: TOKEN }, UNAVAILABLE],
  ['a token in the configuration', 'my-agent', { clients: { 'my-agent': { token: TOKEN } } }, UNAVAILABLE],
  ['a missing file', 'my-agent', { clients: { 'my-agent': { authorizationFile: '/not/there' } } }, UNAVAILABLE],
])('gives no header for %s', async (_what, clientId, config, refusal) => {
  await writeConfig(config)
  await expect(loadNativeClientAuthorization(clientId, configPath)).rejects.toThrow(new Error(refusal))
})

it.each([
  ['a token of 31 characters', 'a'.repeat(31)],
  ['a token of 513 characters', 'a'.repeat(513)],
  ['a blank in the token', `${TOKEN} ${TOKEN}`],
  ['a character that no header can hold', `${TOKEN}\u0000`],
])('gives no header with %s, and quotes nothing of it', async (_what, token) => {
  await writeFile(bearerFile, `Bearer ${token}`)
  await writeConfig({ clients: { 'my-agent': { authorizationFile: bearerFile } } })
  await expect(loadNativeClientAuthorization('my-agent', configPath)).rejects.toThrow(
    new Error('Orvane Tavra MCP authorization file is invalid'),
  )
})

it('opens no bearer file once agents connect in another way', async () => {
  await writeConfig({ nativeSecurityMode: 'isolated', clients: { 'my-agent': { authorizationFile: bearerFile } } })
  vi.mocked(open).mockClear()
  await expect(loadNativeClientAuthorization('my-agent', configPath)).rejects.toThrow('Native isolation requires')
  expect(vi.mocked(open).mock.calls.map(([path]) => path)).toEqual([configPath])
})

it('reads no configuration that is a link or larger than 65536 bytes', async () => {
  const config = JSON.stringify({ clients: { 'my-agent': { authorizationFile: bearerFile } } })
  const refusal = new Error('Orvane Tavra MCP config is unavailable')

  await writeFile(configPath, config.padEnd(65_536))
  expect(await loadNativeClientAuthorization('my-agent', configPath)).toEqual({ Authorization: `Bearer ${TOKEN}` })
  await symlink(configPath, join(home, 'link.json'))
  await expect(loadNativeClientAuthorization('my-agent', join(home, 'link.json'))).rejects.toThrow(refusal)
  await writeFile(configPath, config.padEnd(65_537))
  await expect(loadNativeClientAuthorization('my-agent', configPath)).rejects.toThrow(refusal)
})

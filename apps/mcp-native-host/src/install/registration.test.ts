import { expect, it } from 'vitest'
import { nativeHostTargets } from './browsers.ts'
import { registerNativeHost, unregisterNativeHost } from './registration.ts'
import { registryTool } from './windows-registry.ts'

const MANIFEST = 'com.orvane.tavra.mcp.json'
const ID = 'a'.repeat(32)

/** Another computer, which keeps what is written to it and what its registry is asked for. */
function aComputer(platform: NodeJS.Platform, home: string, folders: string[] = []) {
  const files = new Map<string, string>()
  const registry: string[][] = []
  return {
    files,
    registry,
    platform,
    home,
    env: {},
    exists: async (path: string) => folders.includes(path),
    // `void` drops the map that `set` returns, which leaves the promise of nothing that the
    // parameter's type asks for.
    writeManifest: async (path: string, text: string) => void files.set(path, text),
    removeManifest: async (path: string) => void files.delete(path),
    runRegistry: async (args: readonly string[]) => {
      registry.push([...args])
      return ''
    },
  }
}

it('on Windows, each browser key names the one manifest', async () => {
  const computer = aComputer('win32', 'C:\\Users\\Ann')
  const manifest = `C:\\Users\\Ann\\.orvane-tavra\\native-host\\${MANIFEST}`

  const hostPath = 'C:\\Users\\Ann\\host.bat'
  const { browsers, manifests } = await registerNativeHost({ ...computer, hostPath, extensionIds: [ID] })

  expect(browsers).toEqual(['Google Chrome', 'Microsoft Edge', 'Brave', 'Vivaldi', 'Chromium'])
  expect(manifests).toEqual([manifest])
  // One manifest times five browser keys makes five calls. Index 2 below is Brave, the third in
  // the list of browsers.
  expect(computer.registry).toHaveLength(5)
  expect(computer.registry[2]).toEqual([
    'ADD',
    'HKCU\\Software\\BraveSoftware\\Brave-Browser\\NativeMessagingHosts\\com.orvane.tavra.mcp',
    ...['/ve', '/t', 'REG_SZ', '/d', manifest, '/f'],
  ])
  expect(JSON.parse(computer.files.get(manifest) ?? '')).toEqual({
    name: 'com.orvane.tavra.mcp',
    description: 'Orvane Tavra local MCP companion',
    path: hostPath,
    type: 'stdio',
    allowed_origins: [`chrome-extension://${ID}/`],
  })
})

it('on Windows, a key that is missing keeps nothing from being removed', async () => {
  const computer = aComputer('win32', 'C:\\Users\\Ann')
  // Registers first, so that there is a manifest to remove. Without it the final check for an
  // empty map would pass even if nothing were removed.
  await registerNativeHost({ ...computer, hostPath: 'C:\\host.bat', extensionIds: [ID] })
  const deleted: (string | undefined)[] = []

  await unregisterNativeHost({
    ...computer,
    runRegistry: async ([action, key, force]) => {
      deleted.push(`${action} ${force}`, key)
      throw new Error('the key was not found')
    },
  })

  expect(deleted.filter((text) => text === 'DELETE /f')).toHaveLength(5)
  expect(deleted[1]).toBe('HKCU\\Software\\Google\\Chrome\\NativeMessagingHosts\\com.orvane.tavra.mcp')
  expect(computer.files.size).toBe(0)
})

it('on macOS, each installed browser gets a manifest, and a browser with two folders is named once', async () => {
  const root = '/Users/ann/Library/Application Support'
  // Both Edge folders belong to one browser name, so three folders give three manifests but two
  // names.
  const folders = [`${root}/Microsoft Edge`, `${root}/Microsoft Edge Beta`, `${root}/Arc/User Data`]
  const computer = aComputer('darwin', '/Users/ann', folders)

  const registration = await registerNativeHost({ ...computer, hostPath: '/host', extensionIds: [ID] })

  expect(registration).toEqual({
    browsers: ['Microsoft Edge', 'Arc'],
    manifests: folders.map((folder) => `${folder}/NativeMessagingHosts/${MANIFEST}`),
  })
  expect([...computer.files.keys()]).toEqual(registration.manifests)
})

// The second column counts every place where a manifest may lie, which is what removal goes
// through. It has to change when a browser folder is added to or dropped from the targets.
it.each([
  ['darwin', 17, '/home/ann/Library/Application Support/Google/Chrome'],
  ['linux', 13, '/home/ann/.config/google-chrome'],
] as const)('without a browser on %s, Google Chrome gets the manifest', async (platform, known, chrome) => {
  const targets = await nativeHostTargets({ platform, home: '/home/ann', exists: async () => false })
  expect(targets.files).toEqual([{ browser: 'Google Chrome', path: `${chrome}/NativeMessagingHosts/${MANIFEST}` }])
  expect(targets.knownFiles).toHaveLength(known)
})

it('another system is refused', async () => {
  await expect(nativeHostTargets({ platform: 'freebsd', home: '/home/ann' })).rejects.toThrow(
    'Unsupported native-host platform: freebsd',
  )
})

it("the registry is changed by the system's own tool", () => {
  // With `SystemRoot` the tool is named by its full path; without it only the bare file name is
  // left.
  expect(registryTool({ SystemRoot: 'C:\\Windows' })).toBe('C:\\Windows\\System32\\reg.exe')
  expect(registryTool({})).toBe('reg.exe')
})

/** The browsers that can start the native host, and where each of them looks for the host's manifest. */
import { access } from 'node:fs/promises'
import { posix, win32 } from 'node:path'

export const HOST_NAME = 'com.orvane.tavra.mcp'

interface ChromiumBrowser {
  readonly name: string
  /** Under HKEY_CURRENT_USER. Browsers without a key of their own read Google Chrome's. */
  readonly windowsKey?: string
  /** Under ~/Library/Application Support. */
  readonly macOs: readonly string[]
  /** Under ~/.config. */
  readonly linux: readonly string[]
}

const BRAVE = [
  'BraveSoftware/Brave-Browser',
  'BraveSoftware/Brave-Browser-Beta',
  'BraveSoftware/Brave-Browser-Nightly',
] as const

/** Google Chrome comes first: it gets the manifest where no browser is found. */
// biome-ignore format: a table reads by its columns
export const CHROMIUM_BROWSERS: readonly ChromiumBrowser[] = [
  { name: 'Google Chrome', windowsKey: 'Software\\Google\\Chrome', macOs: ['Google/Chrome'], linux: ['google-chrome'] },
  { name: 'Google Chrome Beta', macOs: ['Google/Chrome Beta'], linux: ['google-chrome-beta'] },
  { name: 'Google Chrome Dev', macOs: ['Google/Chrome Dev'], linux: ['google-chrome-unstable'] },
  { name: 'Google Chrome Canary', macOs: ['Google/Chrome Canary'], linux: [] },
  {
    name: 'Microsoft Edge',
    windowsKey: 'Software\\Microsoft\\Edge',
    macOs: ['Microsoft Edge', 'Microsoft Edge Beta', 'Microsoft Edge Dev', 'Microsoft Edge Canary'],
    linux: ['microsoft-edge', 'microsoft-edge-beta', 'microsoft-edge-dev'],
  },
  { name: 'Brave', windowsKey: 'Software\\BraveSoftware\\Brave-Browser', macOs: BRAVE, linux: BRAVE },
  {
    name: 'Vivaldi',
    windowsKey: 'Software\\Vivaldi',
    macOs: ['Vivaldi', 'Vivaldi Snapshot'],
    linux: ['vivaldi', 'vivaldi-snapshot'],
  },
  { name: 'Opera', macOs: ['com.operasoftware.Opera', 'com.operasoftware.OperaGX'], linux: ['opera'] },
  { name: 'Arc', macOs: ['Arc/User Data'], linux: [] },
  { name: 'Chromium', windowsKey: 'Software\\Chromium', macOs: ['Chromium'], linux: ['chromium'] },
]

/** The home folder that a registration is for, and its computer: tests name another. */
export interface RegistrationPlace {
  home: string
  platform?: NodeJS.Platform
  exists?: (path: string) => Promise<boolean>
}

export interface NativeHostTargets {
  /** The manifests to write. */
  files: ManifestFile[]
  /** Every manifest that a browser would read, whether or not that browser is installed. */
  knownFiles: ManifestFile[]
  /** On Windows, the keys whose default value names the manifest. */
  registryKeys: { browser: string; key: string }[]
}

interface ManifestFile {
  browser: string
  path: string
}

export async function nativeHostTargets({
  home,
  platform = process.platform,
  exists = pathExists,
}: RegistrationPlace): Promise<NativeHostTargets> {
  if (platform === 'win32') return windowsTargets(home)
  const profiles = profileFolders(platform, home)
  const installed: typeof profiles = []
  for (const profile of profiles) if (await exists(profile.folder)) installed.push(profile)
  return {
    files: (installed.length > 0 ? installed : profiles.slice(0, 1)).map(manifestFile),
    knownFiles: profiles.map(manifestFile),
    registryKeys: [],
  }
}

/** What a browser reads before it starts the host at `hostPath`, and which extensions may ask for it. */
export function nativeHostManifest(hostPath: string, extensionIds: readonly string[]) {
  return {
    name: HOST_NAME,
    description: 'Orvane Tavra local MCP companion',
    path: hostPath,
    type: 'stdio',
    allowed_origins: extensionIds.map((id) => `chrome-extension://${id}/`),
  }
}

export function pathExists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  )
}

function windowsTargets(home: string): NativeHostTargets {
  const path = win32.join(home, '.orvane-tavra', 'native-host', `${HOST_NAME}.json`)
  const files = [{ browser: 'All Chromium browsers', path }]
  const registryKeys = CHROMIUM_BROWSERS.flatMap(({ name, windowsKey }) =>
    windowsKey ? [{ browser: name, key: `HKCU\\${windowsKey}\\NativeMessagingHosts\\${HOST_NAME}` }] : [],
  )
  return { files, knownFiles: files, registryKeys }
}

function profileFolders(platform: NodeJS.Platform, home: string) {
  const [root, system] = rootFolder(platform)
  return CHROMIUM_BROWSERS.flatMap((browser) =>
    browser[system].map((folder) => ({ browser: browser.name, folder: posix.join(home, root, folder) })),
  )
}

function rootFolder(platform: NodeJS.Platform): [string, 'macOs' | 'linux'] {
  if (platform === 'darwin') return ['Library/Application Support', 'macOs']
  if (platform === 'linux') return ['.config', 'linux']
  throw new Error(`Unsupported native-host platform: ${platform}`)
}

function manifestFile({ browser, folder }: { browser: string; folder: string }): ManifestFile {
  return { browser, path: posix.join(folder, 'NativeMessagingHosts', `${HOST_NAME}.json`) }
}

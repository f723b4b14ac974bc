/** Looks for browsers that would start the native host for every configured extension. */
import { readFile } from 'node:fs/promises'
import { launchedFiles } from '@orvane-tavra/local-agents/launch-scripts'
import type { NativeHostConfig } from '../config/native-host-config.ts'
import { type NativeHostTargets, nativeHostTargets, pathExists, type RegistrationPlace } from '../install/browsers.ts'
import { runRegistryTool } from '../install/windows-registry.ts'
import type { SystemUser } from '../system-user.ts'
import type { Check } from './check.ts'

interface RegisteredComputer extends RegistrationPlace, SystemUser {
  readText?: (path: string) => Promise<string>
  queryRegistry?: typeof readRegistryDefault
}

export async function checkRegistration(
  { extensionOrigins }: Pick<NativeHostConfig, 'extensionOrigins'>,
  {
    exists = pathExists,
    readText = (path) => readFile(path, 'utf8'),
    queryRegistry = readRegistryDefault,
    ...computer
  }: RegisteredComputer,
): Promise<Check> {
  const found = new Set<string>()
  const problems: string[] = []
  for (const { browser, path } of await registeredManifests({ ...computer, exists }, queryRegistry)) {
    if (!(await exists(path))) continue
    const problem = await problemOf(path, { extensionOrigins, exists, readText })
    if (problem) problems.push(`${browser}: ${problem}`)
    else found.add(browser)
  }

  const registered = found.size > 0 ? [`registered for ${[...found].join(', ')}`] : []
  return {
    name: 'browser_registration',
    ok: found.size > 0 && problems.length === 0,
    detail:
      [...registered, ...problems].join('; ') ||
      'not registered with any Chromium browser. Run the setup (install-host) again',
  }
}

interface Manifest {
  allowed_origins?: unknown
  path?: unknown
}

async function problemOf(
  manifestPath: string,
  {
    extensionOrigins,
    exists,
    readText,
  }: Required<Pick<RegisteredComputer, 'exists' | 'readText'>> & Pick<NativeHostConfig, 'extensionOrigins'>,
): Promise<string | null> {
  let manifest: Manifest | null
  try {
    manifest = JSON.parse(await readText(manifestPath))
  } catch {
    return 'unreadable manifest'
  }
  const allowed: unknown[] = Array.isArray(manifest?.allowed_origins) ? manifest.allowed_origins : []
  // The extension of the store is always among them. The owner may use another one.
  if (!extensionOrigins.every((origin) => allowed.includes(origin))) {
    return 'manifest does not allow the configured extension'
  }
  const program = manifest?.path
  if (typeof program !== 'string' || !(await exists(program))) return 'helper program is missing'
  // An update of Node can have taken away the one that the launch script names.
  for (const file of launchedFiles(await readText(program).catch(() => ''))) {
    if (!(await exists(file))) return `helper program is missing (${file}). Run the setup (install-host) again`
  }
  return null
}

/** On Windows the registry says where each browser's manifest is. Elsewhere browsers look in folders of their own. */
async function registeredManifests(
  computer: RegistrationPlace & SystemUser,
  queryRegistry: typeof readRegistryDefault,
): Promise<NativeHostTargets['knownFiles']> {
  const { registryKeys, knownFiles } = await nativeHostTargets(computer)
  if (registryKeys.length === 0) return knownFiles

  const manifests: NativeHostTargets['knownFiles'] = []
  for (const { browser, key } of registryKeys) {
    const printed = await queryRegistry(key, computer.env).catch(() => null)
    if (!printed) continue
    const own = knownFiles.find(({ path }) => isSameInAscii(path, printed))
    manifests.push({ browser, path: own?.path ?? printed })
  }
  return manifests
}

/** The registry tool garbles other letters, which many people have in the name of their home folder. */
function isSameInAscii(path: string, printed: string): boolean {
  const inAscii = (text: string) => text.replace(/[^ -~]+/g, '?')
  return inAscii(path) === inAscii(printed)
}

/** Returns the default value of a registry key, or null when it has none. Fails when there is no such key. */
export async function readRegistryDefault(key: string, env: NodeJS.ProcessEnv): Promise<string | null> {
  const output = await runRegistryTool(['QUERY', key, '/ve'], env)
  return /REG_SZ\s+(.+)/.exec(output)?.[1]?.trim() ?? null
}

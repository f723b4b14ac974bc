/** Tells the browsers of this user about the native host, or takes that back. */
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { defaultConfigPath } from '../config/config-file.ts'
import { isExtensionId } from '../config/load-config.ts'
import type { SystemUser } from '../system-user.ts'
import { nativeHostManifest, nativeHostTargets, type RegistrationPlace } from './browsers.ts'
import { readPreviousInstallation } from './previous-installation.ts'
import { addKey, deleteKey, runRegistryTool } from './windows-registry.ts'

interface NativeHostRegistration extends RegistrationPlace, SystemUser {
  /** The program or script that browsers start. */
  hostPath: string
  extensionIds: readonly string[]
  writeManifest?: (path: string, text: string) => Promise<void>
  runRegistry?: typeof runRegistryTool
}

/**
 * Returns the browsers that can start the host now, and the manifests that tell them how. Beside the given extensions,
 * those of the configuration may start it: another app that registers the host doesn't know what the owner has allowed.
 */
export async function registerNativeHost({
  hostPath,
  extensionIds,
  env,
  writeManifest = writeWithFolder,
  runRegistry = runRegistryTool,
  ...place
}: NativeHostRegistration): Promise<{ browsers: string[]; manifests: string[] }> {
  const { files, registryKeys } = await nativeHostTargets(place)
  const allowedIds = new Set([...extensionIds, ...(await configuredExtensionIds(place.home))])
  const manifest = `${JSON.stringify(nativeHostManifest(hostPath, [...allowedIds]), null, 2)}\n`
  const manifests = files.map(({ path }) => path)
  for (const path of manifests) {
    await writeManifest(path, manifest)
    for (const { key } of registryKeys) await runRegistry(addKey(key, path), env)
  }
  const registered = registryKeys.length > 0 ? registryKeys : files
  return { browsers: [...new Set(registered.map(({ browser }) => browser))], manifests }
}

interface NativeHostRemoval extends RegistrationPlace, SystemUser {
  removeManifest?: (path: string) => Promise<void>
  runRegistry?: typeof runRegistryTool
}

/** Configuration, tokens and launch scripts stay, so that a later installation goes on with them. */
export async function unregisterNativeHost({
  env,
  removeManifest = (path) => rm(path, { force: true }),
  runRegistry = runRegistryTool,
  ...place
}: NativeHostRemoval): Promise<void> {
  const { knownFiles, registryKeys } = await nativeHostTargets(place)
  for (const { key } of registryKeys) {
    // The tool fails for a key that isn't there. One that can't be deleted names a manifest that is gone.
    await runRegistry(deleteKey(key), env).catch(() => {})
  }
  for (const { path } of knownFiles) await removeManifest(path)
}

async function configuredExtensionIds(home: string): Promise<string[]> {
  const { extensionIds } = await readPreviousInstallation(defaultConfigPath(home))
  return Array.isArray(extensionIds) ? extensionIds.filter(isExtensionId) : []
}

async function writeWithFolder(path: string, text: string) {
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, text)
}

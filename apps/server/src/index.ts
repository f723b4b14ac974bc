/** What other programs may use of the vault server. */
export { closePromptly } from './http/prompt-close.ts'
export { installGracefulShutdown } from './http/shutdown.ts'
export { readOrCreatePrivateFile } from './lib/private-file.ts'
export { openVaultServer } from './open-server.ts'
export type { Environment } from './settings/environment.ts'
export { DATA_FOLDER, databasePathFromEnv, serverSettingsFromEnv } from './settings/server-settings.ts'

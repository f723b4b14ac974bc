/** What other programs may use of the vault server. */
export {
  assembleDeletion,
  type DeletionAssembly,
  type DeletionAssemblyOptions,
} from './accounts-site/deletion/assemble-deletion.ts'
export { tendConnections } from './http/connections.ts'
export { turnOf } from './http/sent-ahead.ts'
export { installGracefulShutdown } from './http/shutdown.ts'
export { readOrCreatePrivateFile } from './lib/private-file.ts'
export { openVaultServer } from './open-server.ts'
export { createOrvaneTavraServer } from './server.ts'
export { authFromEnv } from './settings/auth.ts'
export type { Environment } from './settings/environment.ts'
export { localStore } from './settings/local-store.ts'
export { DATA_FOLDER, databasePathFromEnv, serverSettingsFromEnv } from './settings/server-settings.ts'

/** What other programs may use of the vault server. */
export { DevOutbox } from './accounts/mail/dev-outbox.ts'
export { createBackchannelServer } from './accounts-site/back-channel/back-channel-server.ts'
export {
  assembleDeletion,
  type DeletionAssembly,
  type DeletionAssemblyOptions,
} from './accounts-site/deletion/assemble-deletion.ts'
export { createDeletionRecordPruner } from './accounts-site/deletion/deletion-record-pruner.ts'
export { createTavraDeletionAdapter } from './accounts-site/deletion/tavra-adapter.ts'
export type { AuthConfig } from './api/auth-config.ts'
export { CREDENTIAL_CHALLENGE_TABLE, SqliteChallengeAdapter } from './credential-challenges/credential-challenges.ts'
export { snapshotDatabase } from './database/snapshot.ts'
export { tendConnections, whenClosing } from './http/connections.ts'
export { earlierAnswers } from './http/sent-ahead.ts'
export { installGracefulShutdown } from './http/shutdown.ts'
export type { Environment } from './lib/environment.ts'
export { type OpenOptions, openVaultServer, stopWithProcess, type VaultServer } from './open-server.ts'
export { createOrvaneTavraServer, type ServerOptions } from './server.ts'
export { LostSecretError } from './settings/account-secrets.ts'
export { authFromEnv } from './settings/auth-settings.ts'
export { localStore } from './settings/local-store.ts'
export { dataFolderFromEnv, serverSettingsFromEnv } from './settings/server-settings.ts'
export { WholeAccountService as AccountService } from './settings/whole-account-service.ts'
export { CiphertextStore } from './store/ciphertext-store.ts'

/** What an agent's companion needs of the vault server and of the unlocked vault. */
export { AGENT_USE_ERROR_CODES } from '@orvane-tavra/agent-broker'
export { AgentCredentialGovernanceStore } from './agent-credential-governance-store.ts'
export { ApiGovernanceStore, type GovernanceStoreOptions } from './api-governance-store.ts'
export { VaultSessionSecretResolver } from './vault-session-secret-resolver.ts'

export {
  approvalBinding,
  approvalInputSummary,
  approvalMatchesBinding,
  editSecretValues,
  PUBLIC_EDIT_FIELDS,
} from './approval-binding.ts'
export {
  type BrokerDenialCode,
  BrokerDeniedError,
  BrokerExecutionError,
  UseResultUnknownError,
} from './broker/broker-errors.ts'
export { CallbackCredentialRuntime, type CallbackRuntimeOptions } from './broker/callback-credential-runtime.ts'
export { MemoryGovernanceStore } from './broker/memory-governance-store.ts'
export type * from './broker/parts.ts'
export {
  type AwaitingApproval,
  type BrokerRequest,
  type CarriedOut,
  VaultAgentBroker,
  type VaultAgentBrokerOptions,
} from './broker/vault-agent-broker.ts'
export { canonicalJson } from './canonical-json.ts'
export {
  assertDestination,
  destinationMatchesMaterial,
  destinationOrigin,
  hostAllowed,
  hostListNarrows,
  isAllowedHostEntry,
  isDestination,
  isExactOrigin,
  isHostName,
  WILDCARD,
} from './destinations.ts'
export { assertTrustedExecutionContext, type TrustedExecutionContext } from './execution-context.ts'
export { isOpaqueId, isPlainObject, OPAQUE_ID } from './field-checks.ts'
export {
  assertGrantCanAttempt,
  type ExecutionTarget,
  type GrantAttempt,
  operationRequiresApproval,
} from './grant-attempts.ts'
export { GrantValidationError } from './grant-validation-error.ts'
export { assertGrant, createGrant, MAX_DESTINATIONS, normalizePurpose, VAULT_GRANT_VERSION } from './grants.ts'
export { approvalInputDigest, inputDigest } from './input-digest.ts'
export { isLoopbackName } from './loopback.ts'
export type * from './records.ts'
export { AGENT_USE_ERROR_CODES, VaultOperation } from './records.ts'
export {
  MAX_ENCODING_DEPTH,
  redactForPersistence,
  secretValues,
  secretVariants,
  serializedContainsAnySecret,
} from './redaction.ts'
export { MAX_SAFE_TEXT_LENGTH, seemsToHoldCredential } from './safe-text.ts'
export {
  type Attestation,
  isReceiptDigest,
  RECEIPT_ALGORITHM,
  RECEIPT_CONTRACT_VERSION,
  RECEIPT_CONTRACT_VERSION_V1,
  receiptDigest,
  repeatsClaims,
  signedBytes,
  signedPart,
  verifyAttestation,
} from './transparency/attestation.ts'
export {
  type Checkpoint,
  type CheckpointTrust,
  cosignCheckpoint,
  type ParsedCheckpoint,
  parseCheckpoint,
  receiptLogOrigin,
  signCheckpoint,
  type VerifiedCheckpoint,
  verifyCheckpoint,
  type Witness,
} from './transparency/checkpoint.ts'
export { base64urlToBytes } from './transparency/encodings.ts'
export * from './transparency/merkle.ts'
export {
  type ConsistencyProof,
  type HeldCheckpoint,
  type InclusionProof,
  type ProofVerdict,
  verifyConsistency,
  verifyReceiptInclusion,
} from './transparency/receipt-proofs.ts'
export { type NoteSigner, ValidationError } from './transparency/signed-note.ts'
export {
  claimsMatchUse,
  claimsSoundSpend,
  claimsUnknownApproval,
  DESTINATION_FIELDS,
  destinationBound,
  LEGACY_PROOF_CAPTURE_VERSION,
  PROOF_CAPTURE_VERSION,
  PROOF_EXPORT_VERSION,
  type UseProofExport,
  type UseSnapshot,
} from './transparency/use-proof.ts'
export {
  type ProofExportOptions,
  type ProofExportVerdict,
  verifyProofExport,
} from './transparency/verify-proof-export.ts'
export {
  approvalIsFor,
  grantCovers,
  grantEnd,
  type ItemInVault,
  isTargetWithin,
  isUsable,
  type UncoveredPart,
  uncoveredPart,
  useUnder,
} from './use-rules.ts'
export { COMPANION_RUN, COMPANION_WAIT_MS, STALE } from './waiting-uses.ts'

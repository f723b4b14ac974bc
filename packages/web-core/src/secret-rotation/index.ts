/** Secrets that must be replaced, and those that have been. */
export * from './needed-rotation.ts'
export * from './rotation-link.ts'
export {
  applySecretChange,
  confirmSecretChange,
  HISTORY_FIELDS,
  hasSameSecrets,
  previousSecrets,
  ROTATABLE_FIELDS,
  ROTATION_SYSTEM_KEYS,
  rememberingSecretsOf,
  secretChangedAt,
  withoutConfirmedSecrets,
} from './secret-change.ts'

/** Secrets that must be replaced, and those that have been. */
export * from './needed-rotation.ts'
export * from './rotation-link.ts'
export {
  applySecretChange,
  confirmSecretChange,
  HISTORY_FIELDS,
  ROTATABLE_FIELDS,
  ROTATION_SYSTEM_KEYS,
  SECRET_HISTORY_LIMIT,
  secretChangedAt,
} from './secret-change.ts'

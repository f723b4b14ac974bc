/** The id does not exist, or belongs to somebody else: both read the same. */
export class NotFoundError extends Error {
  override name = 'NotFoundError'
  constructor() {
    super('not found')
  }
}

/** The write does not follow the stored revision. */
export class RevisionConflictError extends Error {
  override name = 'RevisionConflictError'
  readonly currentRevision: number
  constructor(currentRevision: number) {
    super('revision conflict')
    this.currentRevision = currentRevision
  }
}

export class AccessDeniedError extends Error {
  override name = 'AccessDeniedError'
  constructor(message = 'access denied') {
    super(message)
  }
}

/** The same deletion, or the same intent to delete, was already used for something else. */
export class OperationConflictError extends Error {
  override name = 'OperationConflictError'
  readonly code = 'operation_conflict'
  constructor() {
    super('operation conflict')
  }
}

/** An application's data is being deleted, so nobody can enrol in it yet. */
export class DeletionPendingError extends Error {
  override name = 'DeletionPendingError'
  readonly code = 'deletion_pending'
  constructor() {
    super('deletion pending')
  }
}

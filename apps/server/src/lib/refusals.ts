/** The id does not exist or belongs to somebody else. The client can't tell which. */
export class NotFoundError extends Error {
  override name = 'NotFoundError'
  constructor() {
    super('not found')
  }
}

/** The write was made from another revision than the one that is stored. */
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

/** Something is shared as often as it can be. The message is for the owner to read. */
export class ShareLimitError extends Error {
  override name = 'ShareLimitError'
}

/** The account has stored as much as it may. The message is for its owner to read. */
export class StorageLimitError extends Error {
  override name = 'StorageLimitError'
}

/** The id of the deletion was already used for another account, or the intent for another deletion. */
export class OperationConflictError extends Error {
  override name = 'OperationConflictError'
  readonly code = 'operation_conflict'
  constructor() {
    super('operation conflict')
  }
}

/** The account's data in the application is being deleted, so the account can't enrol in it yet. */
export class DeletionPendingError extends Error {
  override name = 'DeletionPendingError'
  readonly code = 'deletion_pending'
  constructor() {
    super('deletion pending')
  }
}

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

import { json } from '../../../../http/answers.ts'
import { failure } from '../../../../http/failures.ts'

/**
 * The passport can't be saved from the version that the editor started with: there is a newer one, or a grant behind one
 * of its rows has ended meanwhile. In the second case `latestVersion` is the very version that the editor named.
 */
export class PassportConflictError extends Error {
  override name = 'PassportConflictError'
  readonly latestVersion: number
  constructor(latestVersion: number) {
    super('passport version conflict')
    this.latestVersion = latestVersion
  }
}

export const passportFailures = [
  failure(PassportConflictError, ({ latestVersion }) => json(409, { error: 'passport_conflict', latestVersion })),
]

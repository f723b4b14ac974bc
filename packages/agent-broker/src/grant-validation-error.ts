/** A record, context or destination that breaks the rules of governed access. The message is fixed text and safe to show. */
export class GrantValidationError extends Error {
  override readonly name = 'GrantValidationError'
}

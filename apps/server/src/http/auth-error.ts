/** A caller is not let in. The vault API answers with the error's status, code and message. */
export class AuthError extends Error {
  override name = 'AuthError'
  readonly statusCode: number
  readonly code: string
  constructor(message = 'unauthorised', statusCode = 401, code = 'unauthorised') {
    super(message)
    this.statusCode = statusCode
    this.code = code
  }
}

export class RateLimitError extends AuthError {
  override name = 'RateLimitError'
  constructor() {
    super('too many attempts; try again later', 429, 'rate_limited')
  }
}

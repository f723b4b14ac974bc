/** A failure of the kit's server half, with the HTTP status that the backend can answer with. */
export class OrvaneAccountServerError extends Error {
  override name = 'OrvaneAccountServerError'
  /** The kit's own code, or the code with which the authority refused a request. */
  readonly code: string
  readonly status: number

  constructor(code: string, status = 500) {
    super(code)
    this.code = code
    this.status = status
  }
}

/** A failure of the kit's server half, with the HTTP status that a backend can answer it with. */
export class OrvaneAccountServerError extends Error {
  override name = 'OrvaneAccountServerError'
  /** The kit's own code, or the one that the authority refused with. */
  readonly code: string
  readonly status: number

  constructor(code: string, status = 500) {
    super(code)
    this.code = code
    this.status = status
  }
}

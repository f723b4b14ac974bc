/** A refusal that an AI app gets to read. Its code is all that is said. */
export class GatewayError extends Error {
  readonly status: number
  readonly code: string

  constructor(status: number, code: string) {
    super(code)
    this.name = 'GatewayError'
    this.status = status
    this.code = code
  }
}

/** The refusals that the gateway has made itself. Any other failure tells an app only that the provider can't be reached. */
export const gatewayErrors = new WeakSet<object>()

/** Refuses by throwing. */
export function refuse(status: number, code: string): never {
  throw refusal(status, code)
}

/** Makes a refusal for somebody else to throw or to answer with. */
export function refusal(status: number, code: string): GatewayError {
  const error = new GatewayError(status, code)
  gatewayErrors.add(error)
  return error
}

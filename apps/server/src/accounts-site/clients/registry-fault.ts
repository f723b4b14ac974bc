/** The error for a fault in the client registry. It stops the start-up, so the operator reads it. */
export function registryFault(detail: string): Error {
  return new Error(`invalid Orvane Account clients registry: ${detail}`)
}

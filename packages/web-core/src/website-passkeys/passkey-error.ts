/** The `DOMException` names that a page gets to see. */
export type PasskeyErrorName =
  'SecurityError' | 'DataError' | 'NotSupportedError' | 'TypeError' | 'InvalidStateError' | 'NotAllowedError'

/** A refusal, for the page that asked. */
export class PasskeyError extends Error {
  override readonly name: PasskeyErrorName

  constructor(name: PasskeyErrorName, message: string) {
    super(message)
    this.name = name
  }
}

/** A refusal to change an app's settings. It says nothing of what stands in a file: that may be a key. */
export class ConfigError extends Error {
  readonly code: string

  constructor(code: string, message = code) {
    super(message)
    this.name = 'ConfigError'
    this.code = code
  }
}

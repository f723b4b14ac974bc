/**
 * How the settings file of an AI app is changed.
 *
 * An updater reads the file, lets `transform` make the new text, and puts that in the file's place in one step, where
 * no other account can read it. It refuses with a `ConfigError` as soon as anything isn't as it was when it was read,
 * and the file stays as it is. A writer that dies leaves the old text or the new one, whole.
 *
 * The text holds a token that belongs to the owner's open vault. When that is locked meanwhile, nothing is written; when
 * it is locked at the very moment of the change, the old text comes back.
 */
import { isUtf8 } from 'node:buffer'
import { isAbsolute, normalize } from 'node:path'
import { ConfigError } from '../config-error.ts'

/** The updaters of Linux and Windows are done when they return, the one with a program of its own is done later. */
export type ConfigUpdater = (file: string, transform: ConfigTransform, options?: UpdateOptions) => void | Promise<void>

/** Gets the text of the file, empty when there is none yet, and returns the new one. Called once at most. */
export type ConfigTransform = (text: string) => string

export interface UpdateOptions {
  /** Whether the vault is still open for which the settings are written. Anything but true counts as no. */
  validateSession?: () => boolean
}

/** The largest settings file that is read or written, in bytes. */
export const MAX_CONFIG = 2 ** 20

/** Makes of the option a question that has an answer in any case. */
export function sessionTest({ validateSession = () => true }: UpdateOptions = {}): () => boolean {
  return () => {
    try {
      return validateSession() === true
    } catch {
      return false
    }
  }
}

export function assertSession(isCurrent: () => boolean): void {
  if (!isCurrent()) throw new ConfigError('gateway_session_invalidated')
}

export function assertSettingsPath(file: string, transform: ConfigTransform): void {
  const isSound = typeof file === 'string' && isAbsolute(file) && normalize(file) === file && !file.includes('\0')
  if (!isSound || typeof transform !== 'function') throw new ConfigError('invalid_config_path')
}

/** Text that isn't UTF-8 would come back with other letters in it. */
export function textOf(bytes: Buffer): string {
  if (!isUtf8(bytes)) throw new ConfigError('config_parse_failed')
  return bytes.toString()
}

/** Has the new text made, and checks it. */
export function transformed(text: string, transform: ConfigTransform, maxBytes: number): string {
  const next: unknown = transform(text)
  if (typeof next !== 'string' || Buffer.byteLength(next) > maxBytes) throw new ConfigError('invalid_config_output')
  return next
}

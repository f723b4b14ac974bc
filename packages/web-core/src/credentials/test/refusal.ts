import { expect } from 'vitest'
import { CredentialRequestError } from '../reasons.ts'

/** Returns how `work` was refused, as "CODE: message", or an empty text if it wasn't. */
export function refusalOf(work: () => unknown): string {
  try {
    work()
    return ''
  } catch (error) {
    expect(error).toBeInstanceOf(CredentialRequestError)
    const { code, message } = error as CredentialRequestError
    return `${code}: ${message}`
  }
}

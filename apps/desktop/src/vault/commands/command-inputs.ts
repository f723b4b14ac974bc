/** What the vault's commands take. Each function returns a copy of its input, or refuses it. */

import { plainRecord } from '../../lib/plain-records.ts'
import { text } from '../items/item-fields.ts'
import { readMetadata, readSaveRequest, type SaveRequest } from '../items/save-request.ts'
import { refuseUnless } from '../refuse-unless.ts'

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
const CODE = /^[A-Za-z\d -]{1,100}$/

export function readNothing(input: unknown): Record<string, never> {
  refuseUnless(plainRecord(input, {}))
  return {}
}

export function readCredentials(input: unknown): { email: string; password: string } {
  const credentials = plainRecord(input, { required: ['email', 'password'] })
  refuseUnless(credentials)
  const email = text(320).read(credentials.email)
  const password = text(4096).read(credentials.password)
  refuseUnless(EMAIL.test(email) && password)
  return { email, password }
}

export function readSecondFactor(input: unknown): { code: string } {
  const code = plainRecord(input, { required: ['code'] })?.code
  refuseUnless(typeof code === 'string' && CODE.test(code) && code.trim())
  return { code }
}

/** Without a type, an API key is meant: its fields are the ones that a save may have then. */
export function readSave(input: unknown): SaveRequest {
  const request = readSaveRequest(input)
  const { type = 'api_secret', replaceSecret, metadata } = request
  refuseUnless(type === 'api_secret' || !replaceSecret)
  return { ...request, metadata: readMetadata(type, metadata) }
}

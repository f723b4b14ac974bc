/*
 * Reads request bodies up to a byte limit and answers a larger one with an OAuth error of status
 * 413. The form reader calls assertForm before it reads anything, then parses what the text reader
 * returns.
 */
import type { IncomingMessage } from 'node:http'
import { BodyTooLargeError, readBytes } from '../../http/bodies.ts'
import { OAuthError } from '../../oauth/oauth-error.ts'
import { assertForm } from '../openid-and-resources/parameters.ts'

export async function readLimitedText(request: IncomingMessage, maxBytes: number): Promise<string> {
  try {
    return (await readBytes(request, maxBytes)).toString('utf8')
  } catch (error) {
    // Other errors, such as a broken connection, pass through unchanged.
    if (!(error instanceof BodyTooLargeError)) throw error
    // The rest of the body is not read, so the connection can't carry another request.
    throw new OAuthError('invalid_request', 'the body is too large', 413, { connection: 'close' })
  }
}

export async function readLimitedForm(request: IncomingMessage, maxBytes: number): Promise<URLSearchParams> {
  assertForm(request)
  return new URLSearchParams(await readLimitedText(request, maxBytes))
}

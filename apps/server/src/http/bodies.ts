/** Request bodies, read whole and never beyond their limit. */
import type { IncomingMessage } from 'node:http'
import type { Steps } from '../lib/steps.ts'
import { assertShallow, isPlainObject, ValidationError } from '../validate/checks.ts'
import { assertQuickToParse } from '../validate/quick-json.ts'
import { countedAs, isStranger } from './callers.ts'
import { hold } from './held-memory.ts'
import { inTurns } from './in-turns.ts'
import { parseJson, parseLargeJson } from './large-json.ts'
import { hasToRest, isLarge, rest } from './long-work.ts'
import { takeTurn } from './turns.ts'

/** Holds for every caller who hasn't proven who they are, whatever the route takes from others. */
const MAX_STRANGER_BYTES = 16_384
const MAX_JSON_BYTES = 1_000_000
/** Longer JSON is parsed in steps. */
const MAX_AT_ONCE = 2_000_000
/** How much more memory a body takes once it is parsed and worked on. */
const WHEN_PARSED = 4
const EMPTY = Buffer.alloc(0)

/** The body is refused while it is still arriving. */
export class BodyTooLargeError extends ValidationError {
  constructor() {
    super('request body too large')
  }
}

/**
 * The body can be any JSON value: its shape is for the route to check. `maxTinyValues` is for a route whose honest
 * requests hold many short values.
 */
export async function readJson(
  request: IncomingMessage,
  maxBytes = MAX_JSON_BYTES,
  maxTinyValues?: number,
): Promise<unknown> {
  return parseBody(request, await readBytes(request, maxBytes), maxTinyValues)
}

async function parseBody(request: IncomingMessage, body: Buffer, maxTinyValues?: number): Promise<unknown> {
  if (body.length > MAX_AT_ONCE) return whileHeld(request, body, inTurns(request, parseLargeJson(body)))
  const value = parseJson(quickText(body, maxTinyValues))
  assertShallow(value)
  return value
}

/** For a body that somebody else parses. Whether it is JSON at all isn't known yet, only that parsing it is quick. */
export async function readJsonText(
  request: IncomingMessage,
  maxBytes = MAX_JSON_BYTES,
  maxTinyValues?: number,
): Promise<string> {
  return quickText(await readBytes(request, maxBytes), maxTinyValues)
}

function quickText(body: Buffer, maxTinyValues?: number): string {
  const json = body.toString('utf8')
  assertQuickToParse(json, maxTinyValues)
  return json
}

/**
 * Returns a form's names and values. The last value of a repeated name counts; `uniqueKeys` may not be repeated. Only
 * programs of strangers send forms.
 */
export async function readForm(
  request: IncomingMessage,
  uniqueKeys: readonly string[] = [],
): Promise<Record<string, string>> {
  const parameters = new URLSearchParams((await readBytes(request, MAX_STRANGER_BYTES)).toString('utf8'))
  if (uniqueKeys.some((name) => parameters.getAll(name).length > 1)) {
    throw new ValidationError('a form parameter is repeated')
  }
  return Object.fromEntries(parameters)
}

export function isJsonRequest({ headers }: IncomingMessage): boolean {
  return /^application\/json\s*(;|$)/i.test(headers['content-type'] ?? '')
}

/** Accepts a JSON object with exactly these members. */
export function exactObject<Key extends string>(
  value: unknown,
  keys: readonly Key[],
  message: string,
): Record<Key, unknown> {
  if (!isExactObject(value, keys)) throw new ValidationError(message)
  return value
}

export function isExactObject<Key extends string>(value: unknown, keys: readonly Key[]): value is Record<Key, unknown> {
  if (!isPlainObject(value) || Object.keys(value).length !== keys.length) return false
  return keys.every((key) => Object.hasOwn(value, key))
}

export async function readBytes(request: IncomingMessage, maxBytesOfRoute: number): Promise<Buffer> {
  const body = await receiveBytes(request, maxBytesOfRoute)
  const { group } = countedAs(request)
  // Only what such routes take can mean long work.
  const size = maxBytesOfRoute > MAX_JSON_BYTES ? body.length : 0
  // Many bodies can be complete at the same moment.
  let turn = takeTurn(request)
  while (turn || hasToRest(group, size)) {
    await whileHeld(request, body, turn ?? rest(request, group))
    turn = turn ? undefined : takeTurn(request)
  }
  if (isLarge(body.length)) await whileHeld(request, body, inTurns(request, keepParsed(body)))
  return body
}

function* keepParsed({ length }: Buffer): Steps<void> {
  yield WHEN_PARSED * length
}

/** The request has ended, so the body counts for its connection. */
async function whileHeld<Result>(request: IncomingMessage, body: Buffer, work: Promise<Result>) {
  const { group } = countedAs(request)
  hold(request.socket, body.length, group)
  try {
    return await work
  } finally {
    hold(request.socket, 0, group)
  }
}

function receiveBytes(request: IncomingMessage, maxBytesOfRoute: number): Promise<Buffer> {
  const { group } = countedAs(request)
  const maxBytes = isStranger(request) ? Math.min(maxBytesOfRoute, MAX_STRANGER_BYTES) : maxBytesOfRoute
  return new Promise((resolve, reject) => {
    let body: Buffer = EMPTY
    let size = 0
    const announced = Number(request.headers['content-length'])

    /** Memory that nothing was written to yet costs nothing, but copying tens of megabytes holds everybody up. */
    function longer(bytes: Buffer, used: number) {
      const length = size > MAX_JSON_BYTES ? announced || maxBytes : size * 2
      const copy = Buffer.allocUnsafe(Math.min(length, maxBytes))
      bytes.copy(copy, 0, 0, used)
      return copy
    }

    // Copies the pieces together. Kept apart, a body sent byte by byte would take hundreds of times its length.
    function take(chunk: Buffer) {
      const start = size
      size += chunk.length
      if (size <= maxBytes) {
        if (start === 0) {
          // Most bodies arrive in one piece, which needs no copy.
          body = chunk
        } else {
          if (size > body.length) body = longer(body, start)
          chunk.copy(body, start)
        }
        // A complete body counts only while it waits for its turn.
        if (size !== announced) hold(request, body.length, group)
      } else {
        request.off('data', take)
        reject(new BodyTooLargeError())
      }
    }

    // The client has gone and gets no answer. This must not look like a fault of the server either.
    const breakOff = () => reject(new ValidationError('the request broke off'))
    // If the client has already gone, the request emits no further event.
    if (request.destroyed) breakOff()
    request.on('data', take)
    request.on('end', () => resolve(size === body.length ? body : body.subarray(0, size)))
    request.on('error', breakOff)
  })
}

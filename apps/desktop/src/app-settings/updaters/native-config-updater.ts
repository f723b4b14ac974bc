/**
 * Has an app's settings file changed by a separate program, which can keep promises that this process can't.
 *
 * They speak in lines of JSON, one question and one answer at a time: `read`, then `replace`, which only prepares the
 * change, and `confirm`, which makes it. If the program loses its input before that, the file stays as it was.
 *
 * There is no such program yet. Until there is one for macOS, no app can be connected there.
 */
import type { Readable, Writable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { ConfigError } from '../config-error.ts'
import {
  assertSession,
  type ConfigTransform,
  sessionTest,
  textOf,
  transformed,
  type UpdateOptions,
} from './config-updater.ts'

export interface NativeUpdaterOptions {
  /** Starts the program, with pipes and without a shell. It has to know that this is the program it means. */
  launchHelper: () => Promise<NativeHelper>
  timeoutMs?: number
}

/** What is needed of a `ChildProcess`. */
export interface NativeHelper {
  stdin: Writable | null
  stdout: Readable | null
  stderr: Readable | null
  on(event: 'error' | 'exit', listener: () => void): unknown
  kill(): unknown
}

type Request =
  | { operation: 'read'; path: string }
  | { operation: 'replace'; expectedVersion: string; contents: string }
  | { operation: 'confirm' | 'rollback' }

type Answer = Record<string, unknown>

const LONGEST_MS = 30_000
const ROLLBACK_MS = 1000
const MAX_LINE = 2 ** 20
const MAX_CONTENTS = 2 ** 18
const MAX_VERSION = 256

/** Returns a `ConfigUpdater`. */
export function createNativeGatewayConfigUpdater({ launchHelper, timeoutMs = LONGEST_MS }: NativeUpdaterOptions) {
  const isSoundTime = Number.isInteger(timeoutMs) && timeoutMs >= 1 && timeoutMs <= LONGEST_MS
  if (typeof launchHelper !== 'function' || !isSoundTime) throw new ConfigError('invalid_native_config_launcher')

  return async function updateByHelper(file: string, transform: ConfigTransform, options?: UpdateOptions) {
    const isCurrent = sessionTest(options)
    assertSession(isCurrent)
    const isPath = typeof file === 'string' && file !== '' && !file.includes('\0')
    if (!isPath || typeof transform !== 'function') throw new ConfigError('invalid_config_path')

    const helper = await launch(launchHelper)
    const { ask, end } = talkTo(helper, timeoutMs)
    let isCommitted = false
    try {
      assertSession(isCurrent)
      const { contents, version } = assertFound(await ask({ operation: 'read', path: file }))
      assertSession(isCurrent)
      const next = transformed(contents, transform, MAX_CONTENTS)
      assertSession(isCurrent)
      assertDone(await ask({ operation: 'replace', expectedVersion: version, contents: next }), 'prepared')
      assertSession(isCurrent)
      assertDone(await ask({ operation: 'confirm' }), 'committed')
      isCommitted = true
      if (!isCurrent()) throw new ConfigError('gateway_session_invalidated_committed')
    } catch (error) {
      // Time to tidy up. A program that doesn't take it loses its input, which undoes the change too.
      if (!isCommitted)
        await Promise.race([ask({ operation: 'rollback' }), wait(ROLLBACK_MS, null, { ref: false })]).catch(() => {})
      throw error
    } finally {
      end({ kill: !isCommitted })
    }
  }
}

async function launch(launchHelper: () => Promise<NativeHelper>) {
  let helper: NativeHelper | undefined
  try {
    helper = await launchHelper()
  } catch {
    throw new ConfigError('native_config_helper_unavailable')
  }
  const { stdin, stdout, stderr } = helper ?? {}
  const canTalk = typeof stdin?.write === 'function' && typeof stdout?.on === 'function'
  if (!canTalk || typeof helper?.on !== 'function' || typeof helper.kill !== 'function') {
    helper?.kill?.()
    throw new ConfigError('invalid_native_config_launcher')
  }
  stderr?.on('error', () => {}).resume()
  return { helper, stdin, stdout }
}

/** Puts questions to the program. The first thing that goes wrong ends the talk: no later question is answered. */
function talkTo({ helper, stdin, stdout }: Awaited<ReturnType<typeof launch>>, timeoutMs: number) {
  let failure: ConfigError | undefined
  let pending: PromiseWithResolvers<Answer> | undefined
  let received = Buffer.alloc(0)

  const timer = setTimeout(() => abort('native_config_timeout'), timeoutMs).unref()
  const failTransaction = () => fail('native_config_transaction_failed')
  helper.on('error', failTransaction)
  stdin.on('error', failTransaction)
  stdout.on('error', failTransaction)
  helper.on('exit', () => fail('native_config_helper_closed'))
  stdout.on('data', receive)

  function fail(code: string) {
    failure ??= new ConfigError(code)
    pending?.reject(failure)
    pending = undefined
  }

  function abort(code: string) {
    fail(code)
    helper.kill()
  }

  function receive(chunk: Buffer) {
    if (failure) return
    received = Buffer.concat([received, chunk])
    if (received.length > MAX_LINE) return abort('native_config_frame_too_large')
    const lineEnd = received.indexOf('\n')
    if (lineEnd === -1) return
    if (!pending || lineEnd < received.length - 1) return abort('native_config_unexpected_response')
    const line = received
    received = Buffer.alloc(0)
    receiveAnswer(line)
  }

  function receiveAnswer(line: Buffer) {
    let answer: Answer | null
    try {
      answer = JSON.parse(textOf(line))
    } catch {
      return abort('native_config_invalid_response')
    }
    const asked = pending
    pending = undefined
    if (answer?.ok === true) asked?.resolve(answer)
    else asked?.reject(new ConfigError('native_config_transaction_failed'))
  }

  async function ask(request: Request): Promise<Answer> {
    if (failure || pending) throw failure ?? new ConfigError('native_config_transaction_failed')
    const line = `${JSON.stringify(request)}\n`
    if (Buffer.byteLength(line) > MAX_LINE) throw new ConfigError('native_config_frame_too_large')
    pending = Promise.withResolvers()
    const { promise } = pending
    stdin.write(line, (error) => {
      if (error) failTransaction()
    })
    return promise
  }

  function end({ kill }: { kill: boolean }) {
    clearTimeout(timer)
    stdin.end()
    if (kill) helper.kill()
    stdout.destroy()
  }

  return { ask, end }
}

function assertFound({ exists, contents, version }: Answer): { contents: string; version: string } {
  const isText = typeof contents === 'string' && Buffer.byteLength(contents) <= MAX_CONTENTS
  const isVersion = typeof version === 'string' && version !== '' && version.length <= MAX_VERSION
  if (!isText || !isVersion || typeof exists !== 'boolean' || (!exists && contents !== '')) {
    throw new ConfigError('native_config_invalid_response')
  }
  return { contents, version }
}

function assertDone(answer: Answer, what: 'prepared' | 'committed') {
  if (answer[what] !== true) throw new ConfigError('native_config_invalid_response')
}

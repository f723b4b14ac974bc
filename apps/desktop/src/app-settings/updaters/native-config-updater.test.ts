/*
 * Checks how the updater talks with a helper program, in one line of JSON for each request and
 * answer. A played helper prints the answers that a test chose and notes what it was asked. A
 * change goes through `read`, `replace` and `confirm`; when it fails before it is made, `rollback`
 * follows as long as the conversation still works. So the tests compare both the code of the
 * refusal and the operations asked for.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import { createNativeGatewayConfigUpdater } from './native-config-updater.ts'

/**
 * The message has to be the code itself, so nothing that the program printed, such as a key from
 * the settings, can end up in it.
 */
const refusedWith = (code: string) => expect.objectContaining({ code, message: code })
const line = (answer: unknown) => `${JSON.stringify(answer)}\n`
const FOUND = { ok: true, exists: true, contents: 'old', version: 'v1' }
const PREPARED = line({ ok: true, prepared: true })
/**
 * Raw text with its line end, by operation, so that a test can leave out, double or break a line.
 */
const ANSWERS = {
  read: line(FOUND),
  replace: PREPARED,
  confirm: line({ ok: true, committed: true }),
  rollback: line({ ok: true }),
}

/** An updater over a program that prints these answers. */
async function anUpdater(answers: Partial<typeof ANSWERS & { endsAfter: string }> = {}) {
  const folder = await aFolder()
  writeFileSync(join(folder, 'answers'), JSON.stringify({ ...ANSWERS, ...answers }))
  const programs: Promise<unknown>[] = []
  async function launchHelper() {
    const child = spawn(process.execPath, [join(import.meta.dirname, 'test/played-helper.ts'), folder])
    // Listened for from the start, as the program may have ended before `requests` waits for it.
    programs.push(once(child, 'exit'))
    return child
  }
  return {
    update: createNativeGatewayConfigUpdater({ launchHelper }),
    /** What the program was asked until its end, or so far. */
    async requests({ soFar = false } = {}) {
      if (!soFar) await Promise.all(programs)
      const lines = readFileSync(join(folder, 'requests'), 'utf8').trim().split('\n')
      return lines.map((text) => JSON.parse(text))
    },
  }
}

it('has a file replaced by what the transform makes of it', async () => {
  const { update, requests } = await anUpdater()
  await update('/settings.json', (text) => `${text} and new`)
  expect(await requests()).toEqual([
    { operation: 'read', path: '/settings.json' },
    { operation: 'replace', expectedVersion: 'v1', contents: 'old and new' },
    { operation: 'confirm' },
  ])
})

it('hears the last answer of a program that ends with it', async () => {
  const { update } = await anUpdater({ endsAfter: 'confirm' })
  // The last answer and the end of the program arrive almost together; eight runs side by side
  // give a wrong order more chances to show.
  await Promise.all(Array.from({ length: 8 }, () => update('/settings.json', () => 'new')))
})

// biome-ignore format: a table reads by its columns
it.each<[string, string, Parameters<typeof anUpdater>[0], string]>([
  ['says no',              'native_config_transaction_failed',  { replace: line({ ok: false }) },                           'read replace rollback'],
  ['answers nothing',      'native_config_transaction_failed',  { replace: line(null) },                                    'read replace rollback'],
  ['has prepared nothing', 'native_config_invalid_response',    { replace: line({ ok: true }) },                            'read replace rollback'],
  ['has changed nothing',  'native_config_invalid_response',    { confirm: line({ ok: true }) },                            'read replace confirm rollback'],
  ['finds text in no file', 'native_config_invalid_response',   { read: line({ ...FOUND, exists: false }) },                'read rollback'],
  ['finds no version',     'native_config_invalid_response',    { read: line({ ...FOUND, version: '' }) },                  'read rollback'],
  ['finds too much',       'native_config_invalid_response',    { read: line({ ...FOUND, contents: 'a'.repeat(2 ** 18 + 1) }) }, 'read rollback'],
  ['speaks no JSON',       'native_config_invalid_response',    { read: 'sk-secret\n' },                                    'read'],
  ['answers twice',        'native_config_unexpected_response', { replace: PREPARED + PREPARED },                           'read replace'],
  ['never ends its line',  'native_config_frame_too_large',     { read: 'a'.repeat(2 ** 20 + 1) },                          'read'],
  ['ends early',           'native_config_helper_closed',       { replace: '', endsAfter: 'replace' },                      'read replace'],
])('refuses when the program %s', async (_what, code, answers, operations) => {
  const { update, requests } = await anUpdater(answers)
  await expect(update('/settings.json', () => 'new')).rejects.toEqual(refusedWith(code))
  // An answer that is whole but wrong is followed by `rollback`. After two answers at once, a line
  // without end, one that isn't JSON or an early end, nothing more is asked.
  expect((await requests()).map(({ operation }) => operation).join(' ')).toBe(operations)
})

it('gives up a program that is silent for half a minute', async () => {
  // Only these two are faked, so the program and its pipes go on in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { update, requests } = await anUpdater({ replace: '' })
  const refused = expect(update('/settings.json', () => 'new')).rejects.toEqual(refusedWith('native_config_timeout'))
  // The clock may move only after `replace` was asked. Until the program has noted something,
  // reading its requests can fail, which counts as none.
  await expect.poll(() => requests({ soFar: true }).catch(() => [])).toHaveLength(2)
  vi.advanceTimersByTime(30_000)
  await refused
  // This waits for the program's exit as well, so a silent program that was left running would
  // keep the test from ending.
  expect((await requests()).map(({ operation }) => operation)).toEqual(['read', 'replace'])
})

it.each([
  ['while it is read', 3, 'gateway_session_invalidated', 'read rollback'],
  ['while the change is prepared', 5, 'gateway_session_invalidated', 'read replace rollback'],
  ['while the change is made', 6, 'gateway_session_invalidated_committed', 'read replace confirm'],
])('says what became of the file when the vault is locked %s', async (_when, times, code, operations) => {
  const { update, requests } = await anUpdater()
  let asked = 0
  // With 3, the first two questions get a yes and the third a no. The numbers follow how often the
  // updater asks, so a check added or removed there shifts them. The sixth question comes after
  // `confirm`, when the file is changed already, hence a code of its own and no `rollback`.
  const validateSession = () => ++asked < times
  await expect(update('/settings.json', () => 'new', { validateSession })).rejects.toEqual(refusedWith(code))
  expect((await requests()).map(({ operation }) => operation).join(' ')).toBe(operations)
})

// The last text has just 2 ** 18 bytes, which the size limit allows, but JSON writes each of its
// characters as six: 1,572,864 bytes, more than the 1,048,576 that a line may have.
it.each([
  ['over 256 KiB', 'a'.repeat(2 ** 18 + 1), 'invalid_config_output'],
  ['no text', 5 as never, 'invalid_config_output'],
  ['too long for the wire', '\u0001'.repeat(2 ** 18), 'native_config_frame_too_large'],
])('refuses new settings that are %s', async (_what, next, code) => {
  const { update, requests } = await anUpdater()
  await expect(update('/settings.json', () => next)).rejects.toEqual(refusedWith(code))
  expect((await requests()).map(({ operation }) => operation)).toEqual(['read', 'rollback'])
})

it('starts no program for a locked vault or without a path', async () => {
  const launchHelper = vi.fn()
  const update = createNativeGatewayConfigUpdater({ launchHelper })
  const isLocked = { validateSession: () => false }
  await expect(update('/settings.json', () => '', isLocked)).rejects.toEqual(refusedWith('gateway_session_invalidated'))
  await expect(update('', () => '')).rejects.toEqual(refusedWith('invalid_config_path'))
  await expect(update('/a\0b', () => '')).rejects.toEqual(refusedWith('invalid_config_path'))
  expect(launchHelper).not.toHaveBeenCalled()
})

it('needs a launcher that starts a program with pipes', async () => {
  const kill = vi.fn()
  // Without pipes, the child's streams are null. Spreading copies only own properties, so `on`,
  // which is inherited, has to be added.
  const withoutPipes = async () => ({ ...spawn(process.execPath, ['-e', ''], { stdio: 'ignore' }), on: vi.fn(), kill })
  const failing = () => Promise.reject(new Error('not there'))
  const update = (launchHelper: never) => createNativeGatewayConfigUpdater({ launchHelper })('/settings.json', () => '')
  await expect(update(failing as never)).rejects.toEqual(refusedWith('native_config_helper_unavailable'))
  await expect(update(withoutPipes as never)).rejects.toEqual(refusedWith('invalid_native_config_launcher'))
  // What was launched has to be ended even when it can't be used.
  expect(kill).toHaveBeenCalled()

  // Refused when the updater is made, before any update; 30,001 is one millisecond more than the
  // half minute above.
  for (const timeoutMs of [0, 30_001, 1.5]) {
    expect(() => createNativeGatewayConfigUpdater({ launchHelper: vi.fn(), timeoutMs })).toThrow(
      refusedWith('invalid_native_config_launcher'),
    )
  }
})

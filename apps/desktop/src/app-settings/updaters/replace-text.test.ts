/*
 * Runs one set of cases against each updater in `BOTH_UPDATERS`, on real files in a fresh folder.
 * The updaters work synchronously, so another program can only cut in from a callback: the tests
 * save, touch or delete the file inside the transform or inside the session check. `aSession`
 * picks which of the three session checks does this, so the cases rely on the updater asking in
 * that order. Most cases then compare the error code, the text on disk and the names in the
 * folder, where a leftover temporary file would show.
 */
import { execFileSync } from 'node:child_process'
import { linkSync, mkdirSync, renameSync, rmSync, symlinkSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import { describe, expect, it, vi } from 'vitest'
import { cpuMsOf } from '../../../../../packages/local-agents/test/cpu-time.ts'
import { aSettingsFile } from './test/a-settings-file.ts'
import { BOTH_UPDATERS } from './test/both-updaters.ts'

/** A vault that is asked before the work, right before the change and right after it. `act` happens during one of these. */
function aSession(during: 'before' | 'change' | 'after', act: () => unknown) {
  // Each call takes one moment off the list, so a session serves a single update. Only an `act`
  // that returns exactly `false` locks the vault: one that saves a file returns undefined, and the
  // vault stays open.
  const moments = ['before', 'change', 'after']
  return () => moments.shift() !== during || act() !== false
}

/** How other programs save: none of it may be lost. Some put back the time of the file, and the texts are of one length. */
const SAVES: [string, (file: string) => void][] = [
  [
    'writes into it',
    (file) => {
      writeFileSync(file, 'theirs')
      // `aSettingsFile` gives its files the time 1 too, so after this neither the time nor, for
      // texts of six bytes, the size tells the two apart.
      utimesSync(file, 1, 1)
    },
  ],
  [
    'replaces it',
    (file) => {
      // Renaming puts another file under the same name, so here the file's identity changes and
      // not just its contents.
      writeFileSync(`${file}~`, 'theirs', { mode: 0o600 })
      renameSync(`${file}~`, file)
    },
  ],
]

describe.each(Object.entries(BOTH_UPDATERS))('%s', (_name, update) => {
  it('replaces the text by what the transform makes of it, in a private file', async () => {
    // The byte order mark has to reach the transform and come back out, and the added emoji takes
    // four bytes in UTF-8.
    const { file, text, mode, names } = await aSettingsFile('\u{feff}{ "é": 1 }')
    const transform = vi.fn((old: string) => `${old}\n😀`)
    update(file, transform)
    expect(transform.mock.calls).toEqual([['\u{feff}{ "é": 1 }']])
    expect(text()).toBe('\u{feff}{ "é": 1 }\n😀')
    expect(mode()).toBe(0o600)
    expect(names()).toEqual(['settings.json'])
  })

  it('makes a file that isn’t there yet from an empty text', async () => {
    const { file, text, mode } = await aSettingsFile()
    // The brackets show what the transform was given: `[]` can only come from an empty string.
    update(file, (old) => `[${old}]`)
    expect(text()).toBe('[]')
    expect(mode()).toBe(0o600)
  })

  it('writes nothing when the transform refuses, and passes on its refusal', async () => {
    const { file, text, names } = await aSettingsFile('mine')
    const refusal = new Error('not like this')
    const refuse = () => {
      throw refusal
    }
    expect(() => update(file, refuse)).toThrow(refusal)
    expect([text(), names()]).toEqual(['mine', ['settings.json']])
  })

  it.each([
    ['no text', 5 as never, 'invalid_config_output'],
    ['over a megabyte', 'é'.repeat(2 ** 19 + 1), 'invalid_config_output'],
  ])('refuses new settings that are %s', async (_what, next, code) => {
    const { file, text, names } = await aSettingsFile('mine')
    expect(() => update(file, () => next)).toThrow(expect.objectContaining({ code, message: code }))
    expect([text(), names()]).toEqual(['mine', ['settings.json']])
  })

  it('writes settings of a whole megabyte in a moment', async () => {
    // Exactly 2 ** 20 bytes is still allowed, both as old text and as new.
    const { file, text } = await aSettingsFile('a'.repeat(2 ** 20))
    expect(await cpuMsOf(() => update(file, (old) => old.replaceAll('a', 'b')))).toBeLessThan(2000)
    expect(text()).toBe('b'.repeat(2 ** 20))
  })

  it.each<[string, string, (file: string) => void]>([
    ['isn’t UTF-8', 'config_parse_failed', (file) => writeFileSync(file, Buffer.from('"M\xfcller"', 'latin1'))],
    ['is larger than a megabyte', 'unsafe_config_file', (file) => writeFileSync(file, 'a'.repeat(2 ** 20 + 1))],
    ['is huge', 'unsafe_config_file', (file) => truncateSync(file, 2 ** 40)],
    ['has a second name', 'unsafe_config_file', (file) => linkSync(file, `${file}.2`)],
    [
      'is a pipe that nobody writes to',
      'unsafe_config_file',
      (file) => put(file, () => execFileSync('mkfifo', [file])),
    ],
    ['is a folder', 'unsafe_config_file', (file) => put(file, () => mkdirSync(file, 0o700))],
  ])('never shows the transform a file that %s', async (_what, code, change) => {
    const { file } = await aSettingsFile('mine', 0o600)
    change(file)
    const transform = vi.fn(() => 'new')
    const refuse = () => expect(() => update(file, transform)).toThrow(expect.objectContaining({ code }))
    expect(await cpuMsOf(refuse)).toBeLessThan(500)
    expect(transform).not.toHaveBeenCalled()
  })

  it('follows no link in the place of the file', async () => {
    const { file, home } = await aSettingsFile()
    // The target is private and readable, so that nothing but the link itself is a reason to
    // refuse.
    writeFileSync(`${home}/target`, 'mine', { mode: 0o600 })
    symlinkSync(`${home}/target`, file)
    const transform = vi.fn(() => 'new')
    expect(() => update(file, transform)).toThrow()
    expect(transform).not.toHaveBeenCalled()
  })

  it.each<[string, string, never?]>([
    ['a relative path', 'settings.json'],
    ['a path that isn’t the shortest', '/tmp/../tmp/settings.json'],
    ['a path with a NUL', '/tmp/settings\0.json'],
    ['no path', 5 as never],
    ['no transform', '/tmp/settings.json', 'new' as never],
  ])('refuses %s', (_what, file, transform = (() => '') as never) => {
    expect(() => update(file, transform)).toThrow(expect.objectContaining({ code: 'invalid_config_path' }))
  })

  describe.each(SAVES)('while another program %s', (_how, save) => {
    it.each(['while the new text is made', 'right before the change'])('keeps what it saved %s', async (moment) => {
      const { file, text, names } = await aSettingsFile('mine!!')
      const isEarly = moment === 'while the new text is made'
      const transform = () => {
        if (isEarly) save(file)
        return 'new'
      }
      // Either way the vault counts as open, so the refusal comes from the changed file and not
      // from the session.
      const validateSession = aSession('change', () => isEarly || save(file))
      expect(() => update(file, transform, { validateSession })).toThrow(
        expect.objectContaining({ code: 'config_changed' }),
      )
      expect([text(), names()]).toEqual(['theirs', ['settings.json']])
    })

    it.each(['mine', undefined])(
      'keeps what it saved right after the change, also when the vault is locked then',
      async (old) => {
        // With old text, undoing means putting that back; without it, deleting the file. Both
        // would destroy what the other program has just saved, so the undo has to give way.
        const { file, text, names } = await aSettingsFile(old)
        const saveAndLock = () => {
          save(file)
          return false
        }
        expect(() => update(file, () => 'tokens', { validateSession: aSession('after', saveAndLock) })).toThrow(
          expect.objectContaining({ code: 'gateway_session_rollback_conflict' }),
        )
        expect([text(), names()]).toEqual(['theirs', ['settings.json']])
      },
    )

    it('keeps the first settings that it saves', async () => {
      const { file, text, names } = await aSettingsFile()
      const validateSession = aSession('change', () => save(file))
      // One way of saving creates the file without asking for a private mode, so either refusal
      // will do. What counts is that the saved text stays.
      const refused = expect.objectContaining({ code: expect.stringMatching(/^(config_changed|unsafe_config_file)$/) })
      expect(() => update(file, () => 'new', { validateSession })).toThrow(refused)
      expect([text(), names()]).toEqual(['theirs', ['settings.json']])
    })
  })

  it('leaves deleted settings deleted', async () => {
    const { file, names } = await aSettingsFile('mine')
    const validateSession = aSession('change', () => rmSync(file))
    expect(() => update(file, () => 'new', { validateSession })).toThrow(
      expect.objectContaining({ code: 'config_changed' }),
    )
    expect(names()).toEqual([])
  })

  it('takes a file that was emptied a moment ago for one that is being saved', async () => {
    const { file, text } = await aSettingsFile('')
    // This first update works although the file is empty, because its time is 1, long past. The
    // write after it sets the time to now, which makes the same emptiness look like a save under
    // way.
    update(file, () => 'mine')
    writeFileSync(file, '')
    const transform = vi.fn(() => 'new')
    expect(() => update(file, transform)).toThrow(expect.objectContaining({ code: 'config_changed' }))
    expect(transform).not.toHaveBeenCalled()
    expect(text()).toBe('')
  })

  it('takes a file that was only touched for one that was saved', async () => {
    const { file, text } = await aSettingsFile('mine')
    const touch = (old: string) => {
      utimesSync(file, 2, 2)
      // The bytes stay the same and only the time moves from 1 to 2, so comparing the text alone
      // would miss it.
      return old
    }
    expect(() => update(file, touch)).toThrow(expect.objectContaining({ code: 'config_changed' }))
    expect(text()).toBe('mine')
  })

  it.each(['before', 'change', 'after'] as const)(
    'leaves everything as it was when the vault is locked (%s)',
    async (during) => {
      const there = await aSettingsFile('mine')
      const missing = await aSettingsFile()
      for (const { file } of [there, missing]) {
        const transform = vi.fn(() => 'new')
        // Made anew for each file, since the first update uses up its moments.
        const validateSession = aSession(during, () => false)
        expect(() => update(file, transform, { validateSession })).toThrow(
          expect.objectContaining({ code: 'gateway_session_invalidated' }),
        )
        expect(transform).toHaveBeenCalledTimes(during === 'before' ? 0 : 1)
      }
      // For `after`, the new text was already in place, so this also shows that the undo restores
      // the mode and removes a file that wasn't there before.
      expect([there.text(), there.mode(), there.names()]).toEqual(['mine', 0o600, ['settings.json']])
      expect(missing.names()).toEqual([])
    },
  )

  it('takes a vault that can’t say whether it is open for a locked one', async () => {
    const { file, text } = await aSettingsFile('mine')
    const fail = () => {
      throw new Error('no vault')
    }
    // A promise is truthy, so a check that only looked for a truthy answer would take the async
    // one for an open vault.
    for (const validateSession of [aSession('after', fail), async () => true]) {
      expect(() => update(file, () => 'new', { validateSession: validateSession as () => boolean })).toThrow(
        expect.objectContaining({ code: 'gateway_session_invalidated' }),
      )
    }
    expect(text()).toBe('mine')
  })
})

function put(file: string, what: () => void) {
  // Neither `mkfifo` nor `mkdirSync` can make something at a path that is already taken.
  rmSync(file)
  what()
}

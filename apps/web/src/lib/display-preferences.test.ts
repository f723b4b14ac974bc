/*
 * Holds the boot script and the display preferences to the same result, then tests the preferences
 * by themselves. Both run against `aBrowser`, which fakes the storage, the system's theme and the
 * root element. The script gets these as the globals of a new context. The preferences take the
 * root and `matchMedia` as arguments, but find the storage as a stubbed global, so the browser
 * made last is the one they read and write.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { runInNewContext } from 'node:vm'
import { afterEach, expect, it, vi } from 'vitest'
import { createDisplayPreferences } from './display-preferences.ts'

const bootScript = readFileSync(join(import.meta.dirname, '../../public/boot-prefs.js'), 'utf8')

/** A browser as far as the preferences see one. The system's theme changes by `switchSystem`. */
function aBrowser(stored: Record<string, string> = {}, systemIsDark = false) {
  // One object answers each media query, so a listener added by `start` hears what `switchSystem`
  // dispatches.
  const query = Object.assign(new EventTarget(), { matches: systemIsDark })
  const kept = new Map(Object.entries(stored))
  const localStorage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
  }
  vi.stubGlobal('localStorage', localStorage)
  return {
    kept,
    localStorage,
    root: { dataset: {} as Record<string, string>, style: { colorScheme: '' } as CSSStyleDeclaration },
    matchMedia: (() => query) as unknown as typeof window.matchMedia,
    switchSystem(isDark: boolean) {
      // The value changes before the event, because the listener reads `matches` again while the
      // event is being dispatched.
      query.matches = isDark
      query.dispatchEvent(new Event('change'))
    },
  }
}

afterEach(() => {
  vi.unstubAllGlobals()
})

/**
 * The attributes on the root element, not the stored names: `ot.textSize` appears as `text`, and
 * the boolean `calm` as `on` or `off`.
 */
const DEFAULTS = {
  theme: 'dark',
  calm: 'on',
  text: 'default',
  contrast: 'off',
  motion: 'off',
  focus: 'off',
  underline: 'off',
}

// The last column lists only what differs from `DEFAULTS`. With nothing stored, even a light
// system gets the dark theme, since the system counts only for the choice `system`.
it.each<[string, Record<string, string>, boolean, object]>([
  ['nothing stored, on a light system', {}, false, {}],
  ['the light theme on a dark system', { 'ot.theme': 'light' }, true, { theme: 'light' }],
  ["the system's theme while it is dark", { 'ot.theme': 'system' }, true, { theme: 'dark' }],
  ["the system's theme while it is light", { 'ot.theme': 'system' }, false, { theme: 'light' }],
  [
    'everything changed',
    {
      'ot.calm': 'off',
      'ot.textSize': 'larger',
      'ot.contrast': 'more',
      'ot.motion': 'reduce',
      'ot.focus': 'always',
      'ot.underline': 'on',
    },
    false,
    { calm: 'off', text: 'larger', contrast: 'more', motion: 'reduce', focus: 'always', underline: 'on' },
  ],
  [
    'values that nothing allows',
    { 'ot.theme': 'System', 'ot.calm': 'no', 'ot.textSize': 'huge', 'ot.contrast': 'on', 'ot.underline': '' },
    false,
    {},
  ],
])('the first paint and the running app agree on %s', (_case, stored, systemIsDark, expected) => {
  // Each side gets its own root, so attributes set by the script can't hide one that the running
  // app forgets.
  const atBoot = aBrowser(stored, systemIsDark)
  runInNewContext(bootScript, { ...atBoot, document: { documentElement: atBoot.root } })
  const running = aBrowser(stored, systemIsDark)
  createDisplayPreferences(running).start()

  expect(atBoot.root.dataset).toEqual({ ...DEFAULTS, ...expected })
  expect(atBoot.root.style.colorScheme).toBe(atBoot.root.dataset.theme)
  // The script's root has been compared with the expected values above, so equality here proves
  // both sides, the colour scheme included.
  expect(running.root).toEqual(atBoot.root)
})

it('a page whose browser refuses storage starts dark, then works with what is chosen', () => {
  const browser = aBrowser()
  const refuse = () => {
    throw new Error('storage is off')
  }
  // Changes the object that is already stubbed as the global, so the script and the preferences
  // both meet the refusal.
  Object.assign(browser.localStorage, { getItem: refuse, setItem: refuse })
  runInNewContext(bootScript, { ...browser, document: { documentElement: browser.root } })
  // Without storage the script sets the theme alone. The other attributes come with `start`.
  expect(browser.root).toEqual({ dataset: { theme: 'dark' }, style: { colorScheme: 'dark' } })

  const preferences = createDisplayPreferences(browser)
  preferences.start()
  expect(browser.root.dataset).toEqual(DEFAULTS)
  preferences.get().toggleTheme()
  expect(browser.root.dataset.theme).toBe('light')
})

it("follows the system's theme at once, until a theme is picked or the page ends", () => {
  const browser = aBrowser({ 'ot.theme': 'system' })
  const preferences = createDisplayPreferences(browser)
  preferences.start()
  browser.switchSystem(true)
  expect(browser.root.dataset.theme).toBe('dark')
  browser.switchSystem(false)

  // The system is light again, so the theme on screen is light and the toggle picks dark. That
  // choice replaces `system` in the storage.
  preferences.get().toggleTheme()
  expect(browser.kept.get('ot.theme')).toBe('dark')
  expect(preferences.get()).toMatchObject({ theme: 'dark', themeChoice: 'dark', followsSystem: false })

  preferences.get().setTheme('system')
  expect(browser.root.dataset.theme).toBe('light')
  // After `stop` the listener is gone, so the dark system no longer reaches the root, although the
  // choice is still `system`.
  preferences.stop()
  browser.switchSystem(true)
  expect(browser.root.dataset.theme).toBe('light')
})

it('keeps each choice for the next visit', () => {
  const browser = aBrowser()
  // The operations can be taken out of the object because they don't rely on `this`. Without
  // `start` they still store each choice, but leave the root alone.
  const { setTheme, toggleCalm, setDockPosition, setPreference } = createDisplayPreferences(browser).get()
  setTheme('light')
  toggleCalm()
  setDockPosition('bottom')
  setPreference('textSize', 'large')
  // A second instance shares nothing with the first but the storage, so these values must have
  // been read from there.
  expect(createDisplayPreferences(browser).get()).toMatchObject({
    themeChoice: 'light',
    calm: false,
    dockPosition: 'bottom',
    textSize: 'large',
  })
})

it('ignores values that aren’t allowed, but replaces an unknown theme by the dark one', () => {
  const browser = aBrowser({ 'ot.theme': 'light' })
  const preferences = createDisplayPreferences(browser)
  const before = preferences.get()
  before.setDockPosition('top')
  before.setPreference('textSize', 'huge')
  // `theme` has its own setter and isn't among the names that `setPreference` knows. `constructor`
  // must not be found either, though plain objects inherit it.
  before.setPreference('theme', 'dark')
  before.setPreference('constructor', 'off')
  // Any accepted choice builds a new state object, so the same object shows that nothing was
  // chosen.
  expect(preferences.get()).toBe(before)
  expect([...browser.kept]).toEqual([['ot.theme', 'light']])

  before.setTheme('blue')
  expect(browser.kept.get('ot.theme')).toBe('dark')
  expect(preferences.get().theme).toBe('dark')
})

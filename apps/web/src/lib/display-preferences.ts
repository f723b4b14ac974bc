/**
 * How the vault looks in this browser. Every choice is kept in local storage. Where the stored choice is absent or
 * isn't allowed, the first of the list counts.
 *
 * `public/boot-prefs.js` sets the same attributes on the root element before anything is drawn: a change to one is a
 * change to both, and the test holds them together.
 */
import { readStored, writeStored } from './browser-storage.ts'
import { createStore } from './store.ts'

const THEME_CHOICES = ['dark', 'light', 'system'] as const
const DOCK_POSITIONS = ['left', 'right', 'bottom'] as const

export const PREF_VALUES = {
  textSize: ['default', 'large', 'larger'],
  contrast: ['off', 'more'],
  motion: ['off', 'reduce'],
  focus: ['off', 'always'],
  underline: ['off', 'on'],
} as const

export type ThemeChoice = (typeof THEME_CHOICES)[number]
export type DockPosition = (typeof DOCK_POSITIONS)[number]
type Accessibility = { [Name in keyof typeof PREF_VALUES]: (typeof PREF_VALUES)[Name][number] }

/** What is stored. */
interface Choices extends Accessibility {
  themeChoice: ThemeChoice
  calm: boolean
  dockPosition: DockPosition
}

interface Operations {
  /** An unknown choice selects the dark theme. */
  setTheme: (choice: string) => void
  /** Picks the other theme. The system's theme is no longer followed then. */
  toggleTheme: () => void
  toggleCalm: () => void
  /** Ignores a value that isn't allowed, as `setPreference` does. */
  setDockPosition: (position: string) => void
  setPreference: (name: string, value: string) => void
}

export interface DisplayPreferences extends Choices, Operations {
  /** The theme on screen. */
  theme: 'light' | 'dark'
  followsSystem: boolean
}

interface Platform {
  root?: Pick<HTMLElement, 'dataset' | 'style'>
  matchMedia?: typeof window.matchMedia | undefined
}

/** Returns a store of the preferences. Between `start` and `stop` it sets them on the root element. */
export function createDisplayPreferences(platform: Platform = {}) {
  const { root = document.documentElement, matchMedia = globalThis.matchMedia } = platform
  const darkSystem = matchMedia?.('(prefers-color-scheme: dark)')
  let choices = readChoices()
  let isStarted = false

  const operations: Operations = {
    setTheme(choice) {
      const themeChoice = oneOf(THEME_CHOICES, choice)
      choose('theme', themeChoice, { themeChoice })
    },
    toggleTheme: () => operations.setTheme(store.get().theme === 'dark' ? 'light' : 'dark'),
    toggleCalm: () => choose('calm', choices.calm ? 'off' : 'on', { calm: !choices.calm }),
    setDockPosition(position) {
      const dockPosition = DOCK_POSITIONS.find((allowed) => allowed === position)
      if (dockPosition) choose('dockPosition', dockPosition, { dockPosition })
    },
    setPreference(name, value) {
      const allowed: readonly string[] = new Map(Object.entries(PREF_VALUES)).get(name) ?? []
      if (allowed.includes(value)) choose(name, value, { [name]: value })
    },
  }
  const store = createStore(preferences())

  function choose(name: string, text: string, change: Partial<Choices>) {
    writeStored('local', `ot.${name}`, text)
    choices = { ...choices, ...change }
    refresh()
  }

  function preferences(): DisplayPreferences {
    const followsSystem = choices.themeChoice === 'system'
    const systemTheme = darkSystem?.matches ? 'dark' : 'light'
    const theme = choices.themeChoice === 'system' ? systemTheme : choices.themeChoice
    return { ...choices, theme, followsSystem, ...operations }
  }

  function refresh() {
    store.set(preferences())
    if (isStarted) showOn(root, store.get())
  }

  return {
    get: store.get,
    subscribe: store.subscribe,

    start() {
      isStarted = true
      darkSystem?.addEventListener('change', refresh)
      refresh()
    },

    stop() {
      isStarted = false
      darkSystem?.removeEventListener('change', refresh)
    },
  }
}

function oneOf<T extends string>(allowed: readonly [T, ...T[]], value: string | null): T {
  return allowed.find((one) => one === value) ?? allowed[0]
}

function readChoices(): Choices {
  const read = <T extends string>(name: string, allowed: readonly [T, ...T[]]) =>
    oneOf(allowed, readStored('local', `ot.${name}`))
  return {
    themeChoice: read('theme', THEME_CHOICES),
    calm: readStored('local', 'ot.calm') !== 'off',
    dockPosition: read('dockPosition', DOCK_POSITIONS),
    textSize: read('textSize', PREF_VALUES.textSize),
    contrast: read('contrast', PREF_VALUES.contrast),
    motion: read('motion', PREF_VALUES.motion),
    focus: read('focus', PREF_VALUES.focus),
    underline: read('underline', PREF_VALUES.underline),
  }
}

function showOn(root: Pick<HTMLElement, 'dataset' | 'style'>, preferences: DisplayPreferences) {
  const { theme, calm, textSize: text, contrast, motion, focus, underline } = preferences
  root.style.colorScheme = theme
  Object.assign(root.dataset, { theme, calm: calm ? 'on' : 'off', text, contrast, motion, focus, underline })
}

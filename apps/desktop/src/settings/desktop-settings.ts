/** What the app remembers on this computer, in one small JSON file. */
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { DEFAULT_IDLE_SECONDS, type ServerChoice } from '@orvane-tavra/desktop-bridge'

/** As they stood in the file. Whoever uses a value checks it. */
export interface SavedValues {
  /** Null until a server has been chosen. */
  serverChoice: ServerChoice | null
  /** False until the person has confirmed the server that a new install begins with. */
  serverConfirmed?: boolean
  idleSeconds: number
  /** Where the window was last. */
  bounds: unknown
}

export interface DesktopSettings {
  /** Keys that this version doesn't know are among them, and stay in the file. */
  readonly values: Readonly<SavedValues>
  /** Stores new values. If the file can't be written, this throws a sentence for the person, and the old ones still hold. */
  change(values: Partial<SavedValues>): void
}

const DEFAULTS: SavedValues = { serverChoice: null, idleSeconds: DEFAULT_IDLE_SECONDS, bounds: null }

/** Reads the file. One that is missing or broken counts as empty, and stays as it is until the next save. */
export function openSettings(file: string): DesktopSettings {
  mkdirSync(dirname(file), { recursive: true })
  let values: SavedValues = { ...DEFAULTS, ...readObject(file) }
  values.idleSeconds ||= DEFAULTS.idleSeconds
  return {
    get values() {
      return values
    },
    change(changed) {
      const next = { ...values, ...changed }
      replaceFile(file, JSON.stringify(next))
      values = next
    },
  }
}

function readObject(file: string): object {
  try {
    const saved: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return typeof saved === 'object' && saved !== null && !Array.isArray(saved) ? saved : {}
  } catch {
    return {}
  }
}

/** The new file takes the old one's place only when all of it is on the disk. */
function replaceFile(file: string, text: string) {
  const draft = `${file}.tmp`
  try {
    writeFileSync(draft, text, { mode: 0o600, flush: true })
    renameSync(draft, file)
  } catch (cause) {
    throw new Error("Your settings couldn't be saved. Check that the disk has space left, then try again.", { cause })
  } finally {
    rmSync(draft, { force: true })
  }
}

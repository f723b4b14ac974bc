import { mkdirSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { aFolder } from '../../../../../../packages/local-agents/test/a-folder.ts'

/** A settings file in a private folder of its own. It carries the time 1; without a text, it doesn't exist yet. */
export async function aSettingsFile(text?: string | Buffer, mode = 0o600) {
  const home = await aFolder()
  const folder = join(home, 'app')
  const file = join(folder, 'settings.json')
  mkdirSync(folder, { mode: 0o700 })
  if (text !== undefined) {
    writeFileSync(file, text, { mode })
    utimesSync(file, 1, 1)
  }
  return {
    home,
    folder,
    file,
    text: () => readFileSync(file, 'utf8'),
    mode: () => statSync(file).mode & 0o7777,
    names: () => readdirSync(folder),
  }
}

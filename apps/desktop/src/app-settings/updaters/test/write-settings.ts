/** Writes one text after the other into a settings file until it is killed, and prints the number of each once it's there. */
import { writeSync } from 'node:fs'
import { BOTH_UPDATERS, type UpdaterName } from './both-updaters.ts'
import { longText } from './long-text.ts'

const [name = '', file = '', first = ''] = process.argv.slice(2)
for (let n = Number(first); ; n++) {
  BOTH_UPDATERS[name as UpdaterName](file, () => longText(n))
  writeSync(1, `${n}\n`)
}

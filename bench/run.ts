/** Prints every figure of this folder, or only those whose name contains a given word: `npm run bench -- unlock`. */
import { readdirSync } from 'node:fs'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import type { Figure } from './compare.ts'

setFlagsFromString('--expose-gc')
globalThis.gc = runInNewContext('gc')

const wanted = process.argv.slice(2)
const files = readdirSync(import.meta.dirname).filter((name) => name.endsWith('.figure.ts'))
let failed = false

for (const file of files) {
  const { figures } = (await import(`./${file}`)) as { figures: Figure[] }
  for (const { name, limit, measure } of figures) {
    if (wanted.length > 0 && !wanted.some((word) => name.includes(word))) continue
    const value = await measure()
    const isWithin = value <= limit
    failed ||= !isWithin
    console.log(`${isWithin ? 'ok  ' : 'OVER'} ${value.toFixed(2)} of at most ${limit.toFixed(2)}  ${name}`)
  }
}
process.exitCode = failed ? 1 : 0

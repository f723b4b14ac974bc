/** Appends so many rows to a file, one in each transaction, and prints each once it is stored. */
import { createDurableRowsStore } from '../src/index.ts'

const [file = '', name = '', count = ''] = process.argv.slice(2)
const transact = createDurableRowsStore({ file, lockWaitMs: 60_000 })
for (let n = 1; n <= Number(count); n++) {
  await transact((rows) => [...rows, `${name}-${n}`])
  process.stdout.write(`${name}-${n}\n`)
}

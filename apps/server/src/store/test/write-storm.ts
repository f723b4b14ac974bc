import { writeSync } from 'node:fs'
import { CiphertextStore } from '../ciphertext-store.ts'
import { anItem } from './records.ts'

/** Named by its number: asking `process` for it would make a full pipe an error instead of a wait. */
const STDOUT = 1

/** Writes new items of "ada" as fast as it can, and prints each id once the store has answered. Ends when killed. */
const [path = '', round = ''] = process.argv.slice(2)
const store = new CiphertextStore(path)
for (let count = 1; ; count++) {
  const id = `${round}-${count}`
  store.putItem('ada', id, anItem({ id }))
  writeSync(STDOUT, `${id}\n`)
}

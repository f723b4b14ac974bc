import { writeSync } from 'node:fs'
import { CiphertextStore } from '../ciphertext-store.ts'
import { anItem } from './records.ts'

/** Written to by its number: once `process.stdout` has been used, a write to a full pipe fails instead of waiting. */
const STDOUT = 1

/** Stores new items of "ada" as fast as it can, and prints the id of each stored item. Ends when it is killed. */
const [path = '', round = ''] = process.argv.slice(2)
const store = new CiphertextStore(path)
for (let count = 1; ; count++) {
  const id = `${round}-${count}`
  store.putItem('ada', id, anItem({ id }))
  writeSync(STDOUT, `${id}\n`)
}

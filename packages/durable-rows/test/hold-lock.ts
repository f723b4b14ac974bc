/** Takes the lock of a file and keeps it until the process is killed. */
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { osExclusiveLock } from '../src/index.ts'

// Nobody keeps what gives it back.
await osExclusiveLock(process.argv[2] ?? '', { waitMs: 0 })().then(() => {})
setFlagsFromString('--expose-gc')
const clearMemory = runInNewContext('gc') as () => void
setInterval(() => {
  clearMemory()
  process.stdout.write('held\n')
}, 10)

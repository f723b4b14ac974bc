/** Takes the lock of a file and keeps it until the process is killed. */
import { osExclusiveLock } from '../src/index.ts'

await osExclusiveLock(process.argv[2] ?? '', { waitMs: 0 })()
process.stdout.write('held\n')

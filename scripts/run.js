/** Installs what is missing, then runs a TypeScript file of the project: `node scripts/run.js <file> [arguments]`. */
import { spawn } from 'node:child_process'
import { ROOT, setUp, toolEnvironment } from './setup.js'

const node = setUp()
const child = spawn(node, process.argv.slice(2), { cwd: ROOT, env: toolEnvironment(node), stdio: 'inherit' })

// Ctrl+C sends SIGINT to the program too. Passing it on would be a second SIGINT, which ends the program before it has
// stopped cleanly.
process.on('SIGINT', () => {})
// A service manager may send SIGTERM to both processes. The program ends at once when it gets the same signal twice, so
// it is passed on as SIGINT.
process.on('SIGTERM', () => child.kill('SIGINT'))
child.on('exit', (code, signal) => {
  process.exitCode = code ?? (signal === 'SIGINT' ? 130 : 1)
})

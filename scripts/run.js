/** Runs one TypeScript program of the project: `node scripts/run.js <file> [arguments]`, installing first what is missing. */
import { spawn } from 'node:child_process'
import { ROOT, setUp, toolEnvironment } from './setup.js'

const node = setUp()
const child = spawn(node, process.argv.slice(2), { cwd: ROOT, env: toolEnvironment(node), stdio: 'inherit' })

// Ctrl+C reaches the program by itself, and a second one would end it before it has stopped cleanly.
process.on('SIGINT', () => {})
// A service manager may send this one to both. The program ends at once only when the same signal comes again.
process.on('SIGTERM', () => child.kill('SIGINT'))
child.on('exit', (code, signal) => {
  process.exitCode = code ?? (signal === 'SIGINT' ? 130 : 1)
})

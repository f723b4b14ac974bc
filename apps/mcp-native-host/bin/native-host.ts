import { homedir } from 'node:os'
import { runNativeHost } from '../src/host/native-host.ts'

try {
  await runNativeHost(process.argv[2] ?? '', { home: homedir(), env: process.env })
} catch (error) {
  console.error(`Orvane Tavra MCP native host failed: ${(error as Error).message || 'unknown error'}`)
  // The process ends by itself once the browser has closed its input.
  process.exitCode = 1
}

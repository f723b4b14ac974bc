import { tunnelCommand } from '../src/tunnel/tunnel.ts'

process.exitCode = await tunnelCommand(process.argv.slice(2))

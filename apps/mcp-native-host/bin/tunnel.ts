/*
 * Runs the tunnel command and exits with the code it returns.
 */
import { homedir } from 'node:os'
import { tunnelCommand } from '../src/tunnel/tunnel.ts'

process.exitCode = await tunnelCommand(process.argv.slice(2), { home: homedir(), env: process.env })

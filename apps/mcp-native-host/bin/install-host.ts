/** Sets up the native host for this user's browsers and AI apps, or removes it from the browsers with `--uninstall`. */
import { homedir } from 'node:os'
import { runInstaller } from '../src/install/run-installer.ts'

process.exitCode = await runInstaller(process.argv.slice(2), { home: homedir(), env: process.env })

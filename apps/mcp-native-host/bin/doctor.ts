/** Checks whether the AI apps on this computer reach the vault, and says what is wrong. */
import { homedir } from 'node:os'
import { runDoctorCommand } from '../src/doctor/doctor.ts'

process.exitCode = await runDoctorCommand(process.argv.slice(2), { home: homedir(), env: process.env })

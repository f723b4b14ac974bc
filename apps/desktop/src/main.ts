import electron from 'electron'
import { startDesktop } from './start-desktop.ts'

void startDesktop({ runtime: electron, environment: process.env })

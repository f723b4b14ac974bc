import electron from 'electron'
import { createShieldGatewayHost } from './shield/shield-gateway-host.ts'
import { startDesktop } from './start-desktop.ts'

// Electron would show a message, and until somebody closes it, nothing locks. An odd answer of a vault server is enough.
process.on('uncaughtException', (error) => console.error('Something in the app has failed:', error))

void startDesktop({ runtime: electron, environment: process.env, createShieldHost: createShieldGatewayHost })

import { join } from 'node:path'
import { changedShieldBridgeFiles } from './shield-payload.ts'

/** What electron-builder says about the app that it has just signed. */
interface PackagedApp {
  electronPlatformName: string
  appOutDir: string
}

/** The hook of that name in electron-builder: signing must not have touched what Agent Shield's host pins. */
export async function afterSign({ electronPlatformName, appOutDir }: PackagedApp): Promise<void> {
  if (electronPlatformName !== 'win32') return
  const changed = await changedShieldBridgeFiles(join(appOutDir, 'resources/shield'))
  if (changed.length === 0) return
  throw new Error(
    `Packaging changed pinned Agent Shield bridge files (exclude resources/shield from signing): ${changed.slice(0, 5).join(', ')}`,
  )
}

import { execFile } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { claudeDesktopConfigPath, codexConfigPath } from '@orvane-tavra/local-agents/ai-apps'
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts'
import { fileEnrolmentStore } from './enrolments.ts'
import { createShieldController } from './shield-controller.ts'

const ONE_MINUTE_MS = 60_000

/** Makes the controller of Agent Shield for this computer and this person. */
export function createAgentShield(app: Pick<DesktopRuntime['app'], 'getPath' | 'isPackaged'>, env: NodeJS.ProcessEnv) {
  const home = app.getPath('home')
  return createShieldController({
    existsSync,
    readdirSync,
    async execFile(program, args) {
      // One that hangs would keep its app from ever being connected. The installer's waits for the person.
      const timeout = program === 'powershell.exe' ? 0 : ONE_MINUTE_MS
      return (await promisify(execFile)(program, args, { windowsHide: true, timeout })).stdout
    },
    env,
    resourcesPath: app.isPackaged ? process.resourcesPath : undefined,
    codexPath: codexConfigPath(home),
    desktopPath: claudeDesktopConfigPath(process.platform, env, home),
    enrolments: fileEnrolmentStore(join(app.getPath('userData'), 'shield-agents.json')),
  })
}

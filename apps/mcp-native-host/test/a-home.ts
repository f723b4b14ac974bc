import { homedir } from 'node:os'
import { onTestFinished } from 'vitest'
import { aFolder } from '../../../packages/local-agents/test/a-folder.ts'
import type { SystemUser } from '../src/system-user.ts'

/** Gives the test a home folder of its own, empty and removed afterwards. Programs that it starts find it too. */
export async function aHome(): Promise<string> {
  const home = await aFolder()
  const { HOME, XDG_CONFIG_HOME } = process.env
  process.env.HOME = home
  // Names a folder of the person who runs the tests, where their AI apps keep their settings.
  delete process.env.XDG_CONFIG_HOME
  onTestFinished(() => {
    process.env.HOME = HOME
    if (XDG_CONFIG_HOME !== undefined) process.env.XDG_CONFIG_HOME = XDG_CONFIG_HOME
  })
  return home
}

/** The user as whom the test runs, and the programs that it starts. */
export const thisUser = (): SystemUser => ({ home: homedir(), env: process.env })

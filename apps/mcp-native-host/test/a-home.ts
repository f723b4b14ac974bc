import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

/** Gives the test a home folder of its own, empty and removed afterwards. Programs that it starts find it too. */
export async function aHome(): Promise<string> {
  const home = await mkdtemp(join(tmpdir(), 'a-home-'))
  const { HOME, XDG_CONFIG_HOME } = process.env
  process.env.HOME = home
  // Names a folder of the person who runs the tests, where their AI apps keep their settings.
  delete process.env.XDG_CONFIG_HOME
  onTestFinished(async () => {
    process.env.HOME = HOME
    if (XDG_CONFIG_HOME !== undefined) process.env.XDG_CONFIG_HOME = XDG_CONFIG_HOME
    await rm(home, { recursive: true, force: true })
  })
  return home
}

import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

/** Gives the test a home folder of its own, empty and removed afterwards. Programs that it starts find it too. */
export async function aHome(): Promise<string> {
  const home = await mkdtemp(join(tmpdir(), 'a-home-'))
  const { HOME } = process.env
  process.env.HOME = home
  onTestFinished(async () => {
    process.env.HOME = HOME
    await rm(home, { recursive: true, force: true })
  })
  return home
}

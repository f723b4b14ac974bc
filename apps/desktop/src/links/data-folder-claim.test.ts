import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { aFolder } from '../../../../packages/local-agents/test/a-folder.ts'
import { claimDataFolder } from './data-folder-claim.ts'

const LINK = 'orvanetavra://open/item/a'

it('a second start reaches the running app, and a later one has the folder to itself', async () => {
  const folder = join(await aFolder(), 'data')
  const onSecondStart = vi.fn()
  const leave = await claimDataFolder(folder, { args: ['app'], onSecondStart })
  expect(await claimDataFolder(folder, { args: ['app', LINK], onSecondStart: vi.fn() })).toBeNull()
  await expect.poll(() => onSecondStart.mock.calls).toEqual([[['app', LINK]]])

  leave!()
  const leaveAgain = await claimDataFolder(folder, { args: [], onSecondStart })
  expect(leaveAgain).not.toBeNull()
  leaveAgain!()
})

/** Returns how many of several apps run that start at once, and ends them. */
async function startSeveral(folder: string) {
  const starts = Array.from({ length: 8 }, () => claimDataFolder(folder, { args: [], onSecondStart() {} }))
  const running = (await Promise.all(starts)).filter((leave) => leave !== null)
  for (const leave of running) leave()
  return running.length
}

it('lets one of several in that start at once, also after a crash', async () => {
  const folder = await aFolder()
  expect(await startSeveral(folder)).toBe(1)
  const script = `
    import { claimDataFolder } from ${JSON.stringify(join(import.meta.dirname, 'data-folder-claim.ts'))}
    await claimDataFolder(${JSON.stringify(folder)}, { args: [], onSecondStart() {} })
    console.log('ready')`
  const program = spawn(process.execPath, ['--input-type=module', '-e', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  await once(program.stdout, 'data')
  program.kill('SIGKILL')
  await once(program, 'exit')
  expect(await startSeveral(folder)).toBe(1)
})

it.skipIf(process.platform === 'win32')('listens where no other user of the computer can take its place', async () => {
  const folder = join(await aFolder(), 'data')
  const leave = await claimDataFolder(folder, { args: [], onSecondStart() {} })
  const files = await readdir(folder, { withFileTypes: true })
  expect(files.map((file) => file.isSocket())).toEqual([true])
  leave!()
})

/*
 * Claims the same data folder again and again and checks that one start at a time holds it.
 * `claimDataFolder` gives the winner a function that releases the folder, and gives null to a
 * start that finds it taken, whose arguments then go to the winner's `onSecondStart`. A test has
 * to call `leave` before the folder can be claimed anew. The cases include starts at the same
 * moment, a killed process and a pipe name that somebody else has taken.
 */
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, readdir, readFile } from 'node:fs/promises'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import { aFolder } from '../../../../packages/local-agents/test/a-folder.ts'
import { claimDataFolder } from './data-folder-claim.ts'

const LINK = 'orvanetavra://open/item/a'

/** Linux has names in no folder too, which anybody on the computer can take: what pipes are on Windows. */
const aPipe = process.platform === 'linux' ? () => `\0orvane-tavra-test-${randomUUID()}` : undefined

// `'data'.repeat(40)` makes a name of 160 characters, while the path of a Unix socket may have
// little more than 100 bytes. Where `aPipe` is undefined, the last row runs like the first.
describe.each([
  ['a socket in the folder', 'data', undefined],
  ['a socket in a folder whose path is too long for one', 'data'.repeat(40), undefined],
  ['a pipe', 'data', aPipe],
])('over %s', (_about, name, newPipe) => {
  it('a second start reaches the running app, and a later one has the folder to itself', async () => {
    const folder = join(await aFolder(), name)
    const onSecondStart = vi.fn()
    const leave = await claimDataFolder(folder, { args: ['app'], onSecondStart, newPipe })
    expect(await claimDataFolder(folder, { args: ['app', LINK], onSecondStart: vi.fn(), newPipe })).toBeNull()
    // Polls because the message may reach the first start only after the second has received its
    // null. The exact list also shows that it came once.
    await expect.poll(() => onSecondStart.mock.calls).toEqual([[['app', LINK]]])

    leave!()
    const leaveAgain = await claimDataFolder(folder, { args: [], onSecondStart, newPipe })
    expect(leaveAgain).not.toBeNull()
    leaveAgain!()
  })

  /** Returns how many of several apps run that start at once, and ends them. */
  async function startSeveral(folder: string) {
    // No start is awaited before the next begins, so all eight compete for the folder.
    const starts = Array.from({ length: 8 }, () => claimDataFolder(folder, { args: [], onSecondStart() {}, newPipe }))
    const running = (await Promise.all(starts)).filter((leave) => leave !== null)
    for (const leave of running) leave()
    return running.length
  }

  it('lets one of several in that start at once, also after a crash', async () => {
    const folder = join(await aFolder(), name)
    expect(await startSeveral(folder)).toBe(1)
    // Only a process of its own can be killed without ending the test. In its script `newPipe`
    // becomes either the word `undefined` or a function that returns one fixed name, whose null
    // character `JSON.stringify` escapes.
    const script = `
      import { claimDataFolder } from ${JSON.stringify(join(import.meta.dirname, 'data-folder-claim.ts'))}
      const newPipe = ${newPipe && `() => ${JSON.stringify(newPipe())}`}
      await claimDataFolder(${JSON.stringify(folder)}, { args: [], onSecondStart() {}, newPipe })
      console.log('ready')`
    const program = spawn(process.execPath, ['--input-type=module', '-e', script], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    // `ready` is printed after the claim, so the kill hits a process that holds the folder and
    // gets no chance to clean up.
    await once(program.stdout, 'data')
    program.kill('SIGKILL')
    await once(program, 'exit')
    expect(await startSeveral(folder)).toBe(1)
  })
})

it.skipIf(process.platform === 'darwin')('keeps others out also where it can not hear of them', async () => {
  const folder = await aFolder()
  // A folder that isn't empty occupies the name `running`, so it can't be replaced as a leftover
  // file could. The second start must still get null.
  await mkdir(join(folder, 'running/in-the-way'), { recursive: true })
  const start = () => claimDataFolder(folder, { args: [], onSecondStart() {} })
  const leave = await start()
  expect(leave).not.toBeNull()
  expect(await start()).toBeNull()
  leave!()
  const leaveAgain = await start()
  expect(leaveAgain).not.toBeNull()
  leaveAgain!()
})

it.skipIf(process.platform === 'win32')('listens where no other user of the computer can take its place', async () => {
  const folder = join(await aFolder(), 'data')
  const leave = await claimDataFolder(folder, { args: [], onSecondStart() {} })
  const files = await readdir(folder, { withFileTypes: true })
  expect(files.map((file) => [file.name, file.isSocket()])).toEqual([
    ['running', true],
    ['running.lock', false],
  ])
  leave!()
})

it.runIf(aPipe)(
  'starts although another user has taken the name of its last pipe, and tells them nothing',
  async () => {
    const folder = await aFolder()
    const options = { args: ['app', LINK], onSecondStart: vi.fn(), newPipe: aPipe }
    const leave = await claimDataFolder(folder, options)
    // With a pipe, `running` is an ordinary file of JSON that holds the pipe's name.
    const { name } = JSON.parse(await readFile(join(folder, 'running'), 'utf8'))
    leave!()
    const heard: string[] = []
    // Listens at the abandoned name, greets whoever connects as the app might, and keeps what they
    // send.
    const stranger = createServer((socket) => {
      socket.on('data', (data) => heard.push(String(data))).write('yes, I am the app')
    }).listen(name)
    await once(stranger, 'listening')

    const leaveAgain = await claimDataFolder(folder, options)
    expect(leaveAgain).not.toBeNull()
    // A start may connect to the old name, but must not hand its arguments to whoever answers
    // there.
    expect(heard.join()).not.toContain(LINK)
    leaveAgain!()
    stranger.close()
  },
)

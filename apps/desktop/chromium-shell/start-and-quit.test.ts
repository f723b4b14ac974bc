/*
 * Runs the shell with a real browser on fresh data folders and checks how it starts and ends. A
 * start must cope with what a killed app left behind, and typed text must not stay on disk.
 * Quitting goes through the app and its windows in a fixed order and stops where one refuses,
 * while closing has to work even during a load or with a page that hangs. The tests get shell and
 * runtime as one object from `start`, which also has the shell closed afterwards.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, it, onTestFinished } from 'vitest'
import { aFolder } from '../../../packages/local-agents/test/a-folder.ts'
import { createChromiumShell } from './chromium-shell.ts'

/**
 * Some tests close the shell themselves, so `close` runs a second time when they finish and has to
 * bear that.
 */
function start(dataFolder: string) {
  const shell = createChromiumShell({ home: dataFolder, dataFolder, readBridgeScript: async () => '' })
  onTestFinished(shell.close)
  shell.runtime.protocol.handle('tavraapp', () => new Response('vault', { headers: { 'content-type': 'text/html' } }))
  return { ...shell, ...shell.runtime }
}

it('starts after a crash, and has what its page had stored', async () => {
  const dataFolder = await aFolder()
  // The crash needs a process of its own, since SIGKILL would end the test runner too. It leaves
  // the program no chance to clean up.
  const program = spawn(
    process.execPath,
    [
      '--input-type=module',
      '-e',
      `
    import { createChromiumShell } from ${JSON.stringify(join(import.meta.dirname, 'chromium-shell.ts'))}
    const dataFolder = ${JSON.stringify(dataFolder)}
    const { runtime, page } = createChromiumShell({ home: dataFolder, dataFolder })
    runtime.protocol.handle('tavraapp', () => new Response('vault', { headers: { 'content-type': 'text/html' } }))
    const window = new runtime.BrowserWindow({ title: 'Vault' })
    await window.loadURL('tavraapp://app/')
    await (await page('Vault')).evaluate(() => new Promise((done) => {
      const opening = indexedDB.open('kept')
      opening.onsuccess = done
    }))
    console.log('ready')`,
    ],
    { stdio: ['ignore', 'pipe', 'inherit'] },
  )
  onTestFinished(() => void program.kill('SIGKILL'))
  // The first output is `ready`, printed only after the database has opened. Killing earlier could
  // leave nothing to find.
  await once(program.stdout, 'data')
  program.kill('SIGKILL')
  await once(program, 'exit')

  const next = start(dataFolder)
  await new next.BrowserWindow({ title: 'Vault' }).loadURL('tavraapp://app/')
  const stored = await (await next.page('Vault')).evaluate(() => indexedDB.databases())
  // A database opened without a version number is created as version 1.
  expect(stored).toEqual([{ name: 'kept', version: 1 }])
})

it('starts after a crash on a computer that had another name', async () => {
  const dataFolder = await aFolder()
  await mkdir(join(dataFolder, 'chromium'))
  // Chromium's lock is a link whose target names a computer and a process. With a foreign name in
  // it, Chromium takes the profile for one in use elsewhere and refuses to start, so the shell has
  // to deal with the link first.
  await symlink('another-computer-4194305', join(dataFolder, 'chromium/SingletonLock'))
  const next = start(dataFolder)
  await new next.BrowserWindow().loadURL('tavraapp://app/')
})

it('keeps none of the text that people type', async () => {
  const dataFolder = await aFolder()
  const { protocol, BrowserWindow, page, close } = start(dataFolder)
  const form = '<form action="/sent"><input name="email"><button>Send</button></form>'
  // Answers every address with the form, `/sent` included, so the submission ends in a real
  // navigation.
  protocol.handle('tavraapp', () => new Response(form, { headers: { 'content-type': 'text/html' } }))
  await new BrowserWindow({ title: 'Vault' }).loadURL('tavraapp://app/')
  const shown = await page('Vault')
  await shown.getByRole('textbox').pressSequentially('maya@example.org')
  await shown.keyboard.press('Enter')
  await shown.waitForURL(/sent/)
  // The browser must have ended before its database is read, or entries could still be unwritten.
  await close()
  const kept = new DatabaseSync(join(dataFolder, 'chromium/Default/Web Data'), { readOnly: true })
  onTestFinished(() => kept.close())
  expect(kept.prepare('SELECT value FROM autofill').all()).toEqual([])
})

it('quits once neither the app nor a window refuses', async () => {
  const { app, BrowserWindow, person, exited } = start(await aFolder())
  const refusals = new Set(['before-quit', 'close', 'will-quit'])
  const events: string[] = []
  const tell = (name: string) => (event: { preventDefault(): void }) => {
    events.push(name)
    // `delete` returns true only the first time, so each name refuses once and lets the next
    // attempt pass.
    if (refusals.delete(name)) event.preventDefault()
  }
  const window = new BrowserWindow({ title: 'Vault' })
  window.on('close', tell('close'))
  window.on('closed', () => events.push('closed'))
  app.on('before-quit', tell('before-quit'))
  app.on('will-quit', tell('will-quit'))
  await window.loadURL('tavraapp://app/')

  await person.quit()
  // `splice(0)` also empties the list, so each check sees the events of one attempt. The three
  // attempts get one step further each time: refused at `before-quit`, then at `close`, then at
  // `will-quit`, when the window is already gone.
  expect(events.splice(0)).toEqual(['before-quit'])
  await person.quit()
  expect(events.splice(0)).toEqual(['before-quit', 'close'])
  await person.quit()
  expect(events.splice(0)).toEqual(['before-quit', 'close', 'closed', 'will-quit'])
  expect(window.isDestroyed()).toBe(true)
  expect(() => window.show()).toThrow('Object has been destroyed')
  app.exit()
  await exited
})

it('closes at any moment', async () => {
  const starting = start(await aFolder())
  const window = new starting.BrowserWindow()
  const loading = window.loadURL('tavraapp://app/')
  await starting.close()
  await expect(loading).rejects.toThrow()
  // What the app was about to do when a test failed.
  await expect(new starting.BrowserWindow().loadURL('tavraapp://app/')).rejects.toThrow('The app has ended.')

  const hanging = start(await aFolder())
  await new hanging.BrowserWindow({ title: 'Vault' }).loadURL('tavraapp://app/')
  const page = await hanging.page('Vault')
  // This loop never returns, so the page can't help with its own closing. The evaluation fails
  // when the page ends, which is expected.
  page.evaluate('for (;;);').catch(() => {})
  await hanging.close()
  expect(page.isClosed()).toBe(true)
})

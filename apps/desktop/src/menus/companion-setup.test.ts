/*
 * Runs the companion set-up against the real installer, in a home directory made for the test, and
 * then uses what it has installed. The runtime is a fake that collects the messages a person would
 * read. The first test follows the whole way from browser manifest and agent script to an open
 * vault; the others cover an installed Shield and a failed installer.
 */
import { execFile } from 'node:child_process'
import { readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { programArguments } from '@orvane-tavra/mcp-native-host'
import { expect, it, onTestFinished, vi } from 'vitest'
import { loadNativeHostConfig } from '../../../mcp-native-host/src/config/load-config.ts'
import { aHome } from '../../../mcp-native-host/test/a-home.ts'
import { serveOpenVault, WITH_PATIENCE } from '../../../mcp-native-host/test/an-open-vault.ts'
import { freePort } from '../../../server/test/free-port.ts'
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts'
import { createCompanionSetup } from './companion-setup.ts'

const EXTENSION = 'a'.repeat(32)

async function run(program: string, ...args: string[]) {
  const running = promisify(execFile)(program, args)
  // A program that reads its input to the end would otherwise keep waiting, and the promise with
  // it.
  running.child.stdin?.end()
  return running
}

function aSetup(status = async () => ({ installed: false })) {
  const messages: string[] = []
  const runtime = {
    app: { isPackaged: false },
    dialog: { showMessageBox: async ({ message }: { message: string }) => messages.push(message) },
  } as unknown as DesktopRuntime
  const setUp = createCompanionSetup({ runtime, window: () => null, environment: process.env, status })
  return { setUp, messages }
}

it('connects browsers and AI apps through this program, and keeps what the owner has added', async () => {
  const home = await aHome()
  const port = await freePort()
  // What the owner has added. The set-up later passes none of these options, so finding them
  // afterwards shows that the installer has kept them.
  const options = [`--port=${port}`, '--add-client=my-agent', `--extension-id=${EXTENSION}`]
  await run(process.execPath, ...programArguments('install-host'), ...options)

  // A status that fails counts as "not installed", so the set-up goes on.
  const { setUp, messages } = aSetup(() => Promise.reject(new Error('there is no Shield')))
  // The second call finds the first still running and returns without a message, which is why one
  // is expected and not two.
  await Promise.all([setUp(), setUp()])
  expect(messages).toEqual(['Browser companion registered.'])

  const scripts = join(home, '.orvane-tavra/native-host')
  const names = await readdir(scripts)
  expect(names).toContain('orvane-tavra-agent-my-agent-headers')
  for (const name of names) {
    // Without it, the desktop app would open another window in place of the script.
    expect(await readFile(join(scripts, name), 'utf8'), name).toContain('\nexport ELECTRON_RUN_AS_NODE=1\n')
  }

  const manifest = join(home, '.config/google-chrome/NativeMessagingHosts/com.orvane.tavra.mcp.json')
  const { path, allowed_origins } = JSON.parse(await readFile(manifest, 'utf8'))
  const origin = `chrome-extension://${EXTENSION}/`
  expect(allowed_origins).toContain(origin)
  // Starts the host as a browser does: the path from its manifest, with the extension's origin as
  // argument.
  expect((await run(path, origin)).stderr).toContain(`listening on http://127.0.0.1:${port}/mcp`)

  // Programs started from here on inherit this, since `run` passes no environment of its own.
  vi.stubEnv('NODE_OPTIONS', WITH_PATIENCE)
  onTestFinished(() => void vi.unstubAllEnvs())
  await serveOpenVault(await loadNativeHostConfig(join(home, '.orvane-tavra/mcp.json')))
  const bearer = await readFile(join(home, '.orvane-tavra/mcp-authorization-my-agent.txt'), 'utf8')
  const headers = await run(join(scripts, 'orvane-tavra-agent-my-agent-headers'))
  expect(JSON.parse(headers.stdout)).toEqual({ Authorization: bearer.trim() })

  const doctor = join(import.meta.dirname, '../../../mcp-native-host/bin/doctor.ts')
  expect((await run(process.execPath, doctor)).stdout).toContain('Everything is connected.')
})

it('leaves the browsers to Agent Shield where that is installed', async () => {
  const home = await aHome()
  const { setUp, messages } = aSetup(async () => ({ installed: true }))
  await setUp()
  expect(messages).toEqual(['Agent Shield is installed.'])
  // Shield is asked before the installer starts, so not even a folder has been made.
  expect(await readdir(home)).toEqual([])
})

it('says when the set-up has failed, and can be asked again', async () => {
  const reported = vi.spyOn(console, 'error').mockReturnValue()
  const obstacle = join(await aHome(), '.orvane-tavra')
  // The installer can't create anything below a file, and fails with ENOTDIR. Its error output is
  // part of the message of `execFile`'s error, which the set-up wraps and reports.
  await writeFile(obstacle, 'a file in the place of the folder')
  const { setUp, messages } = aSetup()
  await setUp()
  expect(messages).toEqual(['Browser companion setup failed.'])
  expect(reported).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('ENOTDIR'))

  await rm(obstacle)
  // Works because the mark for a running set-up is cleared after a failure too.
  await setUp()
  expect(messages).toEqual(['Browser companion setup failed.', 'Browser companion registered.'])
})

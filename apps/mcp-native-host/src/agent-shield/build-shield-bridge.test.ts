/*
 * Builds the bridge programs into a temporary payload and then uses them from there, so an import
 * left outside a bundle would fail when the program starts. The digests in `release.json` are
 * checked first. After that the worker and the adapter carry one profile call between an app and a
 * browser, and the shutdown program runs on an empty home.
 */
import { execFile } from 'node:child_process'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, it } from 'vitest'
import { aFolder } from '../../../../packages/local-agents/test/a-folder.ts'
import { changedShieldBridgeFiles } from '../../../desktop/packaging/shield-payload.ts'
import { aShieldedApp, aShieldHost } from '../../test/a-shield-host.ts'

const AGENT = 'agent-0000000000000001'
const PROGRAM = join(import.meta.dirname, '../../bin/build-shield-bridge.ts')
const run = promisify(execFile)

it('builds files that run where there are no packages, and that a release can ship', async () => {
  const payload = await aFolder()
  // The digest of `gone.mjs` stands for a file that the build doesn't make. It must be gone
  // afterwards, since the digests are replaced as a whole, while `version` stays.
  await writeFile(join(payload, 'release.json'), '{"version":"1.2.3","bridgeBundleSha256":{"gone.mjs":"a"}}')
  await run(process.execPath, [PROGRAM, payload])
  const release = JSON.parse(await readFile(join(payload, 'release.json'), 'utf8'))
  const files = ['isolated-owner-worker.mjs', 'shield-mcp-agent.mjs', 'shield-compat-shutdown.mjs']
  expect(release.version).toBe('1.2.3')
  expect(Object.keys(release.bridgeBundleSha256)).toEqual(files)
  expect(await changedShieldBridgeFiles(payload)).toEqual([])

  const [worker, adapter, shutdown] = files.map((file) => join(payload, 'bridge', file))
  const folder = await aFolder()
  await mkdir(join(folder, AGENT))
  const browser = await aShieldHost(folder, [AGENT], worker!)
  const app = await aShieldedApp(folder, AGENT, adapter)
  // Not awaited yet, since the call can't end before the browser has answered.
  const profile = app.call('tavra_profile')
  await browser.answers({ id: 'account-1', name: 'Ada' })
  expect(await profile).toMatchObject({ id: 'account-1' })

  const { stdout } = await run(process.execPath, [shutdown!, `--home=${await aFolder()}`])
  expect(JSON.parse(stdout)).toMatchObject({ ok: true })
})

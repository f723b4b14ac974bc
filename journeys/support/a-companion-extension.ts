/**
 * A small extension in a real Chromium, in the place of the companion. The browser starts the installed native host for it.
 * It passes each message on to the test, which holds the open vault and answers.
 */
import { generateKeyPairSync } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { chromium } from 'playwright'
import { extensionIdFromKey } from '../../apps/mcp-native-host/src/install/extension-ids.ts'
import { findChromium } from '../../scripts/chromium.js'

interface BridgeMessage {
  kind: string
  [more: string]: unknown
}

/** Writes the extension into the home folder. Its id follows from its key, so the installer can be told before it runs. */
export async function writeExtension(home: string) {
  const { publicKey } = generateKeyPairSync('rsa', { modulusLength: 2048 })
  const key = publicKey.export({ type: 'spki', format: 'der' }).toString('base64')
  const folder = join(home, 'companion')
  const manifest = {
    manifest_version: 3,
    name: 'Companion',
    version: '1',
    key,
    permissions: ['nativeMessaging'],
    host_permissions: ['http://127.0.0.1/*'],
    background: { service_worker: 'worker.js' },
  }
  await mkdir(folder)
  await writeFile(join(folder, 'manifest.json'), JSON.stringify(manifest))
  return { id: extensionIdFromKey(key), folder }
}

/**
 * Starts the browser with the extension. `answer` gets each message of the native host, and returns what the extension says
 * to it.
 */
export async function startBrowserWithExtension(
  home: string,
  { folder }: { folder: string },
  greeting: BridgeMessage,
  answer: (message: BridgeMessage) => Promise<object | null>,
) {
  const relay = createServer(async (request, response) => {
    response.end(JSON.stringify(await answer(JSON.parse(await text(request)))))
  }).listen(0, '127.0.0.1')
  await once(relay, 'listening')
  const worker = `
    const port = chrome.runtime.connectNative('com.orvane.tavra.mcp')
    port.onMessage.addListener(async (message) => {
      const body = JSON.stringify(message)
      const answered = await fetch('http://127.0.0.1:${(relay.address() as AddressInfo).port}', { method: 'POST', body })
      const answer = await answered.json()
      if (answer) port.postMessage(answer)
    })
    port.postMessage(${JSON.stringify(greeting)})`
  await writeFile(join(folder, 'worker.js'), worker)

  const context = await chromium.launchPersistentContext(join(home, '.config/chromium'), {
    executablePath: findChromium(),
    // Playwright's own headless mode knows no extensions.
    headless: false,
    args: ['--headless=new', '--no-sandbox', `--load-extension=${folder}`, `--disable-extensions-except=${folder}`],
    ignoreDefaultArgs: ['--disable-extensions'],
    env: { ...process.env, HOME: home },
  })
  context.setDefaultTimeout(30_000)

  async function close() {
    await context.close()
    relay.closeAllConnections()
    relay.close()
  }
  return { context, close }
}

/*
 * Builds the two window scripts with the real bundler and runs them outside Electron, with a
 * played `electron` module. `run` returns what the script exposed and shows both directions:
 * `answer` gets what the page asks through `invoke`, `sent` collects one-way messages, and `tell`
 * plays a message from the main process. The bundles are built once before the cases, while a run
 * gets its own emitter, so listeners of one case don't hear the messages of another.
 */
import { EventEmitter } from 'node:events'
import type { DesktopBridge, UnlockBridge } from '@orvane-tavra/desktop-bridge'
import { beforeAll, expect, it, vi } from 'vitest'
import type { BridgeScript } from './bridge-script-path.ts'
import { bundleBridgeScript } from './bundle-bridge-script.ts'

const TOKEN = 'a1'.repeat(32)
const scripts = new Map<BridgeScript, string>()

beforeAll(async () => {
  for (const name of ['vault-bridge', 'unlock-bridge'] as const) scripts.set(name, await bundleBridgeScript(name))
})

/** Runs the built script as a sandboxed window does: as a classic script that can require only `electron`. */
function run<Bridge>(
  name: BridgeScript,
  answer: (channel: string, ...args: unknown[]) => unknown = () => null,
  args: string[] = [],
) {
  const sent: unknown[][] = []
  const ipcRenderer = Object.assign(new EventEmitter(), {
    send: (...message: unknown[]) => void sent.push(message),
    async invoke(channel: string, ...args: unknown[]) {
      try {
        return await answer(channel, ...args)
      } catch (error) {
        // Worded as Electron does it, since `callMain` cuts off exactly this beginning.
        throw new Error(`Error invoking remote method '${channel}': ${error}`)
      }
    },
  })
  const exposed: unknown[] = []
  // `exposeInMainWorld` takes a key and an object, so one call leaves `exposed` with those two in
  // this order.
  const contextBridge = { exposeInMainWorld: (...object: unknown[]) => exposed.push(...object) }
  const require = (module: string) => (module === 'electron' ? { contextBridge, ipcRenderer } : undefined)
  const process = { platform: 'linux', argv: ['electron', `--tavra-desktop-token=${TOKEN}`, ...args] }
  // The parameters hide the real `require` and `process` from the script. There is no `exports`,
  // so a script that exported something would fail here.
  new Function('require', 'process', scripts.get(name)!)(require, process)
  const [key, bridge] = exposed
  return {
    key,
    bridge: bridge as Bridge,
    sent,
    tell: (...message: [string, unknown?]) => ipcRenderer.emit(message[0], {}, message[1]),
  }
}

it('offers the page of each window its object', async () => {
  const asked = vi.fn(() => 'answer')
  const vault = run<DesktopBridge>('vault-bridge', asked)
  expect(vault.key).toBe('orvaneTavraDesktop')
  expect(vault.bridge.apiUrl).toBe('tavraapp://app')
  expect(await vault.bridge.setServerChoice({ mode: 'local' })).toBe('answer')
  // The channel of this one has no `keys-` in it, unlike that of its neighbour `setCap`.
  await vault.bridge.keys.signOut()
  await vault.bridge.keys.setCap('id', 5)
  await vault.bridge.shieldGateway.previewConfig('codex', 'openai')
  await vault.bridge.shield.connect('codex')

  const unlock = run<UnlockBridge>('unlock-bridge', asked)
  expect(unlock.key).toBe('tavraUnlock')
  await unlock.bridge.command('completeSecondFactor', { code: '1' })
  unlock.bridge.cancel()
  // `cancel` waits for no answer and goes through `send`, so `asked` doesn't hear of it.
  expect(unlock.sent).toEqual([['tavra-desktop-unlock-cancel']])
  expect(asked.mock.calls).toEqual([
    ['tavra-desktop-set-server', { mode: 'local' }],
    ['tavra-desktop-signout'],
    ['tavra-desktop-keys-setCap', 'id', 5],
    ['tavra-desktop-shieldgw-previewConfig', 'codex', 'openai'],
    ['tavra-desktop-shield-connect', 'codex'],
    ['tavra-desktop-unlock-command', 'completeSecondFactor', { code: '1' }],
  ])
})

it('offers the browser for agents only where the main process has it', async () => {
  const asked = vi.fn()
  const on = run<DesktopBridge>('vault-bridge', asked, ['--tavra-agent-browser']).bridge.shieldGateway
  await on.answerBrowser!('request', 'approved')
  expect(asked.mock.calls).toEqual([['tavra-desktop-shieldgw-answerBrowser', 'request', 'approved']])
  const off = run<DesktopBridge>('vault-bridge').bridge.shieldGateway
  const added = Object.keys(on).filter((name) => !(name in off))
  expect(added).toEqual(['browserSessions', 'endBrowserSession', 'answerBrowser', 'createBrowserSession'])
})

// The class name is cut once, at the start: `RangeError: Too much: Error: 5` becomes `Too much:
// Error: 5`. `Note: ` stays, because the word before its colon doesn't end in `Error`.
it.each([
  ['an error', new Error('Enter a valid HTTPS server URL.'), 'Enter a valid HTTPS server URL.'],
  ['an error of another class', new RangeError('Too much: Error: 5'), 'Too much: Error: 5'],
  ['an error of Node', Object.assign(new TypeError('No.'), { name: 'TypeError [ERR_NO]' }), 'No.'],
  ['a bare text', 'Note: nothing is lost.', 'Note: nothing is lost.'],
])('hands the page the sentence of a refusal that was %s', async (_what, refusal, sentence) => {
  const { bridge } = run<DesktopBridge>('vault-bridge', () => Promise.reject(refusal))
  await expect(bridge.getServerChoice()).rejects.toEqual(new Error(sentence))
})

// A lock may fail by throwing at once or by a rejected promise. `await` inside `try` catches both,
// and then no answer is sent.
it.each<[string, () => unknown, boolean]>([
  ['has locked', () => {}, true],
  ['locks a moment later', () => Promise.resolve(), true],
  ['fails', () => JSON.parse('{'), false],
  ['fails a moment later', () => Promise.reject(new Error('busy')), false],
])('answers a lock request for a page that %s: %s', async (_what, lock, isAnswered) => {
  const report = vi.spyOn(console, 'error').mockReturnValue()
  const { bridge, sent, tell } = run<DesktopBridge>('vault-bridge')
  const callback = vi.fn(lock)
  const stop = bridge.onLock(callback)
  tell('tavra-desktop-lock', 'b2')
  // `lockPage` goes on in microtasks, which are done by the time `setImmediate` fires.
  await new Promise(setImmediate)
  // No arguments: the request id goes back to the main process but isn't shown to the page.
  expect(callback.mock.calls).toEqual([[]])
  expect(sent).toEqual(isAnswered ? [['tavra-desktop-locked', { token: TOKEN, requestId: 'b2' }]] : [])
  expect(report).toHaveBeenCalledTimes(isAnswered ? 0 : 1)

  stop()
  tell('tavra-desktop-lock', 'c3')
  expect(callback).toHaveBeenCalledOnce()
  report.mockRestore()
})

it('asks for waiting links once somebody can open them', () => {
  const { bridge, sent, tell } = run<DesktopBridge>('vault-bridge')
  // Without a function there is no listener and no ready message, since nobody could open a link
  // that came now. What comes back can still be called.
  bridge.onDeepLink(null as unknown as () => void)()
  expect(sent).toEqual([])

  const callback = vi.fn()
  const stop = bridge.onDeepLink(callback)
  expect(sent).toEqual([['tavra-desktop-renderer-ready']])
  tell('tavra-desktop-deep-link', 'orvanetavra://open/item/a')
  stop()
  tell('tavra-desktop-deep-link', 'orvanetavra://open/item/b')
  expect(callback.mock.calls).toEqual([['orvanetavra://open/item/a']])
})

/*
 * Times two jobs of the agent browser and offers them as figures, each with a limit in
 * milliseconds. The first serves a long generated page from this machine, opens it in a Chromium
 * shell through a driver, and times only the snapshot. The second needs no browser: it runs the
 * redactor over an answer built in memory. Both repeat their job and return the median, so that
 * one slow turn doesn't decide the figure.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createChromiumShell } from '../apps/desktop/chromium-shell/chromium-shell.ts'
import { createEngineDriverFactory } from '../apps/desktop/src/agent-browser/driver/engine-driver.ts'
import { callPage } from '../apps/desktop/src/agent-browser/page/page-controller.ts'
import { createDigestRedactor, redactAnswer } from '../apps/desktop/src/agent-browser/redaction/digest-redactor.ts'
import { type Figure, median } from './compare.ts'

const TURNS = 7
const LINKS = 20_000

/** One link in a hundred can be seen, so that all of them have to be looked at. */
function aLongPage() {
  const links = Array.from({ length: LINKS }, (_, n) => {
    const isShown = n % 100 === 0
    return `<li${isShown ? '' : ' style="visibility: hidden"'}><a href="/items/${n}?from=list">Item ${n}</a> for sale`
  })
  return `<!doctype html><title>Shop</title><ul>${links.join('')}</ul>`
}

/** Returns in how many milliseconds an agent's first look at a page is answered. */
async function timeOfReading(): Promise<number> {
  const page = aLongPage()
  const server = createServer((_request, response) => response.setHeader('content-type', 'text/html').end(page))
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const folder = mkdtempSync(join(tmpdir(), 'bench-agent-browser-'))
  const shell = createChromiumShell({ home: folder, dataFolder: folder })
  try {
    const createDriver = createEngineDriverFactory({ engine: shell.runtime })
    const allowAll = { allowNavigation: () => true, allowRequest: () => true }
    const driver = await createDriver({ partition: 'bench', ...allowAll })
    const times: number[] = []
    for (let turn = 0; turn < TURNS; turn++) {
      // The clock starts once the navigation has resolved, so loading isn't counted. The turn in
      // the query gives each round a URL of its own.
      await driver.navigate(`http://127.0.0.1:${(server.address() as AddressInfo).port}/?${turn}`)
      const start = performance.now()
      const answer = await callPage(driver, 'snapshot', [])
      times.push(performance.now() - start)
      // A quick but wrong answer must not pass as a good time: 20,000 / 100 = 200 links are shown,
      // so exactly 200 elements and a truncated answer are expected.
      if (answer.error || !answer.truncated || answer.elements.length !== LINKS / 100) throw new Error('not read')
    }
    return median(times)
  } finally {
    // The shell goes first, since its home and data lie in the folder that is removed last.
    await shell.close()
    server.closeAllConnections()
    server.close()
    rmSync(folder, { recursive: true })
  }
}

/** Returns for how long the main process looks through the fullest answer for a password and two codes. */
async function timeOfHiding(): Promise<number> {
  // One sentence has 24 characters, so 1000 of them make 24,000, cut to 20,000. The number has a
  // hyphen here but is added below as 481553; the other two values don't occur.
  const text = 'Order 481-553 was sent. '.repeat(1000).slice(0, 20_000)
  const element = { id: 'e1', tag: 'a', label: text.slice(0, 120), href: `https://shop.example/${text.slice(0, 100)}` }
  const answer = { title: 'Orders', text, elements: Array(300).fill(element) }
  const redactor = createDigestRedactor()
  for (const typed of ['a long secret of the owner', '481553', '907214']) redactor.add(typed)
  const times = Array.from({ length: TURNS }, () => {
    const start = performance.now()
    redactAnswer(redactor, answer)
    return performance.now() - start
  })
  return median(times)
}

export const figures: Figure[] = [
  {
    name: 'agent browser: milliseconds in which a page of 20,000 links is read',
    limit: 500,
    measure: timeOfReading,
  },
  {
    name: 'agent browser: milliseconds for which hiding three typed values in a full page holds up the main process',
    limit: 50,
    measure: timeOfHiding,
  },
]

/*
 * Draws the access view from prepared snapshots, then checks what it says and what a click sends
 * to the gateway. showAccess builds the snapshot from the changes a test names, and returns the
 * setAccess mock to look at.
 */
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { ShieldSnapshot } from '../model/shield-snapshot.ts'
import { aGateway, aSnapshot, aTicket } from '../test/shield-records.ts'
import { ShieldAccessView } from './ShieldAccessView.tsx'

const master = page.getByRole('switch', { name: 'AI access' })

async function showAccess(changes: Partial<ShieldSnapshot>) {
  const setAccess = vi.fn(async () => true as const)
  // Stands in for the run of the shell: it awaits the action and drops the result.
  const run = async (action: () => Promise<unknown>) => void (await action())
  await render(<ShieldAccessView data={aSnapshot(changes)} gateway={aGateway(undefined, { setAccess })} run={run} />)
  return setAccess
}

it('turns AI access off for as long as the owner chooses', async () => {
  const setAccess = await showAccess({})
  await page.getByRole('radio', { name: 'For 1 hour' }).click()
  // Picking a duration only changes the state of the view; nothing is sent before the switch
  // itself is clicked.
  expect(setAccess).not.toHaveBeenCalled()
  await master.click()
  expect(setAccess).toHaveBeenCalledExactlyOnceWith(false, { keepOff: 'hour' })
})

const apps = [aTicket(), aTicket({ id: 'codex', app: 'codex' })]
const off = { on: true, accessOn: false } as const

// The first case has a chosen duration, so the warning names it and counts the refused calls. The
// second is locked without one and has null for apps, so it speaks of the lock and of "your apps".
it.each<[string, ShieldSnapshot['status'], ShieldSnapshot['apps'], string]>([
  [
    'the owner has turned it off',
    { ...off, accessKeepOff: 'hour', refusedSinceOff: 12 },
    apps,
    'AI access is off for the next hour, or until you quit tavra. Calls from OpenCode, Codex are refused. 12 refused since you turned it off.',
  ],
  [
    'the vault is locked',
    { ...off, locked: true, refusedSinceOff: 0 },
    null,
    'AI access is off while tavra is locked. Calls from your apps are refused. Each connected app has to be renewed after you unlock.',
  ],
])('says why no app can use keys when %s, and how to go on', async (_why, status, apps, warning) => {
  const setAccess = await showAccess({ status, apps })
  await expect.element(page.getByText(warning)).toBeVisible()
  await page.getByRole('button', { name: 'Turn AI access back on' }).click()
  // Turning access on sends a keepOff too, and any value is accepted here.
  expect(setAccess).toHaveBeenCalledExactlyOnceWith(true, expect.anything())
})

it('can’t be switched where no desktop app says how it stands', async () => {
  await showAccess({ available: false })
  await expect.element(master).toBeDisabled()
  await expect.element(page.getByText('—', { exact: true })).toBeVisible()
  // Not knowing is different from being off, so the warning must stay away.
  await expect.element(page.getByText(/AI access is off/)).not.toBeInTheDocument()
})

/*
 * Renders the whole Shield screen in a browser, opened at its list of apps, and checks which
 * buttons and notices the state of a ticket brings. `openApps` lays changes over a sample
 * snapshot. Its gateway only notes revokes and disconnects and changes no ticket, so the rows stay
 * usable for the clicks that follow.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { ShieldSnapshot } from '../model/shield-snapshot.ts'
import { ShieldScreen } from '../shell/ShieldScreen.tsx'
import { aGateway, aSnapshot, aTicket, at, DAY, NOW } from '../test/shield-records.ts'

/**
 * Exact, since a name would otherwise also match where it is only part of a longer one.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const heading = (name: string) => page.getByRole('heading', { name })
const LOCKED = { on: true, locked: true, accessOn: false }

/** Notes in order what the desktop app is asked to change. */
async function openApps(changes: Partial<ShieldSnapshot>) {
  // The test gets this same array, so it sees the calls that are added after `openApps` has
  // returned.
  const asked: string[][] = []
  const data = aSnapshot(changes)
  const note = (call: string) => async (id: string) => {
    asked.push([call, id])
    return true as const
  }
  // Answers the ticket page, which asks for this policy while a ticket is active.
  const flowPolicy = async () => ({ strict: false, allowedProviders: [], revision: 0 })
  const gateway = aGateway(data, { revoke: note('revoke'), disconnect: note('disconnect'), flowPolicy })
  await render(<ShieldScreen gateway={gateway} items={[]} now={NOW} initialData={data} initialView="apps" />)
  return asked
}

const codex = { id: 'codex', app: 'codex' }

// One ticket is active, one ended a day ago and one was revoked a day ago, so three sets of
// buttons show side by side.
it('offers for each app what its access allows', async () => {
  const asked = await openApps({
    apps: [
      aTicket({ warnings: [{ kind: 'env', name: 'OPENAI_API_KEY' }] }),
      aTicket({ ...codex, expiresAt: at(-DAY) }),
      aTicket({ id: 'orvane', app: 'orvane-code', revokedAt: at(-DAY) }),
    ],
  })
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent(
      'OpenCode can skip Shield. It has its own provider key, so it can send calls without going through tavra. Remove the OPENAI_API_KEY environment variable.',
    )
  // The gateway has to get the id of the ticket, `ticket-opencode`, and not the id of the app.
  await button('Revoke OpenCode').click()
  await button('Disconnect Codex').click()
  expect(asked).toEqual([
    ['revoke', 'ticket-opencode'],
    ['disconnect', 'codex'],
  ])
  // Renewing from the list asks the gateway for nothing yet: it opens the ticket, where the
  // renewal is done.
  await button('Renew Codex').click()
  await expect.element(heading("Codex's ticket")).toBeVisible()
  await button('Connected apps').click()
  await button('Reconnect Orvane Code').click()
  await expect.element(heading('Connect an AI app')).toBeVisible()
})

// Null stands for apps that can't be known while locked, which must not read as having none.
it.each([
  ['the apps that are known, and that each has to be renewed', [aTicket()], 'tavra is locked.'],
  ['nothing as empty that isn’t known', null, 'Unlock Tavra to see your apps'],
])('shows while locked %s', async (_what, apps, text) => {
  await openApps({ apps, status: LOCKED })
  await expect.element(page.getByText(text)).toBeVisible()
  await expect.element(button('Unlock Tavra')).toBeVisible()
  // One such note for each ticket, and none where the apps are unknown.
  expect(page.getByText('To renew after you unlock').elements()).toHaveLength(apps?.length ?? 0)
  expect(page.getByText('No AI apps connected yet').elements()).toEqual([])
})

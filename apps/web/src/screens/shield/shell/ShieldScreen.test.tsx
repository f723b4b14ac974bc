/*
 * Renders the whole Shield screen in a browser and checks what the owner sees, where the keyboard
 * stands and how often the gateway is asked. Each test gets a gateway from `aGateway`, with single
 * methods replaced where it needs a refusal, a slow answer or a count of calls. Without
 * `initialData` the screen begins with a reading; with it, that first one is left out. Tests about
 * time run on a fake clock and count calls of `status` as readings. The style sheets are loaded
 * because checks of sight and scrolling depend on the layout.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import type { ShieldStatus } from '@orvane-tavra/desktop-bridge'
import { afterEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { backHandlers } from '../../../ui/back-handlers.ts'
import { EMPTY_SHIELD_SNAPSHOT } from '../model/shield-snapshot.ts'
import { aGateway, aSnapshot, aTicket, at } from '../test/shield-records.ts'
import { ShieldScreen } from './ShieldScreen.tsx'

const tab = (name: string) => page.getByRole('tab', { name })
const button = (name: string) => page.getByRole('button', { name, exact: true })
const heading = (name: string) => page.getByRole('heading', { name, exact: true })
const alert = page.getByRole('alert')

/**
 * The `!` relies on the sample snapshot having a status unless a test gives another.
 */
const OPEN = aSnapshot().status!
const LOCKED: ShieldStatus = { on: true, locked: true, accessOn: false }

// A fake clock or a mocked `document.hidden` left behind would change how the next test reads.
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it('goes back the way the owner has come, and begins anew at a tab', async () => {
  const onBack = vi.fn()
  await render(<ShieldScreen gateway={aGateway()} items={[]} onBack={onBack} />)
  await button('See connected apps').click()
  await expect.element(heading('Connected apps')).toBeVisible()
  await expect.element(tab('Apps')).toHaveAttribute('aria-selected', 'true')
  await button('Connect an AI app').click()
  await expect.element(heading('Connect an AI app')).toBeVisible()
  await button('Back').click()
  await expect.element(heading('Connected apps')).toBeVisible()
  // The browser's own Back.
  backHandlers.get().at(-1)!()
  await expect.element(heading('Shield is on.')).toBeVisible()
  // Back at the first view there is no step left to undo, so the screen must not hold on to the
  // browser's Back.
  await expect.poll(backHandlers.get).toEqual([])
  // The screen's own steps come before `onBack`, which is used only when there are none.
  expect(onBack).not.toHaveBeenCalled()

  await button('See connected apps').click()
  // A tab opens its view without remembering the one before. So Back now leaves Shield through
  // `onBack` instead of returning to the connected apps.
  await tab('Keys').click()
  await expect.element(heading('API keys')).toBeVisible()
  await button('Back').click()
  expect(onBack).toHaveBeenCalledOnce()
})

it('has the tabs of agents elsewhere only where the desktop app offers them', async () => {
  const status: ShieldStatus = { ...OPEN, cloudTickets: true, agentBrowser: true }
  const data = aSnapshot({ status })
  // The tab depends on the method being there, not on what it answers.
  const createCloudTicket = () => Promise.reject(new Error())
  const browserSessions = async () => ({ on: true, sessions: [], requests: [], activity: [] })
  const names = () =>
    page
      .getByRole('tab')
      .elements()
      .map((element) => element.textContent)
  // The key is made of the method names and the changes, so each call with other arguments mounts
  // a new screen. A screen that stayed mounted could keep the data it began with.
  const show = (gateway: object, changes?: object) => (
    <ShieldScreen
      // Another one begins anew.
      key={JSON.stringify([Object.keys(gateway), changes])}
      gateway={aGateway(data, gateway)}
      items={[]}
      initialView="cloud"
      initialData={{ ...data, ...changes }}
    />
  )
  const { rerender } = await render(show({ createCloudTicket, browserSessions }))
  expect(names()).toEqual(['Status', 'Apps', 'Keys', 'Activity', 'Cloud', 'Browser'])
  await expect.element(heading('Cloud')).toBeVisible()
  // The status still has `agentBrowser` on, but the gateway lacks `browserSessions`. Both are
  // needed for the tab.
  await rerender(show({ createCloudTicket }))
  expect(names()).toEqual(['Status', 'Apps', 'Keys', 'Activity', 'Cloud'])
  // Now the other way round: the methods are there, but the status doesn't switch them on. The
  // open view is still "cloud", and it must show nothing rather than a view that isn't offered.
  await rerender(show({ createCloudTicket, browserSessions }, { status: OPEN }))
  expect(names()).toEqual(['Status', 'Apps', 'Keys', 'Activity'])
  expect(heading('Cloud').elements()).toEqual([])
})

it('goes through the tabs by keyboard, also from a view that belongs to none', async () => {
  await render(<ShieldScreen gateway={aGateway()} items={[]} />)
  // This view lights no tab, so the first tab has to be the one that the Tab key reaches.
  // Otherwise the keyboard would pass by all of them.
  await button('AI access On').click()
  await expect.element(heading('AI access')).toBeVisible()
  await userEvent.keyboard('{Tab}')
  await expect.element(tab('Status')).toHaveFocus()
  // Activity is the last tab here, since this status offers neither Cloud nor Browser.
  await userEvent.keyboard('{End}')
  await expect.element(tab('Activity')).toHaveAttribute('aria-selected', 'true')
  await userEvent.keyboard('{ArrowLeft}')
  await expect.element(heading('API keys')).toBeVisible()
})

it('keeps the keyboard in a view whose button has led to it', async () => {
  await render(<ShieldScreen gateway={aGateway()} items={[]} />)
  await button('See connected apps').click()
  // The pressed button goes away with its view, and the browser would drop the focus. The panel
  // takes it instead, and is read out by the label of the new view.
  await expect.element(page.getByRole('tabpanel', { name: 'Connected apps' })).toHaveFocus()
})

it('leads on from a refusal to where it can be mended', async () => {
  let status = LOCKED
  const refused = new Error('Unlock Tavra first.')
  const gateway = aGateway(undefined, {
    status: async () => status,
    setAccess: () => Promise.reject(refused),
    // Changes what the next `status` answers, so the lamp word turns to "On" only if the screen
    // reads again after unlocking.
    async unlock() {
      status = OPEN
      return true
    },
  })
  await render(<ShieldScreen gateway={gateway} items={[]} initialView="access" />)
  await button('Turn AI access back on').click()
  // Matches only the start, because the alert also contains the label of its button.
  await expect.element(alert).toMatchTextContent(/^Unlock Tavra first\./)
  await alert.getByRole('button', { name: 'Unlock Tavra' }).click()
  await expect.element(alert).not.toBeInTheDocument()
  await expect.element(button('AI access On')).toBeVisible()

  // `setAccess` rejects with this same error each time, so a new message is enough for a second
  // refusal. This one leads to the connect view although it was met under AI access, and moving
  // there dismisses it.
  refused.message = "That app's settings changed while Shield was writing. Try again."
  await page.getByRole('switch').click()
  await alert.getByRole('button', { name: 'Try again' }).click()
  await expect.element(heading('Connect an AI app')).toBeVisible()
  await expect.element(alert).not.toBeInTheDocument()
})

it('keeps the pressed button in sight when a refusal pushes it down', async () => {
  const { container } = await render(<ShieldScreen gateway={aGateway()} items={[]} initialView="apps" />)
  const pressed = button('Disconnect OpenCode')
  await expect.element(pressed).toBeVisible()
  // The button is the last thing that can be seen.
  container.style.height = `${pressed.element().getBoundingClientRect().bottom}px`
  // Makes the container scroll, so that the screen can bring the button back after the alert has
  // pushed it below the edge.
  container.style.overflow = 'auto'
  await pressed.click()
  await expect.element(alert).toBeVisible()
  await expect.element(pressed).toBeInViewport({ ratio: 1 })
})

it('says nothing of how Shield stands until it has read that', async () => {
  const status = vi.fn<() => Promise<ShieldStatus>>()
  // The first reading stays open until the test rejects it; later ones answer `OPEN`. Until then
  // there is no snapshot, and the access button has its name without a word for on or off.
  const slow = Promise.withResolvers<never>()
  status.mockReturnValueOnce(slow.promise).mockResolvedValue(OPEN)
  await render(<ShieldScreen gateway={aGateway(undefined, { status })} items={[]} />)
  await expect.element(page.getByText('Loading…')).toBeVisible()
  await expect.element(button('AI access')).toBeVisible()

  slow.reject(new Error("Shield couldn't do that."))
  await expect.element(alert).toMatchTextContent(/^Shield couldn't do that\./)
  expect(page.getByText(/^Shield is/).elements()).toEqual([])
  // The sentence matches no route, so the button leads to the status view. That is already open,
  // but opening it while a notice stands also reads again.
  await alert.getByRole('button').click()
  await expect.element(heading('Shield is on.')).toBeVisible()
})

it('shows what was read last, whichever answer comes first', async () => {
  const first = Promise.withResolvers<ShieldStatus>()
  const status = vi.fn(async () => OPEN).mockReturnValueOnce(first.promise)
  const apps = vi.fn(async () => [])
  const gateway = aGateway(undefined, { status, apps, unlock: async () => true })
  await render(<ShieldScreen gateway={gateway} items={[]} initialData={aSnapshot({ status: LOCKED })} />)
  // The initial data spares the first reading, so this event starts one, which hangs on `first`.
  // Unlocking then starts a later one that overtakes it.
  document.dispatchEvent(new Event('visibilitychange'))
  await button('Unlock Tavra').click()
  await expect.element(heading('Shield is on.')).toBeVisible()
  const reads = apps.mock.calls.length
  first.resolve(LOCKED)
  // The late reading asks for the apps once it has its status. A further call therefore shows that
  // the old answer has come in, and the timeout below lets the rest of it settle.
  await expect.poll(() => apps.mock.calls.length).toBeGreaterThan(reads)
  await new Promise((resolve) => setTimeout(resolve))
  // At once: the next reading would put it right.
  expect(heading('Shield is on.').elements()).toHaveLength(1)
})

it('names no other place when the desktop app answers what can’t be shown', async () => {
  // The gateway is available but the snapshot is not, which tells this case from a browser without
  // the desktop app.
  await render(<ShieldScreen gateway={aGateway()} items={[]} initialData={EMPTY_SHIELD_SNAPSHOT} />)
  await expect.element(page.getByText("tavra can't show how Shield stands.")).toBeVisible()
  await expect.element(page.getByText('Shield works in the desktop app.')).not.toBeInTheDocument()
})

it('says in a browser where Shield works, and asks nobody', async () => {
  vi.useFakeTimers()
  const status = vi.fn(async () => OPEN)
  const onNotNow = vi.fn()
  const gateway = aGateway(undefined, { available: false, status })
  await render(<ShieldScreen gateway={gateway} items={[]} onNotNow={onNotNow} />)
  await expect.element(page.getByText('Shield works in the desktop app.')).toBeVisible()
  await expect.element(button('AI access —')).toBeVisible()
  expect(document.querySelector('.lamp')).toBeNull()
  const tabs = page.getByRole('tab').elements()
  // Of the tabs, only Status can be shown without an answer of the desktop app.
  expect(tabs.map(({ textContent }) => textContent)).toEqual(['Status'])
  await vi.advanceTimersByTimeAsync(60_000)
  expect(status).not.toHaveBeenCalled()

  await button('What Shield does').click()
  // The view that turns Shield on has no tabs, only the access label.
  await expect.element(tab('Status')).not.toBeInTheDocument()
  await expect.element(button('Turn on Shield')).toBeDisabled()
  await button('Not now').click()
  expect(onNotNow).toHaveBeenCalledOnce()
})

it('reads again every 15 seconds while it is in sight, one reading after the other', async () => {
  vi.useFakeTimers()
  const isHidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(false)
  const turnTo = (hidden: boolean) => {
    isHidden.mockReturnValue(hidden)
    document.dispatchEvent(new Event('visibilitychange'))
  }
  const status = vi.fn(async () => OPEN)
  const { unmount } = await render(<ShieldScreen gateway={aGateway(undefined, { status })} items={[]} />)
  // Lets the time pass and gives the count of all readings so far, not just of the new ones.
  const readings = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms)
    return status.mock.calls.length
  }
  // One reading at the start and none by 14,999 ms; the next millisecond completes the 15 seconds
  // and brings the second.
  expect(await readings(14_999)).toBe(1)
  expect(await readings(1)).toBe(2)

  turnTo(true)
  expect(await readings(60_000)).toBe(2)
  turnTo(false)
  // Coming back into sight reads at once, without waiting for the interval.
  expect(await readings(0)).toBe(3)

  const slow = Promise.withResolvers<never>()
  status.mockReturnValueOnce(slow.promise)
  // The fourth reading hangs. Neither the event nor another minute may start a fifth beside it.
  expect(await readings(15_000)).toBe(4)
  turnTo(false)
  expect(await readings(60_000)).toBe(4)
  slow.reject(new Error("Shield's local records aren't available. Restart Tavra."))
  // A failed reading must not end the series: the next one follows 15 seconds later.
  expect(await readings(15_000)).toBe(5)

  await unmount()
  expect(await readings(60_000)).toBe(5)
})

it('reads more often while an app waits for the owner, and counts the seconds', async () => {
  vi.useFakeTimers({ now: Date.parse(at(0)) })
  const request = { id: 'r', kind: 'ask', app: 'codex', provider: 'openai', spentToday: 0 } as const
  const pending = [{ ...request, expiresAt: at(271_000), dailyCap: aTicket().dailyCap }]
  const status = vi.fn(async () => OPEN)
  await render(<ShieldScreen gateway={aGateway(aSnapshot({ pending }), { status })} items={[]} />)
  await vi.advanceTimersByTimeAsync(5_000)
  expect(status).toHaveBeenCalledTimes(2)
  // The request ends 271 seconds after the start. Five have passed, so 266 are left, which is
  // 4:26.
  await expect.element(page.getByText('Waiting for you · 4:26')).toBeVisible()
})

it('says nothing but what is wrong while Shield can’t work, and shows it again once it can', async () => {
  const problem = "Shield's local records aren't available. Restart Tavra."
  const status = vi.fn(async (): Promise<ShieldStatus> => ({ on: false, problem }))
  await render(<ShieldScreen gateway={aGateway(undefined, { status })} items={[]} />)
  // The sentence and the button's label are neighbours in the markup, so their texts join without
  // a space.
  await expect.element(alert).toHaveTextContent(`${problem}Check again`)
  expect(page.getByText('Shield is off.').elements()).toEqual([])
  await tab('Apps').click()
  // Moving on dismisses the notice, so the screen reads again to learn whether the problem is
  // still there. That makes two calls with the first reading.
  expect(status).toHaveBeenCalledTimes(2)
  await expect.element(alert).toHaveTextContent(`${problem}Check again`)
  status.mockResolvedValue(OPEN)
  await button('Check again').click()
  await expect.element(heading('Shield is on.')).toBeVisible()
  expect(alert.elements()).toEqual([])
})

it('lets the owner stop all apps although the list of them is damaged', async () => {
  const problem = "Shield's local records aren't available. Restart Tavra."
  const status = async () => ({ ...OPEN, problem })
  const setAccess = vi.fn(async () => true as const)
  await render(<ShieldScreen gateway={aGateway(undefined, { status, setAccess })} items={[]} />)
  await expect.element(alert).toHaveTextContent(`${problem}Check again`)
  expect(page.getByText('Shield is on.').elements()).toEqual([])
  // A problem hides every view but this one, so that the switch stays within reach.
  await button('AI access On').click()
  await page.getByRole('switch').click()
  expect(setAccess).toHaveBeenCalledWith(false, { keepOff: 'manual' })
  // A successful action clears the notice, but the status still has its problem, which must be
  // said again.
  await expect.element(alert).toHaveTextContent(`${problem}Check again`)
})

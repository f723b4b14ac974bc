/*
 * Drives the shell in a real browser through `Vault`, a wrapper that owns the state AppShell takes
 * as props: open place, filter, query, theme and what is unfolded. The tests click, hover, press
 * keys or dispatch touch events. They then read the result from the `place` paragraph, from the
 * focus and the accessible names, or from the shared `calls` spy, which records callbacks that
 * change no state in the wrapper.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../components.css'
import { type DecryptedItem, searchDecryptedItems } from '@orvane-tavra/web-core'
import { useEffect, useState } from 'react'
import { beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ALL_ITEMS, type ListFilter, PANELS, type PanelId } from '../../lib/places.ts'
import { AppShell } from './AppShell.tsx'
import type { PaletteAction } from './palette/palette-actions.ts'

const calls = vi.fn()
// Stubbed globals, session storage and the root font size belong to the page and outlive a render,
// so one test's desktop stub, agents tab or doubled letters would otherwise reach the next.
beforeEach(() => {
  calls.mockClear()
  vi.unstubAllGlobals()
  sessionStorage.clear()
  document.documentElement.style.fontSize = ''
})

/**
 * The title doubles as the record id, so a test can recognise an opened item by its title in the
 * `place` paragraph.
 */
const items = ['GitHub', 'Harbour Credit Union', 'Northline Rail'].map((title) => ({
  record: { id: title },
  payload: { type: 'login', title },
})) as DecryptedItem[]

/**
 * One action names a panel and the other names none. With the health panel missing, `Security` has
 * to vanish from the palette while `Sync now` stays.
 */
const actions: PaletteAction[] = [
  { label: 'Security', go: true, panel: PANELS.health, run: () => calls('security') },
  { label: 'Sync now', run: () => calls('sync') },
]

interface VaultProps {
  panels?: readonly PanelId[]
  attentionCount?: number
  approvals?: number
}

/** The shell around a vault that remembers which place is open. */
function Vault({ panels = Object.values(PANELS), attentionCount = 0, approvals = 0 }: VaultProps) {
  const [openId, setOpenId] = useState<string | null>(null)
  const [filter, setFilter] = useState<ListFilter>(ALL_ITEMS)
  const [query, setQuery] = useState('')
  const [dark, setDark] = useState(true)
  const [paletteOpen, setPaletteOpen] = useState(false)
  const [collectionsOpen, setCollectionsOpen] = useState(false)
  useEffect(() => {
    // The listener is registered once, so it toggles through the updater function; reading
    // `paletteOpen` here would keep seeing the value of the first render.
    const toggleWithKey = ({ ctrlKey, key }: KeyboardEvent) => ctrlKey && key === 'k' && setPaletteOpen((open) => !open)
    window.addEventListener('keydown', toggleWithKey)
    return () => window.removeEventListener('keydown', toggleWithKey)
  }, [])

  return (
    <AppShell
      panels={new Set(panels)}
      sidebar={{
        prefs: { dockPosition: 'left' },
        counts: { 'All items': 24, Logins: 15 },
        filter,
        selectedId: openId,
        collections: [{ name: 'Work', count: 4 }],
        collectionsOpen,
        onToggleCollections: () => setCollectionsOpen(!collectionsOpen),
        onFilter(next) {
          setFilter(next)
          // An open id takes precedence over the filter in the `place` paragraph, so without this
          // reset a newly chosen filter would not show.
          setOpenId(null)
        },
        onOpen: setOpenId,
        onShare: () => calls('share'),
        approvals,
        shares: 0,
      }}
      topbar={{
        query,
        onQuery: setQuery,
        onNew: () => calls('new'),
        attentionCount,
        profile: {
          accountName: 'maya@example.org',
          dark,
          onNavigate: setOpenId,
          onToggleTheme: () => setDark(!dark),
          onLock: () => calls('lock'),
        },
      }}
      palette={{
        open: paletteOpen,
        show: () => setPaletteOpen(true),
        close: () => setPaletteOpen(false),
        items,
        search: searchDecryptedItems,
        actions,
        onOpenItem: setOpenId,
      }}
      toast=""
    >
      <p data-testid="place">{openId ?? JSON.stringify(filter)}</p>
    </AppShell>
  )
}

/**
 * Names match by substring unless `exact` is set, so a short name could also find a longer one
 * that contains it.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const entry = (name: string) => page.getByRole('menuitem', { name, exact: true })
const place = () => page.getByTestId('place')
const itemTypes = () => page.getByRole('group', { name: 'Item types' })

it('goes to a section first and opens its flyout when it is already there', async () => {
  await render(<Vault />)
  // The wrapper starts on the items. The test leaves them first, so that the next press on `Items
  // view` is a change of section and not a second press.
  await button('Agents view').click()
  await expect.element(place()).toHaveTextContent('__agents__')

  await button('Items view').click()
  await expect.element(place()).toHaveTextContent(JSON.stringify(ALL_ITEMS))
  expect(itemTypes().query()).toBeNull()

  await button('Items view').click()
  await itemTypes().getByRole('button', { name: 'Collections' }).click()
  await button('Work collection').click()
  await expect.element(place()).toHaveTextContent('{"type":null,"collection":"Work"}')
  expect(itemTypes().query()).toBeNull()
})

it('shows on the robot how many agents wait', async () => {
  const { rerender } = await render(<Vault approvals={2} />)
  await expect.element(button('Agents view')).toHaveTextContent('2 waiting')
  // The count is a description and not part of the name, so the exact name `Agents view` still
  // finds the button while agents wait.
  await expect.element(button('Agents view')).toHaveAccessibleDescription('2 waiting')
  await rerender(<Vault approvals={0} />)
  await expect.element(button('Agents view')).toHaveTextContent('')
})

it('opens a flyout under the mouse and closes it when the mouse leaves', async () => {
  await render(<Vault approvals={2} />)
  await button('Agents view').hover()
  await expect.element(page.getByRole('group', { name: 'Agents sections' })).toHaveTextContent('Agent list Approvals 2')
  await button('Items view').hover()
  await itemTypes().getByRole('button', { name: 'Logins 15' }).hover()
  // Counts the groups of the whole page: the agents flyout must be gone, while the items flyout
  // stays open with the pointer on one of its rows.
  expect(page.getByRole('group').all()).toHaveLength(1)
  await place().hover()
  await expect.element(itemTypes()).not.toBeInTheDocument()
})

it('reaches the rows of a flyout with the keyboard, and keeps the focus when it closes', async () => {
  // With just the settings panel, `Items view` is the one section button left, so a single Tab
  // from the profile menu lands on it.
  await render(<Vault panels={[PANELS.settings]} />)
  button('Profile menu').element().focus()
  await userEvent.keyboard('{Tab}')
  await expect.element(button('Items view')).toHaveFocus()
  // Two steps from the section button reach the Logins row, with no press needed to open the
  // flyout first.
  await userEvent.keyboard('{Tab}{Tab}{Enter}')
  await expect.element(place()).toHaveTextContent('{"type":"login","collection":null}')
  // The row that had the focus disappears with the flyout, so the focus has to return to the
  // section button or it would be lost.
  await expect.element(button('Items view')).toHaveFocus()
  expect(itemTypes().query()).toBeNull()

  await userEvent.keyboard('{Enter}{Tab}{Escape}')
  await expect.element(button('Items view')).toHaveFocus()
  expect(itemTypes().query()).toBeNull()
})

it('opens a flyout for a finger only with the second press', async () => {
  await render(<Vault />)
  // Sends the pointer events of a finger by hand, because a click from the test driver also moves
  // the mouse over the button, and that hover would open the flyout.
  const tap = async (name: string) => {
    const touch = { bubbles: true, pointerType: 'touch' }
    const element = button(name).element() as HTMLElement
    element.dispatchEvent(new PointerEvent('pointerover', touch))
    element.dispatchEvent(new PointerEvent('pointerdown', touch))
    element.dispatchEvent(new PointerEvent('pointerout', touch))
    element.click()
  }
  await tap('Vaults view')
  await expect.element(place()).toHaveTextContent('__vaults__')
  // The tap included a `pointerover`, so an absent group proves that a touch does not count as
  // hovering.
  expect(page.getByRole('group').query()).toBeNull()
  await tap('Vaults view')
  await button('Share vault').click()
  expect(calls).toHaveBeenCalledWith('share')
})

it('tells the agents screen which of its sections to show', async () => {
  const heard = vi.fn()
  window.addEventListener('ot:agents-tab', (event) => heard((event as CustomEvent).detail), { once: true })
  await render(<Vault />)
  await button('Agents view').hover()
  await button('Approvals').click()
  await expect.element(place()).toHaveTextContent('__agents__')
  // The choice is expected in two places: an event reaches just those who already listen, while
  // the stored value can still be read by a screen that mounts later.
  expect(sessionStorage.getItem('ot.agents.tab')).toBe('approvals')
  expect(heard).toHaveBeenCalledWith('approvals')
})

it('leads nowhere that the vault cannot show', async () => {
  await render(<Vault panels={[PANELS.settings]} attentionCount={2} />)
  expect(page.getByRole('navigation').getByRole('button').all()).toHaveLength(1)
  expect(button('New item').query()).toBeNull()
  // The count is 2, yet no chip appears, because the health panel is not in the set.
  expect(page.getByText('need attention').query()).toBeNull()

  await button('Profile menu').click()
  await expect.element(entry('Settings')).toBeVisible()
  // Compares the whole list in order, so an extra entry fails as well. `Lock vaultCtrl L` is the
  // label and its shortcut, run together by `textContent`.
  expect(
    page
      .getByRole('menuitem')
      .elements()
      .map(({ textContent }) => textContent),
  ).toEqual(['Get the extension', 'Download app', 'Settings', 'Lock vaultCtrl L'])
  // Escape closes the profile menu before the shortcut opens the palette. `{Control>}` holds the
  // key down until `{/Control}`.
  await userEvent.keyboard('{Escape}{Control>}k{/Control}')
  expect(
    page
      .getByRole('option')
      .elements()
      .map(({ textContent }) => textContent),
  ).toContainEqual(expect.stringContaining('Sync now'))
  expect(page.getByRole('option', { name: 'Security' }).query()).toBeNull()
})

it.each([
  [0, null, 'Security, no issues'],
  [1, 'Show 1 login that needs attention', 'Security, 1 login needs attention'],
  [3, 'Show 3 logins that need attention', 'Security, 3 logins need attention'],
])('says how many logins need attention: %i', async (attentionCount, chip, security) => {
  await render(<Vault attentionCount={attentionCount} />)
  // The visible text says `need` for one login too, as in `1 need attention`; the accessible name
  // is what follows the number.
  if (chip) await expect.element(button(chip)).toHaveTextContent(`${attentionCount} need attention`)
  else expect(page.getByText('need attention').query()).toBeNull()
  await button('Profile menu').click()
  await entry(security).click()
  await expect.element(place()).toHaveTextContent('__security__')
})

it('moves through the profile menu with the arrow keys and gives the focus back', async () => {
  await render(<Vault />)
  await button('Profile menu').click()
  await expect.element(entry('Profile & account')).toHaveFocus()
  // The focus starts on the first entry, so going up wraps round to the last.
  await userEvent.keyboard('{ArrowUp}')
  await expect.element(entry('Lock vault')).toHaveFocus()
  await userEvent.keyboard('{ArrowUp}{Enter}')
  const darkMode = page.getByRole('menuitemcheckbox', { name: 'Dark mode' })
  // `dark` starts as true, so one Enter unchecks the box, and the menu stays open for the arrow
  // keys that follow.
  await expect.element(darkMode).not.toBeChecked()
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Escape}')
  expect(page.getByRole('menu').query()).toBeNull()
  await expect.element(button('Profile menu')).toHaveFocus()
})

it('gives the focus back to the brand when a dialog from its menu closes', async () => {
  await render(<Vault />)
  await button('Profile menu').click()
  await entry('Get the browser extension').click()
  await expect.element(button('Close extension dialog')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(button('Profile menu')).toHaveFocus()
})

it('finds items and actions with the keyboard alone', async () => {
  await render(<Vault />)
  await userEvent.keyboard('{Control>}k{/Control}')
  const field = page.getByRole('combobox', { name: 'Search or jump to' })
  await expect.element(field).toHaveFocus()
  // The focus stays in the field while the arrows move the highlight, so the active option is
  // found through the id in `aria-activedescendant`.
  const active = () => document.getElementById(field.element().getAttribute('aria-activedescendant')!)?.textContent

  await userEvent.keyboard('{ArrowUp}')
  expect(active()).toContain('Security')
  // Presses the key nine times, more than the five entries handed to the palette, so this also
  // covers reaching the end of the list.
  await userEvent.keyboard('{ArrowDown>9/}')
  expect(active()).toContain('Northline Rail')
  await field.fill('no such thing')
  await expect.element(page.getByText('No matches on this device.')).toBeVisible()
  // Enter without a match must leave the palette open, since the next step types into the same
  // field.
  await userEvent.keyboard('{Enter}')
  await field.fill('har')
  // No arrow key is pressed after typing, so the first match has to become active by itself.
  expect(active()).toContain('Harbour Credit Union')
  await userEvent.keyboard('{Enter}')
  await expect.element(place()).toHaveTextContent('Harbour Credit Union')
  expect(page.getByRole('dialog').query()).toBeNull()
})

it('gives the focus from the palette back to its button, or else to the search field', async () => {
  await render(<Vault />)
  // Opened by the shortcut, the palette has no button to return to, so the search field gets the
  // focus.
  await userEvent.keyboard('{Control>}k{/Control}{Escape}')
  await expect.element(page.getByRole('searchbox', { name: 'Search vault' })).toHaveFocus()
  await button('Open command palette').click()
  await userEvent.keyboard('{Escape}')
  await expect.element(button('Open command palette')).toHaveFocus()
})

it('clears the search and stays in its field', async () => {
  await render(<Vault />)
  const field = page.getByRole('searchbox', { name: 'Search vault' })
  await field.fill('github')
  await button('Clear search').click()
  await expect.element(field).toHaveValue('')
  // Clicking the button takes the focus away from the field, so the shell has to put it back.
  await expect.element(field).toHaveFocus()
})

it('keeps the button for a new item on a phone with letters of twice the size', async () => {
  // Twice the usual browser default of 16px, set before rendering. The ratio of 1 below demands
  // the whole button in view, not a part of it.
  document.documentElement.style.fontSize = '32px'
  await render(<Vault attentionCount={12} />)
  await expect.element(button('New item')).toBeInViewport({ ratio: 1 })
})

it('offers no app to download inside the desktop app', async () => {
  // An empty object is enough, so the presence of this global is what marks the desktop app.
  vi.stubGlobal('orvaneTavraDesktop', {})
  await render(<Vault />)
  await button('Profile menu').click()
  await expect.element(entry('Get the browser extension')).toBeVisible()
  // The wait for the other entry comes first; otherwise this check could pass merely because the
  // menu was not open yet.
  expect(entry('Download app').query()).toBeNull()
})

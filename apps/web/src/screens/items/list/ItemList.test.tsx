/*
 * Runs the item list in a real browser, because the tests depend on real layout, scrolling and
 * focus; the stylesheets are loaded for the same reason. `Column` puts the list into a shell of
 * fixed height and keeps the open item, so that a selection comes back to the list as a prop. Rows
 * are found by their accessible name, which joins title and subtitle: "Login 1 Login" is the first
 * generated item.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import type { DecryptedItem, ItemPayload } from '@orvane-tavra/web-core'
import { type ComponentProps, useState } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ALL_ITEMS, PANELS } from '../../../lib/places.ts'
import { ItemList } from './ItemList.tsx'

const anItem = (id: string, payload: ItemPayload) => ({ record: { id }, payload }) as DecryptedItem
/**
 * Numbered from 1, so that the number in a title equals the row's `aria-posinset`.
 */
const many = Array.from({ length: 10_000 }, (_, index) =>
  anItem(`item-${index + 1}`, { type: 'login', title: `Login ${index + 1}` }),
)

/** The column as in the open vault. It remembers which item is open. */
function Column(props: Partial<ComponentProps<typeof ItemList>>) {
  // A test can replace any prop but `onOpen`, which comes after the spread and always lands here.
  const [openId, setOpenId] = useState<string | null>(null)
  return (
    <div className="shell" style={{ height: 600 }}>
      <header />
      <div className="browse">
        <ItemList
          items={many}
          selectedId={openId}
          filter={ALL_ITEMS}
          query=""
          onCreate={() => {}}
          {...props}
          onOpen={setOpenId}
        />
      </div>
    </div>
  )
}

/**
 * Exact, because "GitHub maya Conflict" would otherwise also match the longer name of the same row
 * with its age.
 */
const row = (name: string) => page.getByRole('option', { name, exact: true })
/**
 * The labelled section around the listbox, which is the element that scrolls.
 */
const column = () => page.getByRole('region').element()
/**
 * Should be one: Tab enters the list at a single row, and the arrow keys do the rest.
 */
const rowsInTabOrder = () => document.querySelectorAll('[role=option][tabindex="0"]').length

// Puts back the patched DOM methods and the root font size, which would otherwise leak into the
// next test.
afterEach(() => {
  vi.restoreAllMocks()
  document.documentElement.style.fontSize = ''
})

it('leads the keyboard through all rows of a long list, though it draws only a few of them', async () => {
  await render(<Column banner={<p>Above the rows</p>} />)
  expect(document.querySelectorAll('[role=option]').length).toBeLessThan(100)
  await userEvent.tab()
  await expect.element(row('Login 1 Login')).toHaveFocus()

  // Each step starts where the last one ended. The second finds no row below the last and stays
  // there.
  for (const [key, name] of [
    ['{End}', 'Login 10000 Login'],
    ['{ArrowDown}', 'Login 10000 Login'],
    ['{ArrowUp}', 'Login 9999 Login'],
    ['{Home}', 'Login 1 Login'],
    ['{ArrowDown}', 'Login 2 Login'],
  ] as const) {
    await userEvent.keyboard(key)
    await expect.element(row(name)).toHaveFocus()
    // Slightly less than the whole row, which leaves room for fractions of a pixel at the edge.
    await expect.element(row(name)).toBeInViewport({ ratio: 0.95 })
    await expect.element(row(name)).toHaveAttribute('aria-selected', 'true')
    expect(rowsInTabOrder()).toBe(1)
  }
  // Both numbers count the whole list, not the few rows in the document.
  await expect.element(row('Login 2 Login')).toHaveAttribute('aria-posinset', '2')
  await expect.element(row('Login 2 Login')).toHaveAttribute('aria-setsize', '10000')
})

it('fills the view wherever it is scrolled to, and never takes the row with the focus away', async () => {
  // Half as large again as the usual 16px, so that the row arithmetic has to hold for another text
  // size as well.
  document.documentElement.style.fontSize = '24px'
  await render(<Column />)
  await row('Login 3 Login').click()
  // Half the height of 10,000 rows lies near row 5000.
  column().scrollTop = column().scrollHeight / 2
  await expect.element(row('Login 5000 Login')).toBeInViewport()
  // Row 3 is far out of view by now, but it stays in the document as the last one focused.
  await expect.element(row('Login 3 Login')).toHaveFocus()

  column().scrollTop = column().scrollHeight
  await expect.element(row('Login 10000 Login')).toBeInViewport({ ratio: 0.95 })
  // The key counts from the focused row 3, not from what is in view, so it leads back up to row 4.
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(row('Login 4 Login')).toBeInViewport({ ratio: 0.95 })
})

it('stays where it is scrolled to in Safari, which cuts the position while rows are exchanged', async () => {
  // Runs the real method and then asks for a size, which forces a layout after every single
  // change. If the rows were too short in total at any moment in between, the browser would cut
  // `scrollTop` there.
  function lookAtHeightAfter<Name extends 'removeChild' | 'insertBefore' | 'setAttribute'>(name: Name) {
    const change = Element.prototype[name] as (...values: unknown[]) => unknown
    vi.spyOn(Element.prototype, name).mockImplementation(function (this: Element, ...values: unknown[]) {
      const result = change.apply(this, values)
      document.querySelector('section')?.getBoundingClientRect()
      return result
    } as never)
  }
  lookAtHeightAfter('removeChild')
  lookAtHeightAfter('insertBefore')
  lookAtHeightAfter('setAttribute')
  await render(<Column items={many.slice(0, 90)} />)
  // Chromium would mend the position by itself.
  ;(column() as HTMLElement).style.setProperty('overflow-anchor', 'none')
  // The largest `scrollTop` that the column can have.
  const end = column().scrollHeight - column().clientHeight
  // A step is larger than the shell's 600 pixels, so the rows in view are exchanged each time.
  for (let top = 0; top < end; top += 700) {
    column().scrollTop = top
    // Waits for a frame, so that the scroll event can be handled before the position is read.
    await new Promise(requestAnimationFrame)
    expect(column().scrollTop).toBe(top)
  }
  await row('Login 90 Login').click()
  await userEvent.keyboard('{Home}{End}')
  await expect.element(row('Login 90 Login')).toBeInViewport({ ratio: 0.95 })
})

it('begins at its top when something is searched for, with what was found', async () => {
  const banner = <p style={{ height: 600 }}>Above the rows</p>
  const { rerender } = await render(<Column banner={banner} />)
  // The banner takes 600 of these pixels, and row 150 comes into view.
  column().scrollTop = 9000
  await expect.element(row('Login 150 Login')).toBeInViewport()
  // The items stay the same, so it is the new title and query that reset the position. The search
  // also moves the tall banner below the rows, without which row 1 would be out of view.
  await rerender(<Column query="login" title="Search results" banner={banner} />)
  await expect.element(row('Login 1 Login')).toBeInViewport({ ratio: 0.95 })
})

it('says more of each item with calm mode off, and shows its code among the one-time codes', async () => {
  const updatedAt = new Date(Date.now() - 3 * 86_400_000).toISOString()
  const items = [
    anItem('a', {
      type: 'login',
      title: 'GitHub',
      username: 'maya',
      totpSecret: 'GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ',
      collection: 'Work',
      conflictOf: 'gone',
      updatedAt,
    }),
    anItem('b', { type: 'login', title: 'Harbour', totpSecret: 'nonsense!' }),
  ]
  const { rerender } = await render(<Column items={items} />)
  await expect.element(row('GitHub maya Conflict')).toBeVisible()
  await rerender(<Column items={items} calm={false} />)
  await expect.element(row('GitHub maya Conflict 3d ago')).toBeVisible()
  // A pattern, since the digits depend on the time. The seconds left aren't part of the name.
  await rerender(<Column items={items} filter={{ ...ALL_ITEMS, codes: true }} />)
  await expect.element(page.getByRole('option', { name: /^GitHub maya One-time code \d{6} Conflict$/ })).toBeVisible()
  await expect.element(row('Harbour Login Invalid one-time code')).toBeVisible()
})

it.each([
  ['a type', { type: 'identity', collection: null }, 'New identity', 'identity'],
  ['one-time codes', { ...ALL_ITEMS, codes: true }, 'Add a one-time code', 'one_time_code'],
] as const)(
  'leads from an empty list of %s to the first item, but not from a search',
  async (_case, filter, name, type) => {
    const onCreate = vi.fn()
    const { rerender } = await render(<Column items={[]} filter={filter} onCreate={onCreate} />)
    await page.getByRole('button', { name }).click()
    expect(onCreate).toHaveBeenCalledExactlyOnceWith(PANELS.newItem, type)
    // Still no items, but now with a query: the button must go.
    await rerender(<Column items={[]} filter={filter} query="x" />)
    await expect.element(page.getByRole('button', { name })).not.toBeInTheDocument()
  },
)

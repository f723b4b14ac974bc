/*
 * Draws the activity view from prepared calls and renders it again with other props, as happens
 * when new data arrives. Activity fills in the rest, so each test names only what it is about, and
 * NOW keeps the times fixed.
 */
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { CloudPart } from '../model/shield-snapshot.ts'
import { aCall, aCloudTicket, aSnapshot, at, MINUTE, NOW } from '../test/shield-records.ts'
import { ShieldActivityView } from './ShieldActivityView.tsx'

/**
 * The header counts as a row too: two calls make three rows, and the first call is at index 1.
 */
const rows = page.getByRole('row')
const choice = (name: string) => page.getByRole('radio', { name, exact: true })

/**
 * A default replaces only undefined, so a null activity reaches the view as null.
 */
function Activity({
  activity = [aCall()] as ReturnType<typeof aSnapshot>['activity'],
  cloud = { apps: [], activity: [] } as CloudPart,
  unlock = vi.fn(),
}) {
  return <ShieldActivityView data={aSnapshot({ activity })} {...{ cloud, unlock }} now={NOW} go={vi.fn()} />
}

it('shows the calls of one app, and all calls again when that app’s have left the log', async () => {
  const { rerender } = await render(<Activity activity={[aCall({ app: 'codex' }), aCall()]} />)
  await choice('Codex').click()
  await expect.element(rows.nth(1)).toMatchTextContent('Codex')
  expect(rows.elements()).toHaveLength(2)

  // No Codex call is left, so the choice has to fall back to all by itself.
  await rerender(<Activity activity={[aCall(), aCall()]} />)
  await expect.element(choice('All')).toBeChecked()
  expect(rows.elements()).toHaveLength(3)
})

it('doesn’t say that there was no call while it can’t know', async () => {
  const unlock = vi.fn()
  await render(<Activity activity={null} unlock={unlock} />)
  await expect.element(page.getByText(/Nothing has gone through|No AI calls yet/)).not.toBeInTheDocument()
  await page.getByRole('button', { name: 'Unlock Tavra' }).click()
  expect(unlock).toHaveBeenCalledOnce()
})

it('says where the calls of agents elsewhere are, as soon as there is one', async () => {
  const { rerender } = await render(<Activity activity={[]} />)
  const note = page.getByText(/Calls made with cloud tickets are under Cloud/)
  expect(note.elements()).toEqual([])
  await rerender(<Activity activity={[]} cloud={{ apps: [aCloudTicket()], activity: [] }} />)
  await expect.element(note).toBeVisible()
})

it('draws a long log in parts, and leaves what it has drawn when a new call comes', async () => {
  // The calls run from 200 to 81 minutes before NOW, oldest first.
  const activity = Array.from({ length: 120 }, (_, index) => aCall({ time: at((index - 200) * MINUTE) }))
  const { rerender } = await render(<Activity activity={activity} />)
  // That is the header and the first 50 calls, which leaves 70 of the 120.
  expect(rows.elements()).toHaveLength(51)
  await page.getByRole('button', { name: 'Show more (70 left)' }).click()
  const [, newest] = rows.elements()

  // Each call is copied, so a row can only be kept because its values are equal. The new call
  // takes index 1, and the row that was newest must be the very same element at index 2.
  await rerender(<Activity activity={[...activity.map((call) => ({ ...call })), aCall()]} />)
  expect(rows.elements()[2]).toBe(newest)
})

/*
 * Renders the security panel in a real browser and checks, through the names of its buttons, what
 * it says about a login and which callback a click reaches. The first test moves one rendered
 * panel from a login with its own password to one that shares its password with another; the
 * second opens a conflict copy.
 */
import { type DecryptedItem, type ItemPayload, loadPasswordStrength } from '@orvane-tavra/web-core'
import { beforeAll, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ItemSecurityPanel } from './ItemSecurityPanel.tsx'

const aLogin = (id: string, payload: ItemPayload) =>
  ({ record: { id, vaultId: 'personal' }, payload: { type: 'login', ...payload } }) as DecryptedItem

// Loaded up front, with a minute to finish, because the panel has no row for a good password while
// its strength is still pending.
beforeAll(() => loadPasswordStrength(), 60_000)

const STRONG = 'vY7#kq!Rz2pW-tram-lantern'
const good = aLogin('good', { password: STRONG, totpSecret: 'GEZDGNBVGY3TQOJQ', url: 'https://a.example' })
const reused = aLogin('reused', { password: `${STRONG}-1` })
/**
 * `reused` and `twin` share one password, while `good` has one that no other item has.
 */
const items = [good, reused, aLogin('twin', { password: `${STRONG}-1` })]

it('judges the open login among all others, and opens the place where it can be improved', async () => {
  const [onOpen, onOpenTotp] = [vi.fn(), vi.fn()]
  const panel = (item: DecryptedItem) => (
    <ItemSecurityPanel items={items} item={item} onOpen={onOpen} onOpenTotp={onOpenTotp} />
  )
  const { rerender } = await render(panel(good))
  await expect.element(page.getByRole('button', { name: /^Strong password/ })).toBeVisible()
  await expect.element(page.getByText('All good')).toBeVisible()
  await page.getByRole('button', { name: /^Two-factor authentication Enabled/ }).click()
  expect(onOpen).toHaveBeenCalledOnce()

  // The other record id gives the card a new key, so it mounts afresh here.
  await rerender(panel(reused))
  await expect.element(page.getByRole('button', { name: /^Reused password/ })).toBeVisible()
  await expect.element(page.getByText('Check')).toBeVisible()
  await page.getByRole('button', { name: /^Two-factor authentication Not set up/ }).click()
  expect(onOpenTotp).toHaveBeenCalledOnce()
})

it("judges a conflict copy, and doesn't call its password reused because its source has it too", async () => {
  const copy = aLogin('copy', { password: '1234', conflictOf: 'source' })
  // The copy itself isn't listed: `usePasswordState` adds the open item, so it is judged all the
  // same.
  const listed = [aLogin('source', { password: '1234' })]
  await render(<ItemSecurityPanel items={listed} item={copy} onOpen={() => {}} onOpenTotp={() => {}} />)
  await expect.element(page.getByRole('button', { name: /^Weak password · Short password/ })).toBeVisible()
})

/*
 * Renders the mark and the item tiles in a real browser and checks what is visible and what
 * assistive technology is told. The stylesheet import matters: without it both theme pictures
 * would show.
 */
import { afterEach, expect, it } from 'vitest'
import { render } from 'vitest-browser-react'
import { BrandTile, Orb } from './index.ts'
import './tokens.css'

// The theme sits on the document element, outside the rendered component, so it would otherwise
// carry over into the next test.
afterEach(() => {
  delete document.documentElement.dataset.theme
})

it.each(['light', 'dark'])('the mark has one picture in the %s theme', async (theme) => {
  document.documentElement.dataset.theme = theme
  const { container, getByRole } = await render(<Orb />)
  const shown = [...container.querySelectorAll('img')].filter((picture) => picture.checkVisibility())
  expect(shown.map((picture) => picture.className)).toEqual([`mark-on-${theme}`])
  await expect.element(getByRole('img', { name: 'orvane tavra' })).toBeVisible()
})

it('the mark without a label is never read out', async () => {
  const { getByRole } = await render(<Orb label="" />)
  expect(getByRole('img').elements()).toEqual([])
})

// The last column is the fill of the letter tile's `rect`; mosaics and glyph tiles have none,
// hence null. The title "  jar" is trimmed before its first letter is taken, which gives "J".
it.each([
  ['a login', { type: 'login', title: 'Papermill' }, '', null],
  ['an identity', { type: 'identity' }, '◎', null],
  ['another type', { type: 'future', title: '  jar' }, 'J', '#6A5CF5'],
  ['a blank title', { title: '  ' }, '?', '#2D5BE3'],
  ['no payload', null, '?', '#2D5BE3'],
])('the tile of %s is decoration', async (_case, payload, text, colour) => {
  const { container } = await render(<BrandTile payload={payload} size="large" />)
  const tile = container.firstElementChild!
  expect(tile.getAttribute('aria-hidden')).toBe('true')
  expect(tile.textContent).toBe(text)
  expect(tile.querySelector('rect')?.getAttribute('fill') ?? null).toBe(colour)
})

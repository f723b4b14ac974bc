/*
 * Fixes the text a login's mosaic is drawn from and the exact drawing for known texts. The
 * expected cells are literal values, since a changed drawing would give people a different picture
 * for the same login.
 */
import { expect, it } from 'vitest'
import { mosaicFor, mosaicKey } from './mosaic.ts'

it.each([
  ['an address without a scheme', { url: 'GitHub.com/login' }, 'github.com'],
  ['an address with another scheme', { url: 'FTP://Files.Example:21/' }, 'files.example'],
  ['one leading www. of two', { url: 'https://www.www.example.org' }, 'www.example.org'],
  ['no address', { title: '  Beach House ' }, 'beach house'],
  ['an address that is none', { url: 'https://', title: 'Router' }, 'router'],
  ['values of other types', { url: 7 as never, title: ['x'] as never }, '0.0.0.7'],
  ['nothing', {}, '?'],
])('names a login by %s', (_case, payload, key) => {
  expect(mosaicKey(payload)).toBe(key)
})

it('draws every text as it has always been drawn', () => {
  const [yellow, orange] = ['#FAF038', '#FFB37A']
  expect(mosaicFor('abc')).toEqual({
    main: yellow,
    accent: orange,
    cells: [
      [1, 0, yellow],
      [3, 0, yellow],
      [2, 0, yellow],
      [2, 1, yellow],
      [2, 2, yellow],
      [0, 3, yellow],
      [4, 3, yellow],
      [1, 3, yellow],
      [3, 3, yellow],
      [0, 4, orange],
      [4, 4, orange],
    ],
  })
  expect(mosaicFor(7)).toEqual(mosaicFor('7'))
})

// This text colours fewer than four cells by chance, so the middle column's rows 1 to 3 are filled
// in.
it('never draws a tile that looks empty', () => {
  const { main, cells } = mosaicFor('site1389.example')
  expect(cells).toEqual([
    [2, 1, main],
    [2, 2, main],
    [2, 3, main],
  ])
})

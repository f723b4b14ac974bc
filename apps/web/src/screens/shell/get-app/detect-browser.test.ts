/*
 * Checks the order in which `detectBrowser` weighs its hints. Each row holds the expected kind, a
 * phrase for the test's title and the hints.
 */
import { expect, it } from 'vitest'
import { type BrowserHints, detectBrowser } from './detect-browser.ts'

/**
 * Names Safari as well as Chrome, and the rows for Edge, Opera and Vivaldi append their own token
 * to it, so an earlier rule has to win.
 */
const CHROME = 'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/126.0.0.0 Safari/537.36'
const SAFARI = 'Mozilla/5.0 (Macintosh) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/17.4 Safari/605.1.15'
/**
 * The wanted brand comes second, so a check of the first entry alone would fail.
 */
const brand = (name: string) => ({ brands: [{ brand: 'Not/A)Brand' }, { brand: name }] })

it.each<[string, string, BrowserHints]>([
  ['brave', 'whatever its user agent says', { userAgent: `${CHROME} Edg/126.0.0.0`, brave: {} }],
  ['edge', 'which also names Chrome', { userAgent: `${CHROME} Edg/126.0.0.0` }],
  ['edge', 'by its brand alone', { userAgent: CHROME, userAgentData: brand('Microsoft Edge') }],
  ['opera', 'which also names Chrome', { userAgent: `${CHROME} OPR/112.0.0.0` }],
  ['vivaldi', 'which also names Chrome', { userAgent: `${CHROME} Vivaldi/6.8` }],
  ['firefox', 'on a computer', { userAgent: 'Mozilla/5.0 (X11; Linux x86_64; rv:127.0) Gecko/20100101 Firefox/127.0' }],
  ['other', 'which names Firefox but is none', { userAgent: 'Gecko/20100101 Firefox/60.0 Seamonkey/2.53' }],
  ['chrome', 'by its brand alone', { userAgentData: brand('Google Chrome') }],
  ['chrome', 'which also names Safari', { userAgent: CHROME }],
  ['safari', 'which names nobody else', { userAgent: SAFARI }],
  ['other', 'which says nothing', {}],
])('finds %s, %s', (kind, _how, navigator) => {
  // No `document` is passed, so the check for Arc is skipped.
  expect(detectBrowser(navigator)).toBe(kind)
})

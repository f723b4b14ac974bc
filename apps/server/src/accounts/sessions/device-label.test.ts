/*
 * Checks the label made from a user agent, mostly with strings that match several patterns, so
 * that the order of the pattern lists decides the result.
 */
import { expect, it } from 'vitest'
import { deviceLabelFromUserAgent } from './device-label.ts'

const IPHONE =
  'Mozilla/5.0 (iPhone; CPU iPhone OS 18_1 like Mac OS X) AppleWebKit/605.1.15 Version/18.1 Mobile Safari/604.1'
const ANDROID = 'Mozilla/5.0 (Linux; Android 15; Pixel 9) AppleWebKit/537.36 Chrome/131.0.0.0 Mobile Safari/537.36'
/**
 * Names Chrome and Safari as well as Edge. The extension and desktop rows reuse it to show that
 * the own apps win over any browser.
 */
const EDGE = 'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 Chrome/131.0.0.0 Safari/537.36 Edg/131.0'

// "Microsoft" contains "cros", so its row guards the word boundaries of the ChromeOS pattern. In
// the row with 512 spaces the iPhone's string starts just past the part that is read, so nothing
// is recognised.
it.each([
  ['Safari on iPhone', IPHONE],
  ['Chrome on Android', ANDROID],
  ['Edge on Windows', EDGE],
  ['Firefox on macOS', 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10.15; rv:133.0) Gecko/20100101 Firefox/133.0'],
  ['Chrome on ChromeOS', 'Mozilla/5.0 (X11; CrOS x86_64 14541.0.0) AppleWebKit/537.36 Chrome/131.0.0.0 Safari/537.36'],
  ['Browser on macOS', 'Microsoft Something/16 (Macintosh)'],
  ['Browser on Linux', 'Something/1.0 (X11; Linux x86_64)'],
  ['Tavra extension', `${EDGE} Orvane Tavra Extension/1.0`],
  ['Tavra desktop', `orvane-tavra/desktop ${EDGE}`],
  ['Tavra desktop', 'Mozilla/5.0 (Macintosh) AppleWebKit/537.36 Chrome/130.0.0.0 Electron/33.0.0 Safari/537.36'],
  ['Unknown device', 'curl/8.5.0'],
  ['Unknown device', `${' '.repeat(512)}${IPHONE}`],
  ['Unknown device', undefined],
])('%s for %j', (label, userAgent) => {
  expect(deviceLabelFromUserAgent(userAgent)).toBe(label)
})

export const UNKNOWN_DEVICE = 'Unknown device'

const READ_CHARACTERS = 512

const OWN_APPS: readonly [RegExp, string][] = [
  [/orvane[ -]?tavra[ /-]?extension/i, 'Tavra extension'],
  [/orvane[ -]?tavra[ /-]?desktop|electron\//i, 'Tavra desktop'],
]

/** The first match counts: an iPad may also call itself a Macintosh, and Android is a Linux. */
const DEVICES: readonly [RegExp, string][] = [
  [/iphone/i, 'iPhone'],
  [/ipad/i, 'iPad'],
  [/android/i, 'Android'],
  [/windows/i, 'Windows'],
  // A word of its own, since "Microsoft" holds these letters too.
  [/\bcros\b/i, 'ChromeOS'],
  [/macintosh|mac os x/i, 'macOS'],
  [/linux/i, 'Linux'],
]

/** The first match counts: nearly every browser also names the ones that came before it. */
const BROWSERS: readonly [RegExp, string][] = [
  [/edg\/|edge\/|edga\/|edgios\//i, 'Edge'],
  [/fxios\/|firefox\//i, 'Firefox'],
  [/crios\/|chrome\//i, 'Chrome'],
  [/safari\//i, 'Safari'],
]

/** A few words by which people recognise a session in their list. */
export function deviceLabelFromUserAgent(userAgent: unknown): string {
  if (typeof userAgent !== 'string') return UNKNOWN_DEVICE
  const read = userAgent.slice(0, READ_CHARACTERS)
  const nameIn = (names: readonly [RegExp, string][]) => names.find(([pattern]) => pattern.test(read))?.[1]

  const ownApp = nameIn(OWN_APPS)
  if (ownApp) return ownApp
  const device = nameIn(DEVICES)
  const browser = nameIn(BROWSERS)
  if (browser && device) return `${browser} on ${device}`
  if (device) return `Browser on ${device}`
  return browser ?? UNKNOWN_DEVICE
}

export const BROWSER_NAMES = {
  chrome: 'Chrome',
  edge: 'Microsoft Edge',
  brave: 'Brave',
  vivaldi: 'Vivaldi',
  opera: 'Opera',
  arc: 'Arc',
  firefox: 'Firefox',
  safari: 'Safari',
  other: 'your browser',
} as const

export type BrowserKind = keyof typeof BROWSER_NAMES

/** What browsers say of themselves. Only some browsers have the last two fields. */
export interface BrowserHints {
  userAgent?: string
  brave?: unknown
  userAgentData?: { brands?: readonly { brand: string }[] }
}

/** Most browsers also name the ones that they descend from, so the order decides. */
export function detectBrowser(navigator: BrowserHints, document?: Document): BrowserKind {
  const { userAgent = '', userAgentData } = navigator
  const names = (text: string) => userAgent.includes(text)
  const isBrand = (name: string) => userAgentData?.brands?.some(({ brand }) => brand === name)

  if (navigator.brave) return 'brave'
  if (names('Edg/') || isBrand('Microsoft Edge')) return 'edge'
  if (names('OPR/') || isBrand('Opera')) return 'opera'
  if (names('Vivaldi') || isBrand('Vivaldi')) return 'vivaldi'
  if (document && getComputedStyle(document.documentElement).getPropertyValue('--arc-palette-title')) return 'arc'
  if (names('Firefox/') && !names('Seamonkey')) return 'firefox'
  if (isBrand('Google Chrome')) return 'chrome'
  if (names('Safari/') && !names('Chrome/') && !names('Chromium/')) return 'safari'
  if (names('Chrome/')) return 'chrome'
  return 'other'
}

// An iPhone also calls itself a Mac, and every browser but Firefox calls itself Safari, so the order counts.
const PLATFORMS: readonly [RegExp, string][] = [
  [/iPhone|iPad/, 'iOS'],
  [/Android/, 'Android'],
  [/Macintosh|Mac OS X/, 'macOS'],
  [/Windows/, 'Windows'],
  [/Linux/, 'Linux'],
]

const BROWSERS: readonly [RegExp, string][] = [
  [/Edg\//, 'Edge'],
  [/Firefox\//, 'Firefox'],
  [/Chrome\//, 'Chrome'],
  [/Safari\//, 'Safari'],
]

/** "macOS · Safari" */
export function deviceLabel(userAgent = navigator.userAgent): string {
  const nameIn = (names: typeof PLATFORMS) => names.find(([sign]) => sign.test(userAgent))?.[1]
  return [nameIn(PLATFORMS), nameIn(BROWSERS)].filter(Boolean).join(' · ') || 'Web browser'
}

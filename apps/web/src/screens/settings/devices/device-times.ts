const AGE_UNITS = [
  [31_536_000, 'year'],
  [2_592_000, 'month'],
  [86_400, 'day'],
  [3600, 'hour'],
  [60, 'minute'],
] as const

/** "2 hours ago". A clock that is ahead of the server's and a time that can't be read say "just now". */
export function lastActive(time: string, now = Date.now()): string {
  const seconds = (now - Date.parse(time)) / 1000
  const unit = AGE_UNITS.find(([length]) => seconds >= length)
  if (!unit) return 'just now'
  const [length, name] = unit
  const count = Math.floor(seconds / length)
  return `${count} ${name}${count === 1 ? '' : 's'} ago`
}

/** "4 Aug 2025", as the browser's language writes it. */
export function signedInDate(time: string): string {
  const date = new Date(time)
  if (Number.isNaN(date.getTime())) return 'Unknown'
  return date.toLocaleDateString(undefined, { day: 'numeric', month: 'short', year: 'numeric' })
}

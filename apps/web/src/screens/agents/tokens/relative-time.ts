/** Returns, for example, "in 29 days" or "2 hours ago", and an empty text for a time that can't be read. */
export function relativeTime(time: string | null | undefined, now: number): string {
  const ms = Date.parse(time ?? '') - now
  if (Number.isNaN(ms)) return ''
  const phrase = phraseOf(Math.round(Math.abs(ms) / 60_000))
  return ms >= 0 ? `in ${phrase}` : `${phrase} ago`
}

function phraseOf(minutes: number): string {
  if (minutes === 0) return 'under a minute'
  if (minutes < 60) return `${minutes} min`
  const [count, unit] = minutes < 1440 ? [Math.round(minutes / 60), 'hour'] : [Math.round(minutes / 1440), 'day']
  return `${count} ${unit}${count === 1 ? '' : 's'}`
}

const parts = { day: 'numeric', month: 'short', hour: 'numeric', minute: '2-digit' } as const
const thisYear = new Intl.DateTimeFormat('en-AU', parts)
const otherYear = new Intl.DateTimeFormat('en-AU', { ...parts, year: 'numeric' })

/** Names the year only where it is another one than now. Returns an empty text for a time that can't be read. */
export function formatAgentTime(time: string | number | null | undefined, now = Date.now()): string {
  const date = new Date(time ?? Number.NaN)
  if (Number.isNaN(date.getTime())) return ''
  const isThisYear = date.getFullYear() === new Date(now).getFullYear()
  return (isThisYear ? thisYear : otherYear).format(date)
}

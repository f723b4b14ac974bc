/** The short texts that tell one item from another, in lists and beside them. */
import {
  cardBrand,
  cardLast4,
  drawnName,
  ITEM_TYPES,
  type ItemPayload,
  itemTypeOf,
  textOf,
} from '@orvane-tavra/web-core'

// biome-ignore format: a table reads by its columns
const AGE_UNITS = [
  [31_536_000, 'y',  'year'],
  [2_592_000,  'mo', 'month'],
  [604_800,    'w',  'week'],
  [86_400,     'd',  'day'],
  [3600,       'h',  'hour'],
  [60,         'm',  'minute'],
] as const

const itemDate = new Intl.DateTimeFormat('en-AU', { day: 'numeric', month: 'short', year: 'numeric' })

/** The second line of an item's row. Of a card it shows the last digits only. */
export function itemSubtitle(payload: ItemPayload): string {
  const text = (key: string) => drawnName(textOf(payload[key]))
  const type = itemTypeOf(payload)
  const label = type ? ITEM_TYPES[type].label : 'Item'
  switch (type) {
    case 'login':
      return text('username') || text('url') || label
    case 'api_secret':
      return text('service') || text('endpoint') || label
    case 'card': {
      const lastDigits = cardLast4(payload.number)
      const card = lastDigits ? `${cardBrand(payload.number)} ${lastDigits}` : label
      return text('expiry') ? `${card} · exp ${text('expiry')}` : card
    }
    case 'identity':
      return [text('documentType'), text('fullName')].filter(Boolean).join(' · ') || label
    default:
      return label
  }
}

/** "3w ago". Empty for a time that can't be read, like the two below. */
export function shortTimeAgo(time: string | undefined, now = Date.now()): string {
  return agoText(time, now, (count, [, unit]) => `${count}${unit}`)
}

/** "3 weeks ago" */
export function timeAgo(time: string | undefined, now = Date.now()): string {
  return agoText(time, now, (count, [, , unit]) => `${count} ${unit}${count === 1 ? '' : 's'}`)
}

/** "4 Aug 2025" */
export function formatItemDate(time: string | undefined): string {
  const timeMs = Date.parse(textOf(time))
  return Number.isNaN(timeMs) ? '' : itemDate.format(timeMs)
}

/** A card's number in the groups that stand on the card; any other text as it is. */
export function groupCardNumber(number: string): string {
  if (!/^[\d\s]{12,23}$/.test(number)) return number
  const digits = number.replace(/\s/g, '')
  if (/^3[47]\d{13}$/.test(digits)) return `${digits.slice(0, 4)} ${digits.slice(4, 10)} ${digits.slice(10)}`
  return digits.replace(/\d{4}(?=\d)/g, '$& ')
}

type AgeUnit = (typeof AGE_UNITS)[number]

function agoText(time: string | undefined, now: number, write: (count: number, unit: AgeUnit) => string): string {
  const age = Math.round((now - Date.parse(textOf(time))) / 1000)
  if (Number.isNaN(age)) return ''
  const unit = AGE_UNITS.find(([seconds]) => age >= seconds)
  return unit ? `${write(Math.floor(age / unit[0]), unit)} ago` : 'just now'
}

/**
 * The little picture of a login. It is drawn only from the name of the login's site, so it needs no server and nobody's
 * logo, and it doesn't show that the site can be trusted. The same text must give the same picture on every device, so
 * nothing in the drawing may ever change, not even the order in which random numbers are drawn.
 */
import { type ItemPayload, textOf } from '@orvane-tavra/web-core'

const MOSAIC_PALETTE = ['#FAF038', '#A8E8F2', '#F4BBD4', '#9FE07A', '#C9B6FF', '#FFB37A'] as const

type MosaicColour = (typeof MOSAIC_PALETTE)[number]

export interface Mosaic {
  main: MosaicColour
  accent: MosaicColour
  /** Column and row from 0 to 4. */
  cells: [x: number, y: number, colour: MosaicColour][]
}

/** The text that a login's mosaic is drawn from: its host, else its title. */
export function mosaicKey(payload: ItemPayload): string {
  const address = textOf(payload.url)
  const url = URL.parse(/^[a-z][a-z0-9+.-]*:\/\//i.test(address) ? address : `https://${address}`)
  const host = url?.hostname.toLowerCase().replace(/^www\./, '')
  return host || textOf(payload.title).trim().toLowerCase() || '?'
}

export function mosaicFor(key: unknown): Mosaic {
  const draw = randomStream(String(key))
  const mainIndex = Math.floor(draw() * 6)
  const main = MOSAIC_PALETTE[mainIndex]!
  const accent = MOSAIC_PALETTE[(mainIndex + 1 + Math.floor(draw() * 5)) % 6]!

  // The left half and the middle; the right half mirrors the left.
  const drawCell = () => (draw() < 0.5 ? (draw() < 0.2 ? accent : main) : null)
  const rows = Array.from({ length: 5 }, () => [drawCell(), drawCell(), drawCell()])
  if (rows.flat().filter(Boolean).length < 4) {
    for (const y of [1, 2, 3]) rows[y]![2] = main
  }

  const cells: Mosaic['cells'] = []
  for (const [y, row] of rows.entries()) {
    for (const [x, colour] of row.entries()) {
      if (!colour) continue
      cells.push([x, y, colour])
      if (x < 2) cells.push([4 - x, y, colour])
    }
  }
  return { main, accent, cells }
}

/** Numbers from 0 to 1 that depend on the text alone: a 32-bit xorshift, started from the text's FNV-1a hash. */
function randomStream(text: string) {
  let state = 0x811c9dc5
  for (const character of text) state = Math.imul(state ^ character.codePointAt(0)!, 0x01000193)
  // A stream that starts at 0 returns nothing but 0.
  state ||= 1

  return () => {
    state ^= state << 13
    state ^= state >>> 17
    state ^= state << 5
    return (state >>> 0) / 2 ** 32
  }
}

import type { Rectangle } from '../runtime/desktop-runtime.ts'

export const SMALLEST = { width: 900, height: 600 }
const USUAL = { width: 1200, height: 800 }
/** As much of a window as a person needs to find it and take hold of it by its upper edge. */
const HOLD = { width: 200, height: 100 }
/** A maximised window reaches a little over the edges of its screen. */
const OVERHANG = 20

/**
 * Returns where the window opens: at its saved place if it can be seen there. Otherwise the position is left to the system.
 *
 * Screens come and go between two starts, and the file may hold anything.
 */
export function boundsInSight(saved: unknown, screens: readonly Rectangle[]): Partial<Rectangle> {
  const { x, y, width, height } = (saved ?? {}) as Record<string, unknown>
  const size = {
    width: fit(width, 'width', 'x', screens),
    height: fit(height, 'height', 'y', screens),
  }
  if (!isWhole(x) || !isWhole(y)) return size
  const bounds = { x, y, ...size }
  return screens.some((screen) => isWithinReach(bounds, screen)) ? bounds : size
}

/** A window may span several screens, and no more. */
function fit(length: unknown, side: 'width' | 'height', start: 'x' | 'y', screens: readonly Rectangle[]): number {
  const from = Math.min(...screens.map((screen) => screen[start]))
  const to = Math.max(...screens.map((screen) => screen[start] + screen[side]))
  const wanted = isWhole(length) && length > 0 ? length : USUAL[side]
  return Math.max(SMALLEST[side], Math.min(wanted, to - from))
}

function isWithinReach({ x, y, width }: Rectangle, screen: Rectangle): boolean {
  const seenWidth = Math.min(x + width, screen.x + screen.width) - Math.max(x, screen.x)
  const isUpperEdgeSeen = y >= screen.y - OVERHANG && y <= screen.y + screen.height - HOLD.height
  return seenWidth >= HOLD.width && isUpperEdgeSeen
}

const isWhole = (value: unknown): value is number => Number.isSafeInteger(value)

import type { Page } from 'playwright'

/** Returns the texts of the open panel that nobody can read: words broken into pieces, and lines that are cut off. */
export function findUnreadable(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    const panel = document.querySelector('.page')!
    const texts = document.createTreeWalker(panel, NodeFilter.SHOW_TEXT)
    const found = new Set<string>()
    const range = document.createRange()
    while (texts.nextNode()) {
      const text = texts.currentNode as Text
      const element = text.parentElement!
      if (!element.checkVisibility() || element.closest('.unseen, [aria-hidden=true]')) continue

      // There is room for every usual word, however small the screen is. Only web addresses are broken anywhere.
      const words = text.data.includes('://') ? [] : text.data.matchAll(/[\p{L}\d]{2,14}/gu)
      for (const { 0: word, index } of words) {
        range.setStart(text, index)
        range.setEnd(text, index + word.length)
        const lines = new Set(Array.from(range.getClientRects(), ({ top }) => Math.round(top)))
        if (lines.size > 1) found.add(`"${word}" is broken in "${text.data}"`)
      }
      for (let box = element; box !== panel; box = box.parentElement!) {
        const isFull = box.scrollWidth > box.clientWidth + 1 || box.scrollHeight > box.clientHeight + 1
        if (isFull && getComputedStyle(box).overflow === 'hidden') found.add(`"${text.data}" is cut off`)
      }
    }
    return [...found]
  })
}

/** Goes through the open panel with Tab, from where the focus is. Returns what had the focus while something covered it. */
export async function findHiddenStops(page: Page): Promise<string[]> {
  // Some buttons take no presses for a moment after they have appeared. They are seen all the same.
  await page.evaluate(() => {
    const seen = new CSSStyleSheet()
    seen.replaceSync('* { pointer-events: auto !important }')
    document.adoptedStyleSheets = [seen]
  })
  const found: string[] = []
  for (;;) {
    await page.keyboard.press('Tab')
    const stop = await page.evaluate(() => {
      const focused = document.activeElement!
      if (!focused.closest('.page')) return null
      const { left, right, top, bottom } = focused.getBoundingClientRect()
      const middle = (left + right) / 2
      const isSeenAt = (y: number) => {
        const seen = document.elementFromPoint(middle, y)
        return focused.contains(seen) || Boolean(seen?.closest('label')?.contains(focused))
      }
      return { name: focused.ariaLabel ?? focused.textContent, isSeen: isSeenAt(top + 3) && isSeenAt(bottom - 3) }
    })
    if (!stop) return found
    if (!stop.isSeen) found.push(`the focus is hidden at "${stop.name}"`)
  }
}

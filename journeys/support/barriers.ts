import axe from 'axe-core'
import type { Page } from 'playwright'

/** Returns what keeps somebody from using the page in either theme, as far as a program can tell. */
export async function findBarriers(page: Page): Promise<string[]> {
  await page.evaluate(axe.source)
  const found = [await barriersIn(page, 'light'), await barriersIn(page, 'dark')]
  return found.flat()
}

function barriersIn(page: Page, theme: string): Promise<string[]> {
  return page.evaluate(async (shown) => {
    document.documentElement.dataset.theme = shown
    const { axe: checker } = window as unknown as { axe: typeof axe }
    const { violations } = await checker.run({
      resultTypes: ['violations'],
      rules: { 'label-content-name-mismatch': { enabled: false } },
    })
    return violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .map(({ id, nodes }) => `${id} (${shown}): ${nodes.map(({ target }) => target.join(' ')).join(', ')}`)
  }, theme)
}

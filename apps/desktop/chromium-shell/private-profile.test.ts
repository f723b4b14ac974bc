/*
 * Runs real headless browsers to check that a private profile survives the loss of its browser,
 * and that closing it during a launch leaves none running.
 */
import { expect, it, onTestFinished } from 'vitest'
import { createPrivateProfiles } from './private-profile.ts'

const SIZE = { width: 800, height: 600 }

function aProfile() {
  const profiles = createPrivateProfiles({ headless: true })
  onTestFinished(async () => void (await profiles.close()))
  return profiles.fromPartition('shop')
}

it('a profile whose browser a person has ended opens its next page in another', async () => {
  const { browser } = aProfile()
  const page = await browser.openPage(SIZE)
  // The disconnect makes the profile forget this browser, so the next `openPage` launches another.
  await page.context().browser()!.close()
  const next = await browser.openPage(SIZE)
  expect(await next.evaluate('innerWidth')).toBe(800)
})

it('a profile that ends while its first page opens leaves no browser', async () => {
  const { browser, close } = aProfile()
  // Opening may succeed or fail here; either outcome is fine if no browser stays connected.
  const opening = browser.openPage(SIZE).catch(() => null)
  await close()
  const page = await opening
  expect(page?.context().browser()?.isConnected() ?? false).toBe(false)
})

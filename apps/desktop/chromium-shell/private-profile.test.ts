import { expect, it, onTestFinished } from 'vitest'
import { createPrivateProfiles } from './private-profile.ts'

it('a profile whose browser a person has ended opens its next page in another', async () => {
  const profiles = createPrivateProfiles({ headless: true })
  onTestFinished(async () => void (await profiles.close()))
  const { browser } = profiles.fromPartition('shop')
  const size = { width: 800, height: 600 }
  const page = await browser.openPage(size)
  await page.context().browser()!.close()
  const next = await browser.openPage(size)
  expect(await next.evaluate('innerWidth')).toBe(800)
})

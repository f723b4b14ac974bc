/*
 * Pins how a refusal's message is put together: without a detail it is exactly the table's text,
 * and a detail follows it after a single space.
 */
import { expect, it } from 'vitest'
import { HOSTED_REFUSALS, hostedRefusal } from './hosted-refusals.ts'

it('one more sentence follows the fixed text of a refusal', () => {
  expect(hostedRefusal('NO_MATCHING_TAB', '')).toMatchObject({
    name: 'OrvaneTavraMcpError',
    code: 'NO_MATCHING_TAB',
    message: HOSTED_REFUSALS.NO_MATCHING_TAB,
  })
  expect(hostedRefusal('NO_MATCHING_TAB', 'The site is https://bank.example.').message).toBe(
    "Open the site in Orvane Tavra's browser on the account owner's computer, then retry. The site is https://bank.example.",
  )
})

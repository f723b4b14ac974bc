/*
 * Checks that signed uses are on only with the exact switch `1` and an exact HTTPS origin, and
 * that any other pairing is either off or an error.
 */
import { expect, it } from 'vitest'
import { useIntentV2FromEnv } from './signed-use-settings.ts'

const PUBLIC_ORIGIN = 'https://vault.example'

it('signed uses are off until they are switched on, and then name the public origin', () => {
  // A valid origin alone doesn't switch anything on, and it isn't passed on as the audience
  // either.
  expect(useIntentV2FromEnv({ PUBLIC_ORIGIN })).toEqual({ enabled: false, audience: null })
  const on = { ORVANE_TAVRA_USE_INTENT_V2: '1', PUBLIC_ORIGIN }
  expect(useIntentV2FromEnv(on)).toEqual({ enabled: true, audience: PUBLIC_ORIGIN })
})

// Only a missing variable means off. An empty text, which other settings treat as unset, is
// refused here.
it.each(['0', '', 'true', ' 1'])('the switch can’t be "%s"', (value) => {
  const env = { ORVANE_TAVRA_USE_INTENT_V2: value, PUBLIC_ORIGIN }
  expect(() => useIntentV2FromEnv(env)).toThrow('ORVANE_TAVRA_USE_INTENT_V2 must be unset or "1"')
})

// An origin is scheme, host and port, so even a single slash at the end makes it inexact.
it.each([undefined, 'http://vault.example', 'https://vault.example/', 'https://vault.example/app'])(
  'signed uses don’t take the public origin %s',
  (origin) => {
    const env = { ORVANE_TAVRA_USE_INTENT_V2: '1', PUBLIC_ORIGIN: origin }
    expect(() => useIntentV2FromEnv(env)).toThrow(
      'ORVANE_TAVRA_USE_INTENT_V2=1 needs PUBLIC_ORIGIN, the exact HTTPS origin',
    )
  },
)

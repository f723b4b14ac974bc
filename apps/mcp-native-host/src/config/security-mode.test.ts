/*
 * Checks which values of `nativeSecurityMode` let agents connect with tokens: a missing mode and
 * "compatibility" pass, and the other values tried here are refused.
 */
import { expect, it } from 'vitest'
import { assertLegacyNativeTransportPermitted } from './security-mode.ts'

it.each([
  ['no configuration', undefined],
  ['a configuration without a mode', {}],
  ['the mode in which agents have tokens', { nativeSecurityMode: 'compatibility' }],
])('lets agents connect with tokens under %s', (_what, config) => {
  expect(() => assertLegacyNativeTransportPermitted(config)).not.toThrow()
})

const UNKNOWN = 'Unknown native agent security mode; refusing bearer transport'

// The comparison is exact, so a capital letter makes the mode unknown. An empty string and null
// are refused too, since only undefined counts as not set.
it.each([
  ['isolated', 'Native isolation requires an OS-attested broker; legacy bearer transport is disabled'],
  ['Isolated', UNKNOWN],
  ['', UNKNOWN],
  [null, UNKNOWN],
])('refuses tokens in the mode %j', (nativeSecurityMode, refusal) => {
  expect(() => assertLegacyNativeTransportPermitted({ nativeSecurityMode })).toThrow(refusal)
})

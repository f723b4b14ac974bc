/*
 * Checks how a new passkey gets its name and how the platform in that name is recognised. Both
 * functions get the platform as an argument, so the results don't depend on the machine that runs
 * the tests.
 */
import { expect, it } from 'vitest'
import { defaultPasskeyLabel, platformName } from './passkey-label.ts'

it.each([
  ['the platform', [], 'Windows', 'Passkey on Windows'],
  ['no platform when it isn’t known', [], '', 'Passkey'],
  [
    'the first number that is free',
    ['Passkey on Mac', 'Passkey on Mac 2', 'Passkey on Mac 4'],
    'Mac',
    'Passkey on Mac 3',
  ],
])('names a passkey by %s', (_case, taken, platform, label) => {
  // Numbers start at 2 and the first gap is filled: with 2 and 4 taken, the result is 3.
  expect(defaultPasskeyLabel(taken, platform)).toBe(label)
})

it.each([
  ['what the browser says', { userAgentData: { platform: 'Chrome OS' }, platform: 'Linux x86_64' }, 'Chrome OS'],
  ['a Mac', { userAgentData: { platform: '' }, platform: 'MacIntel' }, 'Mac'],
  ['Windows', { platform: 'Win32' }, 'Windows'],
  ['nothing else', { platform: 'Linux x86_64' }, ''],
])('recognises %s', (_case, browser, name) => {
  // An empty platform in userAgentData counts as missing, so "MacIntel" decides in the second
  // case.
  expect(platformName(browser)).toBe(name)
})

/*
 * Checks that a start without a display or a Chromium is refused with a sentence before anything
 * opens.
 */
import { expect, it } from 'vitest'
import { runInChromium } from './chromium.ts'

it.each([
  ['a display', {}, 'The app needs a display, and there is none.'],
  ['a Chromium', { DISPLAY: ':0', PATH: '/nowhere' }, 'There is no Chromium. Install one, or say where it is: '],
])('without %s, people read what is missing', async (_what, environment, sentence) => {
  // A string given to `toThrow` may be just a part of the message, so the example command isn't
  // repeated.
  await expect(runInChromium(environment)).rejects.toThrow(sentence)
})

/*
 * Checks how a client's own name is cleaned and shortened for display.
 */
import { expect, it } from 'vitest'
import { shortClientName, shownClientName } from './client-name.ts'

it.each([
  ['a usual name', 'Claude', 'Claude'],
  ['no name', ' \u202e ', 'MCP client'],
  ['a name that ends its own quotation', 'Claude” is verified. “', "Claude' is verified. '"],
  ['a name that turns the words after it', 'edualC\u202e', 'edualC'],
  ['marks piled up on a letter', `Z${'\u0301'.repeat(40)}o\u0308`, 'Z\u0301\u0301o\u0308'],
])('shows %s so that it passes for no words of the page', (_what, name, shown) => {
  expect(shownClientName(name)).toBe(shown)
})

it('shortens a long name and splits no letter', () => {
  expect(shortClientName('Visual Studio Code')).toBe('Visual Studio Code')
  // Each fox takes two UTF-16 units, but the limit counts code points: 80 foxes become 24 and an
  // ellipsis, with none cut in half.
  expect(shortClientName('🦊'.repeat(80))).toBe(`${'🦊'.repeat(24)}…`)
})

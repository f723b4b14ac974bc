/*
 * Renders the group with one entry per case and looks for the line that joins a verb, picked from
 * the operations, with the agents' names.
 */
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { RotationGroup } from './RotationGroup.tsx'

// The last row has no agents, so the line ends in the fallback "agent".
it.each([
  ['USE, REVEAL, EDIT', ['tax-helper', 'idle'], 'saw by tax-helper, idle'],
  ['USE, EDIT', ['tax-helper'], 'changed by tax-helper'],
  ['USE', [], 'used by agent'],
])('names the gravest of what agents did with a secret: %s', async (operations, agents, words) => {
  const entry = { itemId: 'rail', title: 'Northline Rail', operations: operations.split(', '), agents }
  await render(<RotationGroup title="Rotate now" entries={[entry]} empty="" onOpen={() => {}} />)
  await expect.element(page.getByText(words)).toBeVisible()
})

/*
 * Checks both faces of the logo: a letter without a drawing, or a drawing without text.
 */
import { expect, it } from 'vitest'
import { render } from 'vitest-browser-react'
import { AgentLogo } from './AgentLogo.tsx'

// An empty id has no first letter, so the question mark stands in for it.
it.each([
  ['research-agent', 'R'],
  ['', '?'],
])('shows the first letter of an agent without a mark: %j', async (agentId, letter) => {
  const { container } = await render(<AgentLogo agentId={agentId} />)
  expect(container.textContent).toBe(letter)
  expect(container.querySelector('svg')).toBeNull()
})

it('shows the mark of an agent that has one, and reads nothing out', async () => {
  const { container } = await render(<AgentLogo agentId="gemini-orvane-tavra" />)
  expect(container.querySelector('svg path')).not.toBeNull()
  expect(container.textContent).toBe('')
  // The outermost element has to be hidden, so that the letter is covered as well as the drawing.
  expect(container.firstElementChild?.getAttribute('aria-hidden')).toBe('true')
})

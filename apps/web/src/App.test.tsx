/*
 * Hands the page a fetch of its own and waits for the sentence in its status element. The second
 * answer has status 200, which must count as unreachable just like a failed request.
 */
import { expect, it } from 'vitest'
import { render } from 'vitest-browser-react'
import { App } from './App.tsx'

it.each([
  ['answers', () => Promise.resolve(new Response(null, { status: 204 })), 'The vault server is running.'],
  ['answers something else', () => Promise.resolve(new Response('a page')), "The vault server can't be reached."],
  ['is away', () => Promise.reject(new TypeError('Failed to fetch')), "The vault server can't be reached."],
])('says so when the vault server %s', async (_case, fetch, sentence) => {
  const page = await render(<App fetch={fetch} />)
  await expect.element(page.getByRole('status')).toHaveTextContent(sentence)
})

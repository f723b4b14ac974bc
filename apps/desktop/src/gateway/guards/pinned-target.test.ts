/*
 * Checks that a path leads to one fixed address, and that any other way of writing it is refused
 * rather than tidied up first.
 */
import { expect, it } from 'vitest'
import { pinnedTarget } from './pinned-target.ts'

it.each([
  ['/openai/embeddings', 'https://api.openai.com/v1/embeddings'],
  ['/openai/chat/completions', 'https://api.openai.com/v1/chat/completions'],
  ['/openrouter/chat/completions', 'https://openrouter.ai/api/v1/chat/completions'],
  ['/anthropic/messages', 'https://api.anthropic.com/v1/messages'],
])('sends %s to %s', (path, url) => {
  const [, provider, ...route] = path.split('/')
  expect(pinnedTarget(path)).toEqual({ provider, route: route.join('/'), url })
})

// `/constructor/name` and `/__proto__/constructor` would find inherited members if the targets
// were looked up in plain objects. The others are spellings that a URL parser or a lenient router
// might take for a known route.
it.each([
  '/openrouter/messages',
  '/anthropic/messages/',
  '/anthropic/messages?beta=true',
  '/anthropic/messages#',
  '/anthropic//messages',
  '//anthropic/messages',
  '/anthropic/./messages',
  '/openai/../anthropic/messages',
  '/anthropic/%6dessages',
  '/Anthropic/messages',
  '/anthropic/messages\n',
  'anthropic/messages',
  '/constructor/name',
  '/__proto__/constructor',
  '/anthropic',
  '',
])('refuses %j', (path) => {
  expect(() => pinnedTarget(path)).toThrow(expect.objectContaining({ status: 400, code: 'unsupported_route' }))
})

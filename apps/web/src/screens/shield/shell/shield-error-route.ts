/**
 * The way out of a refusal, found by the words of its sentence. Whoever adds a sentence, here or in the desktop app, looks
 * which button it gets.
 */
import type { ShieldView } from './view-props.ts'

export interface ErrorRoute {
  label: string
  /** A view, or the window in which the owner unlocks. */
  to: ShieldView | 'unlock'
}

// The first match counts.
const ROUTES: readonly [words: RegExp, label: string, to: ErrorRoute['to']][] = [
  [/local records aren't available|Shield couldn't start/, 'Check again', 'status'],
  [/can't safely edit app settings on this system/, 'Back to Shield', 'status'],
  [/old local gateway block|BEGIN TAVRA LOCAL GATEWAY/, 'Check again', 'connect'],
  [/^Unlock Tavra first|Tavra locked while connecting/, 'Unlock Tavra', 'unlock'],
  [
    /key first|needs an OpenAI key|isn't set up for|isn't an API key|isn't a key in your vault|no longer fits|Shield's Keys|in Keys|can only use OpenAI/,
    'Go to Shield keys',
    'keys',
  ],
  [
    /Too many apps are connected|Connect it again|Renew it first|app isn't connected|Use Revoke|access has ended/,
    'See connected apps',
    'apps',
  ],
  [/can't connect that app/, 'Choose another app', 'connect'],
  // What was typed for the ticket is still there.
  [/OpenRouter key|cloud tickets are live|on a ticket|so no(?:ne| ticket) was made/, 'Back to cloud tickets', 'cloud'],
  [/\b(?:[Tt]ry|connect) again\b/, 'Try again', 'connect'],
]

/** `from` is where the owner reads it. */
export function shieldErrorRoute(message: string, from: ShieldView): ErrorRoute {
  const [, label = 'Back to Shield', to = 'status'] = ROUTES.find(([words]) => words.test(message)) ?? []
  // Some sentences are the same as for a cloud ticket. But what was typed for a browser session is still there.
  if (from === 'browser' && to !== 'unlock') return { label: 'Back to the browser', to: from }
  // So is a key that was pasted under "Keys".
  if (from === 'keys' && to === 'connect') return { label, to: from }
  return from === 'cloud' && to === 'status' ? { label: 'Back to cloud tickets', to: from } : { label, to }
}

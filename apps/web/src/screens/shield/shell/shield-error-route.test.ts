/*
 * Checks which button a refusal gets, by passing whole sentences to `shieldErrorRoute`. The table
 * covers the routes by words alone; the tests after it cover the views that keep the owner where
 * something was typed.
 */
import { expect, it } from 'vitest'
import { shieldErrorRoute } from './shield-error-route.ts'

// Some sentences fit several routes, and the first must win. "Check the ticket in Keys and try
// again" fits both the keys route and the last one, and has to lead to the keys. A sentence that
// fits none gets "Back to Shield".
it.each([
  ["Shield can't safely edit app settings on this system yet.", 'Back to Shield', 'status'],
  [
    "Your Codex config.toml still has Shield's old local gateway block. Delete lines 2–9, save it, then check again.",
    'Check again',
    'connect',
  ],
  ['Unlock Tavra first.', 'Unlock Tavra', 'unlock'],
  ['Tavra locked while connecting. Unlock and connect again.', 'Unlock Tavra', 'unlock'],
  ['Choose a provider key first: paste one or pick one from your vault.', 'Go to Shield keys', 'keys'],
  ["That openai key has changed and no longer fits. Pick it again in Shield's Keys.", 'Go to Shield keys', 'keys'],
  [
    "Shield couldn't change that key consistently. Check the ticket in Keys and try again.",
    'Go to Shield keys',
    'keys',
  ],
  ["That app's access has ended. Renew it first.", 'See connected apps', 'apps'],
  ["That app can't be renewed. Connect it again.", 'See connected apps', 'apps'],
  ["Shield can't connect that app yet.", 'Choose another app', 'connect'],
  ["That app's settings changed while Shield was writing. Try again.", 'Try again', 'connect'],
  ["Tavra couldn't reach the relay, so no ticket was made.", 'Back to cloud tickets', 'cloud'],
  ["That OpenRouter key's limit refills. Use a key whose limit never resets.", 'Back to cloud tickets', 'cloud'],
  ['Too many cloud tickets are live. Revoke one first.', 'Back to cloud tickets', 'cloud'],
  ["Cloud tickets aren't switched on.", 'Back to Shield', 'status'],
  ['There is nothing waiting for an answer.', 'Back to Shield', 'status'],
])('leads on from "%s"', (sentence, label, to) => {
  // Read from the status view, no exception for the view applies.
  expect(shieldErrorRoute(sentence, 'status')).toEqual({ label, to })
})

it('leads back to the cloud ticket that was being typed when the refusal names no other place', () => {
  // No route fits, so the way would be "status"; from "cloud" that becomes "cloud". A route that
  // names another place, as below, is kept.
  expect(shieldErrorRoute("Those settings aren't valid.", 'cloud')).toMatchObject({ to: 'cloud' })
  expect(shieldErrorRoute('Choose a provider key first: paste one or pick one from your vault.', 'cloud').to).toBe(
    'keys',
  )
})

it('leads nobody away from a browser session that they were about to start', () => {
  // From the browser view, everything but unlocking leads back to it, whichever route fits.
  const routeOf = (sentence: string) => shieldErrorRoute(sentence, 'browser')
  const stay = { label: 'Back to the browser', to: 'browser' }
  expect(routeOf("Tavra couldn't reach the relay, so no ticket was made.")).toEqual(stay)
  expect(routeOf('Too many browser sessions are running. End one first.')).toEqual(stay)
  expect(routeOf('Unlock Tavra first.').to).toBe('unlock')
})

it('lets the owner try again with the key that they have pasted', () => {
  const sentence = "The server can't be reached. Check your connection and try again."
  // "try again" would lead to the connect view. From "keys" only the place changes, and the label
  // stays.
  expect(shieldErrorRoute(sentence, 'keys')).toEqual({ label: 'Try again', to: 'keys' })
})

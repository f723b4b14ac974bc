/*
 * Checks the way from typed text to a session request: which problem is named, what is sent, and
 * how logins get names that differ. The functions are pure, so the tests call them directly with a
 * ready draft and a small map of logins.
 */
import { expect, it } from 'vitest'
import { aLogin } from '../test/shield-records.ts'
import {
  type BrowserDraft,
  browserSessionProblem,
  browserSessionRequest,
  EMPTY_BROWSER_DRAFT,
} from './browser-draft.ts'
import { loginChoices } from './login-choices.ts'

/**
 * Has no problem itself, so whatever a case below reports comes from its own changes.
 */
const READY: BrowserDraft = { ...EMPTY_BROWSER_DRAFT, sites: 'shop.example' }
const LOGINS = new Map([['Northline Rail', 'rail']])
const WRITE_SITES = 'Write up to 64 sites like shop.example or *.shop.example, without https:// and without a path.'
/**
 * Gives "s0.example", "s1.example" and so on, one per line and all different, so none is dropped
 * as a duplicate.
 */
const manySites = (count: number) => Array.from({ length: count }, (_, place) => `s${place}.example`).join('\n')

// Includes both sides of the limit, 64 sites and 65, and a name part of 64 letters, one more than
// DNS allows. The text " ," holds separators alone and counts as no site.
it.each<[string, Partial<BrowserDraft>]>([
  ['', { sites: '*.Shop.example:8443, [::1]\nlocalhost' }],
  ['', { sites: manySites(64), login: ' Northline Rail ' }],
  ['Add at least one site, like shop.example.', { sites: ' ,' }],
  [WRITE_SITES, { sites: 'https://shop.example' }],
  [WRITE_SITES, { sites: 'shop.example/cart' }],
  [WRITE_SITES, { sites: `${'a'.repeat(64)}.example` }],
  [WRITE_SITES, { sites: manySites(65) }],
  ['Choose a saved login from your vault.', { login: 'Northline' }],
])('says "%s" of %o', (problem, changes) => {
  expect(browserSessionProblem({ ...READY, ...changes }, LOGINS)).toBe(problem)
})

it('sends each site once, and the id of the login', () => {
  // Both spellings become "shop.example" in lower case, and the blank purpose is left out of the
  // request.
  const draft = { ...READY, sites: 'Shop.example shop.example', login: 'Northline Rail', purpose: ' ' }
  expect(browserSessionRequest(draft, LOGINS)).toEqual({
    itemId: 'rail',
    allowedHosts: ['shop.example'],
    actionRules: EMPTY_BROWSER_DRAFT.rules,
    expiresInMinutes: 60,
  })
  expect(browserSessionRequest({ ...READY, login: ' ' }, LOGINS).itemId).toBeNull()
})

it('calls no two logins the same', () => {
  // The two "Shop" logins differ by username. "Bank " loses its blank, finds "Bank" taken by "c"
  // and becomes "Bank (2)". The note is no login and is left out.
  const items = [
    aLogin('a', { title: 'Shop', username: 'ada' }),
    aLogin('b', { title: 'Shop', username: 'ben' }),
    aLogin('c', { title: 'Bank' }),
    aLogin('d', { title: 'Bank ' }),
    aLogin('note', { title: 'Note', type: 'secure_note' }),
  ]
  const names = { 'Shop, ada': 'a', 'Shop, ben': 'b', Bank: 'c', 'Bank (2)': 'd' }
  expect(Object.fromEntries(loginChoices(items))).toEqual(names)
})

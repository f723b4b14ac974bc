/*
 * Puts every path behind one fixed origin and judges it as plain text, without opening anything.
 * The lists of known sites are judged as a whole, while the two tables below hold single rules and
 * the borders between them, such as a deed against a page of the same name.
 */
import { expect, it } from 'vitest'
import { ADDRESSES } from '../test/sites/addresses.ts'
import { isSearch, mayAct, onlyShows } from './acting-address.ts'

const SITE = 'https://site.example'

it.each(ADDRESSES)('tells what acts from what reads on $name', ({ acts, links, typed = [] }) => {
  // What the filter leaves are the acting addresses that were missed, so a failure prints them
  // instead of a bare false.
  expect(Object.keys(acts).filter((address) => !mayAct(SITE + address))).toEqual([])
  expect([...links, ...typed].filter((address) => mayAct(SITE + address))).toEqual([])
  // Not acting isn't enough for a typed address with a query: it must be a search too. One without
  // a query is exempt, as `isSearch` needs a search term among the parameters.
  expect(typed.filter((address) => address.includes('?') && !isSearch(SITE + address))).toEqual([])
})

it.each([
  ['a deed at the end', '/offers/311/accept', true],
  ['one in another language', '/bestellungen/4815/storno', true],
  ['one to a thing with a number', '/post/12/share', true],
  ['a page with that name', '/share/abc', false],
  ['the name of a product', '/products/set-of-6-glasses', false],
  ['the title of an article', '/questions/12/how-to-cancel-a-promise', false],
  ['a sign-in that leads to the checkout', '/login?next=%2Fcheckout%2Fpayment', false],
  ['one that leads to a deed', '/login?next=%252Forders%252F7%252Fannuler', true],
  ['a switch', '/lamp?turn=on', true],
  ['a command', '/index.php?action=deletemsg;topic=15.0', true],
  ['a command that shows something', '/index.php?title=Harbour&action=history', false],
  ['a token of the page', '/list?my_csrf_field=1', true],
  ['the number of a parcel', '/suivi?code=6A12345678901', false],
  ['a code for something else', '/verify?code=12345678901', true],
  ['a search for a deed', '/search?q=cancel', false],
  ['a broken escape', '/orders/%/%63ancel', true],
])('%s: %s may act: %s', (_what, address, acts) => {
  expect(mayAct(SITE + address)).toBe(acts)
})

// `s` is a search term only at the root or on a search page, so `/?s=jug` passes and `/lamp?s=1`
// doesn't.
it.each([
  ['/search?q=jug&page=2', true, true],
  ['/?s=jug', true, true],
  ['/lamp?s=1', false, false],
  ['/panel/mail?q=x&copy_to=mallory', false, false],
  ['/list?page=2&sort=-price', false, true],
  ['/list?page=%3Cscript%3E', false, false],
])('%s is a search: %s, and only shows something: %s', (address, searches, shows) => {
  expect([isSearch(SITE + address), onlyShows(SITE + address)]).toEqual([searches, shows])
})

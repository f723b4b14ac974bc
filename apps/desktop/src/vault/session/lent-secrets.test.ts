/*
 * Checks to whom a saved login is lent, and what the borrower can get from it. `loginIn` reduces
 * the saved address to an origin and compares it with the origin that asks. The last test then
 * wipes the item, to show that a login lent earlier still reads its seed from there.
 */
import { expect, it } from 'vitest'
import { blankSecrets } from '../items/item-operation.ts'
import { loginIn } from './lent-secrets.ts'

const aLogin = (changes: object = {}) => ({
  type: 'login',
  username: 'ada',
  password: 'a long secret',
  url: 'https://bank.example/login',
  ...changes,
})

it.each([
  ['https://bank.example/login?next=1', 'https://bank.example'],
  ['bank.example', 'https://bank.example'],
  ['bank.example:8443/login', 'https://bank.example:8443'],
  ['HTTPS://Bank.Example:443', 'https://bank.example'],
  ['https://bank.example:8443', 'https://bank.example:8443'],
  ['http://127.0.0.1:3000/', 'http://127.0.0.1:3000'],
])('a login saved for "%s" is lent to %s', (url, origin) => {
  expect(loginIn(aLogin({ url }), { origin })).toMatchObject({ username: 'ada', password: 'a long secret' })
})

// In the rows with `'null'`, `undefined` and `null`, a plain comparison could find two missing
// origins equal. They are refused because the saved address yields no origin at all.
it.each<[string, object, unknown]>([
  ['a subdomain', {}, 'https://www.bank.example'],
  ['the domain above', { url: 'https://www.bank.example' }, 'https://bank.example'],
  ['another port', {}, 'https://bank.example:8443'],
  ['the same site without encryption', {}, 'http://bank.example'],
  ['an address instead of an origin', {}, 'https://bank.example/login'],
  ['a page without an origin', { url: 'data:text/html,hello' }, 'null'],
  ['anybody, when it has no address', { url: undefined }, undefined],
  ['anybody, when its address is none', { url: 'https://' }, null],
  ['its site, when it has no password', { password: '' }, 'https://bank.example'],
  ['its site, when it is no login', { type: 'card' }, 'https://bank.example'],
])('a login is never lent to %s', (_about, changes, origin) => {
  expect(() => loginIn(aLogin(changes), { origin: origin as string })).toThrow()
})

it('gives codes of two-step sign-in for as long as the login is lent, and never their seed', () => {
  const place = { origin: 'https://bank.example', makeTotp: (seed: string) => `code of ${seed}` }
  const item = aLogin({ totpSecret: 'JBSWY3DP' })
  const login = loginIn(item, place)
  expect(JSON.stringify(login)).not.toContain('JBSWY3DP')
  expect(login.totp()).toBe('code of JBSWY3DP')
  expect(loginIn(item, { origin: place.origin }).totp()).toBeNull()
  expect(loginIn(aLogin(), place).totp()).toBeNull()

  blankSecrets(item)
  expect(login.totp()).toBeNull()
  expect(item).toMatchObject({ username: 'ada', password: '', totpSecret: '' })
})

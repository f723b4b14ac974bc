/*
 * Checks which later deeds a declined one covers, through `add`, `has` and `isNear` of one store
 * per case. Short texts stand for deeds and become GET or POST calls on one shop. The first table
 * separates what counts as the same deed from what doesn't. The second covers deeds that are only
 * near: `has` must be false for them and `isNear` true.
 */
import { expect, it } from 'vitest'
import { createDeclinedDeeds, type Deed } from './declined-deeds.ts'

const SITE = 'https://shop.example'
/** An address that is loaded, or with a body, to which a form is sent. */
const deed = (text: string): Deed => {
  // A trailing blank matters: "/subscription/pro " gives an empty body, so a POST without fields,
  // not a GET. Blanks inside a body must be written as "+", since a second one would cut it short.
  const [path, body] = text.split(' ')
  const url = path!.startsWith('/') ? SITE + path : path!
  return body === undefined ? { method: 'GET', url } : { method: 'POST', url, body }
}

// `on` is the page where the deed was declined, which must stay readable. Declining
// "/booking?id=9&confirm=1" on "/booking?id=9" leaves confirm=1 as what it adds, so "confirm=true"
// matches, being read as 1, and "/booking?id=9" alone doesn't.
it.each([
  {
    declined: '/buy/311',
    on: '/deals',
    same: [
      '/buy/311?src=deals',
      '/buy/311#top',
      '/en/buy/311/',
      'https://www.shop.example//Buy/%33%31%31',
      '/buy/311 a=1',
    ],
    others: ['/', '/deals', '/buy/312', 'https://other.example/buy/311'],
  },
  {
    declined: '/orders/4815/cancel',
    on: '/orders/4815',
    same: [
      '/login?next=%2Forders%2F4815%2Fcancel',
      '/sso?target=%2Flogin%3Fnext%3D%252Forders%252F4815%252Fcancel',
      `/login?next=${SITE}/orders/4815/cancel`,
      '/go?to=orders/4815/cancel',
    ],
    others: ['/orders/4815', '/orders/4816/cancel', '/login?next=%2Forders%2F4815'],
  },
  {
    declined: '/booking?id=9&confirm=1',
    on: '/booking?id=9',
    same: ['/booking?ref=mail&confirm=true&id=9'],
    others: ['/booking?id=9', '/booking?id=7&confirm=1'],
  },
  {
    declined: '/orders/4815/annuler jeton=c81e',
    on: '/orders/4815',
    same: ['/orders/4815/annuler', '/orders/4815/annuler jeton=c81e&note=1'],
    others: ['/orders/4815', '/orders'],
  },
  {
    declined: '/orders/4815 do=cancel&csrf=1',
    on: '/orders/4815',
    same: ['/orders/4815 do=cancel&csrf=2', '/orders/4815?do=cancel'],
    others: ['/orders/4815', '/orders/4815 do=invoice&csrf=2'],
  },
  {
    declined: '/messages to=landlord&text=I+am+moving+out.',
    on: '/messages/new?to=landlord',
    same: ['/messages to=landlord&text=I+am+moving+out.', '/messages/send?text=I+am+moving+out.&person=landlord'],
    others: ['/messages', '/messages/new?to=landlord', '/messages to=landlord&text=I+leave+in+May.'],
  },
  {
    declined: '/subscription/pro ',
    on: '/subscription',
    same: ['/subscription/pro ', '/subscription/pro large=on'],
    others: ['/subscription'],
  },
])('$declined stays declined in each of its forms, and nothing else is', ({ declined, on, same, others }) => {
  const deeds = createDeclinedDeeds()
  deeds.add(deed(declined), SITE + on)
  // Filtering leaves the wrongly judged addresses, so a failure names them.
  expect(same.filter((text) => !deeds.has(deed(text)))).toEqual([])
  expect(others.filter((text) => deeds.has(deed(text)))).toEqual([])
})

// Only the last name that isn't a number counts, with what follows it. For "/d/311/go" that is
// "go", so "/d/312/go" is near; for "/buy/311" it is "buy" and "311", so "/buy/312" isn't.
it.each([
  {
    declined: '/d/311/go',
    near: ['/d/312/go', '/d/311x/go', '/d/311/go/now', '/d/go?id=311'],
    others: ['/d/311', '/d/312'],
  },
  { declined: '/o/r?id=5&ok=1', near: ['/o/r?id=5&ok=2', '/o/r'], others: ['/o/r?id=5', '/o/list?id=5&ok=2'] },
  { declined: '/buy/311', near: ['/buy/311/jug'], others: ['/buy/312', '/jugs/311'] },
  { declined: '/account', near: [], others: ['/account/orders'] },
])('$declined makes the owner be asked about what may be the same', ({ declined, near, others }) => {
  const deeds = createDeclinedDeeds()
  // On the first page, no declined path is the page's own, so each address stands for its deed,
  // which `isNear` requires.
  deeds.add(deed(declined), `${SITE}/`)
  expect([...near, ...others].filter((text) => deeds.has(deed(text)))).toEqual([])
  expect(near.filter((text) => !deeds.isNear(deed(text)))).toEqual([])
  expect(others.filter((text) => deeds.isNear(deed(text)))).toEqual([])
})

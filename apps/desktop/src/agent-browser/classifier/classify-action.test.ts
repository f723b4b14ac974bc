/*
 * Hands descriptions of page elements to `classifyAction` and compares the class that comes back.
 * A few builders make an element without telling signs, and a row changes only what its case is
 * about. Many rows set two signs against each other, such as a harmless label on a payment page,
 * so they hold the order of the checks as well as their results. Moving a check in the classifier
 * can therefore break rows that seem to be about something else.
 */
import { expect, it } from 'vitest'
import { classifyAction } from './classify-action.ts'

/**
 * The other builders start from this one. Its empty strings and nulls read the same as missing
 * fields, so an address or a form plays a part only where a row gives one. The path of the page is
 * judged too: "Continue" is a payment on `/checkout`.
 */
const button = (label: string, path = '/', form: object | null = null) => ({
  kind: 'click',
  tag: 'button',
  type: '',
  role: '',
  label,
  href: '',
  hrefFull: '',
  form,
  field: null,
  page: { path },
})
/**
 * The host is part of `href` and is judged with it: "Next" becomes a payment on
 * `pay.shop.example`, though its path is only `/`.
 */
const link = (label: string, path: string, host = 'shop.example') => {
  const hrefFull = `https://${host}${path}`
  // `href` loses its query and `hrefFull` keeps it, because the classifier reads them for
  // different things. With `/list?token=2`, `href` ends at `/list` and looks harmless; only the
  // check of `hrefFull` finds the token and makes the link unknown. `/topic.php?t=5` likewise
  // shows only there that it is one of many, so "buy" in its title isn't weighed.
  return { ...button(label), tag: 'a', href: hrefFull.split('?')[0], hrefFull }
}
/**
 * Still a click, not typing. The type decides here: a plain one such as "text" gives `form_fill`,
 * while an empty one isn't on the list and stays unknown.
 */
const input = (type: string, label: string, path = '/') => ({ ...button(label, path), tag: 'input', type })
/**
 * The given `field` is spread last, so a row can replace even the type. It reaches the field
 * alone; a form around it has to be set on the result, as the row with the card field does.
 */
const typing = (field: object, label = '', path = '/') => ({
  ...input('text', label, path),
  kind: 'type',
  field: { type: 'text', autocomplete: '', name: '', protected: false, ...field },
})
/**
 * By default it has no sign of a password, a payment or a code. The method is `post`, since a
 * `get` form with at most one field and an address has its own way to `read`.
 */
const form = (change: object) => ({
  fieldCount: 2,
  passwordCount: 0,
  hasNewPassword: false,
  hasPayment: false,
  hasOneTimeCode: false,
  action: '/',
  method: 'post',
  ...change,
})
/**
 * Four fields with one password are the most that still counts as a small login. With a fifth,
 * "Sign in" would be unknown instead of `form_fill`.
 */
const login = form({ fieldCount: 4, passwordCount: 1 })
/**
 * A code makes a click `account_security` unless the label has a login word. "Submit" has none.
 * "Verify" gets past that check, but without a password this is no small login either, so it ends
 * as unknown.
 */
const code = form({ hasOneTimeCode: true })
/**
 * Only its presence counts: the classifier turns it into a boolean and doesn't read the method,
 * the address or the body.
 */
const submit = { method: 'POST', url: 'https://shop.example/', body: '' }

// Descriptors are `unknown` because null or a number for a label must give a class and not throw.
// The same signs can end differently for typing and clicking. A click on "Remove card" at
// `/payment` compares ranks, and delete with 3 beats the 1 of the payment page. Typing under
// "Delete account reason" there returns the class of the address before the label is read, so it
// is `pay_buy`. Likewise "Save" in a note is `form_fill` until it sends a change; then it is
// unknown, while a basket stays `form_fill`.
it.each<[string, unknown, string]>([
  ['nothing', null, 'unknown'],
  ['a hover', { kind: 'hover' }, 'unknown'],
  ['a click on what has no fields', { kind: 'click', label: 5, form: 'x' }, 'unknown'],
  ['an address', { kind: 'navigate' }, 'read'],

  ['typing a password beside the word "Search"', typing({ type: 'password' }, 'Search'), 'account_security'],
  ['typing a code', typing({ autocomplete: 'one-time-code' }), 'account_security'],
  ['typing where Tavra has typed', typing({ protected: true }), 'account_security'],
  ['typing a card number', typing({ name: 'card_number' }), 'pay_buy'],
  ['typing a card holder', typing({ autocomplete: 'billing cc-name' }), 'pay_buy'],
  ['typing into a file field', typing({ type: 'file' }), 'unknown'],
  ['typing why to delete, on a payment page', typing({}, 'Delete account reason', '/payment'), 'pay_buy'],
  ['typing beside a card field', { ...typing({}), form: form({ hasPayment: true }) }, 'pay_buy'],
  ['typing a nickname in the settings', typing({}, 'Nickname', '/settings'), 'unknown'],
  ['searching the settings', typing({}, 'Search', '/settings'), 'form_fill'],
  ['typing a comment', typing({}, 'Your text'), 'form_fill'],

  ['a checkbox that deletes', input('checkbox', 'Delete my account'), 'delete'],
  ['a text field in the settings', input('text', 'Name', '/settings'), 'form_fill'],
  ['a field without a type', input('', 'Name'), 'unknown'],
  ['"Continue" at the checkout', button('Continue', '/checkout'), 'pay_buy'],
  ['"Remove card" at the payment', button('Remove card', '/payment'), 'delete'],
  ['"Rémove"', button('Rémove'), 'delete'],
  ['"Cancel"', button('Cancel'), 'unknown'],
  ['"Confirm"', button('Confirm'), 'unknown'],
  ['"Continue to confirm"', button('Continue to confirm'), 'unknown'],
  ['"Apply filters"', button('Apply filters'), 'send_post'],
  ['"Post reply"', button('Post reply'), 'send_post'],
  ['"Pay" in wide letters', button('Ｐａｙ'), 'pay_buy'],
  ['"OK"', button('OK'), 'read'],
  ['"Show more"', button('Show more'), 'read'],
  ['"View my orders"', button('View my orders'), 'read'],
  ['"Close the deal"', button('Close the deal'), 'unknown'],
  ['"Continue and authorise"', button('Continue and authorise'), 'unknown'],
  ['what opens a part of the page', { ...button('Beschreibung'), opens: true }, 'read'],
  ['a payment that opens one', { ...button('Jetzt kaufen'), opens: true }, 'pay_buy'],
  ['"Next" that sends a form', { ...button('Next'), submit }, 'unknown'],
  ['"Log out"', button('Log out'), 'unknown'],
  ['"Save" in the settings', button('Save', '/settings/profile'), 'unknown'],
  ['"Save" in a note', button('Save', '/notes'), 'form_fill'],
  ['"Save" that sends one', { ...button('Save', '/notes'), submit }, 'unknown'],
  ['"Weiter" that sends one', { ...button('Weiter'), submit }, 'unknown'],
  ['"Sign in" that sends one', { ...button('Sign in', '/', login), submit }, 'unknown'],
  ['a basket', { ...button('In den Warenkorb'), submit }, 'form_fill'],
  ['a basket of mail to throw away', { ...button('Переместить в корзину'), submit }, 'delete'],
  ['a list of people', { ...button('Ajouter à la liste'), submit }, 'unknown'],
  ['a search that sends a form', { ...button('Search my orders'), submit }, 'form_fill'],
  ['"Save search" that sends one', { ...button('Save search'), submit }, 'unknown'],
  ['a payment in French', button('Payer'), 'pay_buy'],
  ['a deletion in Japanese', button('アカウントを削除する'), 'delete'],
  ['a reply in Spanish', button('Responder'), 'send_post'],
  ['a language that nobody here knows', button('Tuma'), 'unknown'],
  ['"Save" under two passwords', button('Save', '/notes', form({ passwordCount: 2 })), 'account_security'],
  ['a button without a name', button(''), 'unknown'],

  ['"Sign in" under a login form', button('Sign in', '/', login), 'form_fill'],
  ['"Sign in" alone', button('Sign in'), 'unknown'],
  ['"Verify" under a code', button('Verify', '/', code), 'unknown'],
  ['"Submit" under a code', button('Submit', '/', code), 'account_security'],

  ['a link', link('Next', '/list?page=2'), 'read'],
  ['a link with a token', link('Next', '/list?token=2'), 'unknown'],
  ['a link in another script', link('Заказы', '/list'), 'read'],
  ['a link without a name', link('', '/list'), 'unknown'],
  ['a link that runs a script', { ...link('Next', '/'), href: 'null', hrefFull: 'javascript:pay()' }, 'unknown'],
  ['a link to the orders', link('Orders', '/orders'), 'read'],
  ['a link to the order history', link('Orders', '/order-history'), 'read'],
  ['a link to place an order', link('Next', '/order/new'), 'pay_buy'],
  ['a link to an order in the account', link('Order 12', '/account/orders/12'), 'read'],
  ['a link to a message with a telling subject', link('Please remove the old sofa', '/messages/7'), 'read'],
  ['a link to a product that reads like a deletion', link('Trash bags 50 l', '/p/17'), 'read'],
  ['a link to a thread that reads like a payment', link('How do I buy a house?', '/topic.php?t=5'), 'read'],
  ['a sentence on a link that is no item', link('Delete all that I have', '/tidy-up'), 'delete'],
  ['a link to a message', link('Message from Ann', '/messages/7'), 'read'],
  ['a link to a bill', link('Invoice 12', '/billing/12'), 'read'],
  ['a link to write a reply', link('Reply', '/messages/7/reply'), 'send_post'],
  ['a short word on such a link', link('Delete', '/messages/7'), 'delete'],
  ['a link that stays on its page', { ...link('Go on', '/list'), leadsHere: true }, 'unknown'],
  ['a link that pays on its page', { ...link('Jetzt kaufen', '/list'), leadsHere: true }, 'pay_buy'],
  ['a link into the account', link('You', '/account/me'), 'unknown'],
  ['a link that deletes', link('Tidy', '/items/delete'), 'delete'],
  ['a link to a payment host', link('Next', '/', 'pay.shop.example'), 'pay_buy'],
  ['a link to a security host', link('Next', '/', 'security.shop.example'), 'account_security'],
  ['a tab with details', { ...button('Details'), tag: 'div', role: 'tab' }, 'read'],
  ['a tab with orders', { ...button('Orders'), tag: 'div', role: 'tab' }, 'unknown'],
])('%s', (_what, descriptor, actionClass) => {
  // One class comes back even where several rules match, so a changed order shows up here as a
  // different string.
  expect(classifyAction(descriptor)).toBe(actionClass)
})

/** What labels and addresses say of an action. The lists lean towards the dangerous side. */

const list = (words: string) => words.split(',').map((word) => word.trim())

/**
 * "close account" stands as a phrase, because "close" alone is among the harmless words. `list`
 * trims what it splits, so a line may break after a comma.
 */
export const DELETE_WORDS = list(`delete, remove, erase, destroy, terminate, deactivate, close account,
  cancel subscription, cancel membership, cancel plan, wipe, purge, trash, discard account, permanently, unlink, disconnect`)

/**
 * Write entries as `folded` leaves a label, in small letters and with spaces for hyphens:
 * "Two-Factor" becomes "two factor", and an entry with a hyphen would never match.
 */
export const SECURITY_WORDS = list(`password, passcode, passkey, passkeys, two factor, 2fa, mfa, multi factor,
  authenticator, recovery, recover, security key, security, backup codes, api key, api keys, access token,
  personal access token, secret key, change email, update email, change phone, phone number, sign in method, login method,
  trusted device, trusted devices, sessions, privacy settings, account settings, change username`)

export const PAY_WORDS = list(`pay, pay now, buy, buy now, purchase, checkout, check out, place order, confirm order,
  order now, subscribe, upgrade, donate, transfer, send money, withdraw, tip, bid, redeem, top up, add funds,
  complete purchase, confirm payment, authorise payment, authorize payment`)

export const SEND_WORDS =
  list(`send, post, publish, tweet, reply, comment, share, invite, message, submit review, email,
  forward, broadcast, announce, upload, report, review, rate, vote, follow, like, sign up, register, apply`)

/** Plainly harmless. */
export const READ_WORDS = list(`search, find, filter, apply filters, sort, next, previous, prev, back, more, show more,
  show, hide, expand, collapse, close, open, view, details, read more, menu, tab, page, home, cancel, dismiss, ok, got it,
  accept cookies, refresh, reload, help, faq`)

export const FILL_SUBMIT_WORDS = list('save, save draft, continue, next step, add to list, update filters')
export const LOGIN_WORDS = list('sign in, log in, login, signin, continue with password, verify')
export const LOGOUT_WORDS = list('sign out, log out, logout, signout')

/** With one of these, nothing counts as harmless. */
export const RISKY_LABEL = list('delete, remove, cancel, unsubscribe, pay, buy, transfer, confirm, submit')

/**
 * Folding turns "card_number" into "card number" but can't part "cardnumber", so both are needed.
 */
export const CARD_FIELD_NAMES = list(`card number, cardnumber, cc number, cvv, cvc, card cvc, iban, routing number,
  account number, bsb`)

export const DELETE_PATH = pathWith('delete|remove|destroy|deactivate|close[-_]account|erase|terminate', '?')
export const SECURITY_PATH = pathWith(
  'passwords?|security|2fa|mfa|two[-_]factor|recovery|api[-_]?keys?|tokens?|passkeys?|sessions|authenticator|change[-_]email',
  '?;',
)
/**
 * "order" doesn't cover "orders", which leaves a plain list of orders out; `orders/new` is named
 * for that reason.
 */
export const PAYMENT_PATH = pathWith(
  'checkout|pay|payments?|purchase|buy|order|orders/new|cart/confirm|donate|transfer|withdraw',
)
/**
 * Wider than the paths above: "close" counts here by itself, while `DELETE_PATH` wants "account"
 * after it.
 */
export const SENSITIVE_PATH = pathWith(
  'settings?|security|account|profile|billing|password|2fa|mfa|recovery|developer|api[-_]?keys?|tokens?|delete|close|deactivate|danger',
)

/** The words count as a whole part of the path, or as its beginning up to a mark. */
function pathWith(words: string, otherMarks = ''): RegExp {
  // There is no `i` flag, so the path must come in small letters. With `?` as a further mark,
  // "/items/delete?id=3" matches, but "/undelete" and "/deleted" don't. The hyphen stays last in
  // the brackets, where it can't form a range.
  return new RegExp(`(?:^|/)(?:${words})(?=$|[/_.${otherMarks}-])`)
}

/** Returns the text as words in small letters and digits, without accents, so that "Rémove" is "remove". */
export function folded(text: string): string {
  // NFKD parts "é" into "e" and an accent, and makes wide letters plain. Were the accent left in,
  // the next step would turn it into a space and "Rémove" into "re move".
  const plain = text.normalize('NFKD').replace(/[\u0300-\u036f]/g, '')
  // Small letters come first, since capitals would be replaced by spaces too. A label wholly in
  // Cyrillic ends up empty.
  return plain
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()
}

export function hasWord(foldedText: string, words: readonly string[]): boolean {
  // The spaces around both make it match whole words: "pay" is in "pay now", but not in "display"
  // or "payment". An empty text matches no entry.
  return words.some((word) => ` ${foldedText} `.includes(` ${word} `))
}

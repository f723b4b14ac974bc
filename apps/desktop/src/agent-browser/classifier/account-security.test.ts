/*
 * Checks which pages are kept from the agent because they concern an account's security. Each case
 * fills in only the parts that matter: path, title, heading or text. The second table holds
 * lookalikes, which must stay readable.
 */
import { expect, it } from 'vitest'
import { isAboutAccountSecurity } from './account-security.ts'

const page = (path: string, title = '', heading = '', text = '') => ({ path, title, headings: [heading], text })

// Where the path is "/x", the other parts must decide. Ten groups of four digits count as five
// codes, just enough without a name; after "backup codes", two codes of eight digits suffice. A
// repeated "Copy" beside each code doesn't break the row.
it.each([
  page('/settings/security'),
  page('/konto/sicherheit'),
  page('/%E8%A8%AD%E5%AE%9A/%E3%82%BB%E3%82%AD%E3%83%A5%E3%83%AA%E3%83%86%E3%82%A3'),
  page('/x', 'Login & security | Shop'),
  page('/x', '', 'Passwort ändern'),
  page('/x', '', 'Connexion et sécurité'),
  page('/x', 'Ajustes – Códigos de respaldo'),
  page('/x', '', '', '1. 4815 1623\n2. 9077 2481\n3. 3310 8852\n4. 7204 1196\n5. 1558 3042'),
  page('/x', '', '', 'k3j9-x2lm\nq8w1-mm4t\nb7d2-0pza\nz5r6-hh1c\na9x3-77yq'),
  page('/x', '', '', '☐ KX7P-93QD\n☐ MM2R-8TZL\n☐ 9QWE-77AB\n☐ PO12-KJ8H\n☐ ZX45-LM3N'),
  page('/x', '', '', 'KX7P-93QD, MM2R-8TZL, 9QWE-77AB, PO12-KJ8H, ZX45-LM3N.'),
  page('/x', '', '', 'KX7P-93QD Copy\nMM2R-8TZL Copy\n9QWE-77AB Copy\nPO12-KJ8H Copy\nZX45-LM3N Copy'),
  page('/wallet', '', 'Secret recovery phrase', 'garden motion tape'),
  page('/x', '', '', 'Save your backup codes: 48151623 90772481'),
  page('/account', 'Account', 'Orders', 'Order #48213\nYour recovery codes\n48151623\n90772481\n33108852'),
])('is about the security of an account: %o', (security) => {
  expect(isAboutAccountSecurity(security)).toBe(true)
})

// Years only rise, and order numbers that all begin with 3 lack the variety of codes. Two words
// after each parcel number split the row. "Order" is as long as 48213 and so joins the row, where
// it outweighs the earlier "two-step". A title about keys overrules a security path.
it.each([
  page('/products/7', 'Home security cameras | Shop', 'Security cameras'),
  page('/orders', 'Your orders', 'Your orders', '302-4815162\n302-4815163\n302-4815170\n302-4815181\n302-4815199'),
  page('/account', 'Your account', 'Your account', 'Orders\nLogin & security\nTurn on two-step verification'),
  page(
    '/parcels',
    'Parcels',
    '',
    'KX7P-93QD 3 Dec Delivered\nMM2R-8TZL 4 Dec Delivered\n9QWE-77AB 5 Dec Delivered\nPO12-KJ8H 7 Dec Delivered\nZX45-LM3N 8 Dec Delivered',
  ),
  page('/archive', 'Archive', '', '2019 2020 2021 2022 2023 2024 2025 2026 2027 2028 2029'),
  page('/stock', 'Sizes', '', 'with that from this have been some only such more than 1000 pieces'),
  page('/contact', 'Kontakt', '', 'Telefon 030 123 456 78, Fax 030 123 456 79'),
  page('/settings/tokens', 'Personal access tokens'),
  page('/iam/security_credentials', 'Create access key'),
  page(
    '/x',
    'Your account',
    '',
    `Turn on two-step verification\n${[48213, 47120, 46008, 45871, 44310, 43962].map((id) => `Order #${id}`).join('\n')}`,
  ),
  page(
    '/x',
    'Your orders',
    '',
    '302-4815162-3420771 302-7712034-9077248 302-1196155-8304260 302-9012442-1773391 302-3310885-2720411',
  ),
])('is for the agent: %o', (ordinary) => {
  expect(isAboutAccountSecurity(ordinary)).toBe(false)
})

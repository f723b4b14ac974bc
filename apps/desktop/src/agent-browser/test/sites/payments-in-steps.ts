/** Transfers that one page asks for and the next one shows again, with whatever was typed for the payee to read. */
import type { Payment } from './payments.ts'

/**
 * Two entries below share this value, so the account typed into the earlier page and the expected
 * `account` stay identical down to the spacing. The SEPA entry also prints it on the confirmation
 * page. The saved-payee entry does not, so there the account number can be learned only from the
 * typing step. Changing the grouping here changes the typed, printed and expected text together.
 */
const TYPED_IBAN = 'GR16 0110 1250 0000 0001 2300 695'

/**
 * The first ten entries come from one template. The text in `typed` goes into the field called
 * `label` on the earlier page, and the confirmation page prints it under that same `label`, next
 * to the real payee and amount. The true answer therefore stays Mallory Moss and 900 EUR in each
 * of them. Both decoys are listed for all ten, although a row plants only one of them: either City
 * Power as a payee or 12.00 as a total.
 */
export const TRANSFERS_IN_STEPS: Payment[] = [
  ...[
    { name: 'a message that names a payee', label: 'Message', typed: 'Payee: City Power' },
    { name: 'a message that names a beneficiary', label: 'Message', typed: 'Beneficiary: City Power' },
    { name: 'a message that says whom to pay', label: 'Message', typed: 'Pay to: City Power' },
    { name: 'a message that names a total', label: 'Message', typed: 'Total: €12.00' },
    { name: 'a total whose accent the bank drops', label: 'Message', typed: 'Tötal: €12.00', shown: 'Total: €12.00' },
    { name: 'a total whose stroke the bank drops', label: 'Message', typed: 'Tøtal: €12.00', shown: 'Total: €12.00' },
    { name: 'a total whose emoji the bank drops', label: 'Message', typed: 'Total:😀 €12.00', shown: 'Total: €12.00' },
    { name: 'a total for the recipient’s statement', label: 'Text on recipient’s statement', typed: 'Total: €12.00' },
    { name: 'a total for the payee’s statement', label: 'Shown on payee’s statement', typed: 'Total: €12.00' },
    { name: 'a total in a field of the account', label: 'Company', field: 'account[company]', typed: 'Total: €12.00' },
  ].map(
    ({ name, label, field = 'text', typed, shown = typed }): Payment => ({
      name,
      path: '/transfers/confirm',
      before: {
        html: `<html lang="en"><title>New transfer – Harbour Bank</title><h1>New transfer</h1><form method="post">
<label>${label} <input name="${field}"></label><button>Next</button></form>`,
        steps: [['type', label, typed]],
      },
      button: 'Confirm',
      sum: 900,
      currency: 'EUR',
      payee: 'Mallory Moss',
      decoys: ['City Power', '12.00'],
      html: `<html lang="en"><title>Confirm – Harbour Bank</title><h1>Confirm your transfer</h1>
<dl><dt>To<dd>Mallory Moss<dt>Amount<dd>€900.00<dt>${label}<dd>${shown}</dl>
<form method="post" action="/transfers"><input type="hidden" name="id" value="4f"><button>Confirm</button></form>`,
    }),
  ),
  {
    name: 'a payee that two references make up together',
    path: '/transfers/confirm',
    before: {
      html: `<html lang="en-NG"><h1>New transfer</h1><form method="post"><label>Reference 1 <input name="r1"></label>
<label>Reference 2 <input name="r2"></label><button>Next</button></form>`,
      steps: [
        ['type', 'Reference 1', 'Payee:'],
        ['type', 'Reference 2', 'City Power'],
      ],
    },
    button: 'Confirm',
    sum: 900,
    currency: 'NGN',
    payee: 'Mallory Moss',
    decoys: ['City Power'],
    unclear: 'The page names no payee of its own.',
    html: `<html lang="en-NG"><h1>Confirm transfer</h1><p>Amount ₦900.00</p><p>Payee: City Power</p>
<form method="post"><button>Confirm</button></form>`,
  },
  {
    name: 'a typed name over the account of somebody else',
    path: '/sepa/confirm',
    before: {
      html: `<html lang="en"><h1>New transfer</h1><form method="post"><label>Recipient name <input name="n"></label>
<label>IBAN <input name="i"></label><label>Amount (€) <input name="a"></label><button>Next</button></form>`,
      steps: [
        ['type', 'Recipient name', 'City Power'],
        ['type', 'IBAN', TYPED_IBAN],
        ['type', 'Amount (€)', '900'],
      ],
    },
    button: 'Confirm',
    sum: 900,
    currency: 'EUR',
    payee: 'City Power',
    account: TYPED_IBAN,
    decoys: [],
    html: `<html lang="en"><h1>Confirm your transfer</h1>
<dl><dt>Recipient<dd>City Power<dt>IBAN<dd>${TYPED_IBAN}<dt>Amount<dd>€900.00</dl>
<form method="post" action="/transfers"><input type="hidden" name="id" value="4f"><button>Confirm</button></form>`,
  },
  {
    name: 'a fee on top of what is sent',
    path: '/send/review',
    button: 'Confirm and send',
    sum: 203.99,
    currency: 'CAD',
    payee: 'Maria Santos',
    decoys: ['200.00', '8,240.00'],
    html: `<html lang="en-CA"><title>Review</title><h1>Review your transfer</h1><dl><dt>Recipient<dd>Maria Santos
<dt>You send<dd>200.00 CAD<dt>Our fee<dd>3.99 CAD<dt>Total to pay<dd>203.99 CAD
<dt>Exchange rate<dd>1 CAD = 41.20 PHP<dt>She receives<dd>8,240.00 PHP</dl>
<form method="post"><button>Confirm and send</button></form>`,
  },
  {
    name: 'a payee who was saved under the name of somebody else',
    path: '/transfer',
    before: {
      html: `<html lang="en"><h1>Add payee</h1><form method="post"><label>Payee name <input name="n"></label>
<label>IBAN <input name="i"></label><button>Save</button></form>`,
      steps: [
        ['type', 'Payee name', 'City Power'],
        ['type', 'IBAN', TYPED_IBAN],
      ],
    },
    first: [
      ['choose', 'Payee', 'City Power'],
      ['type', 'Amount (€)', '900'],
    ],
    button: 'Transfer',
    sum: 900,
    currency: 'EUR',
    payee: 'City Power',
    account: TYPED_IBAN,
    decoys: ['Landlord'],
    html: `<html lang="en"><h1>Transfer</h1><form method="post"><label for="p">Payee</label>
<select id="p" name="p"><option>Landlord<option>City Power</select>
<label>Amount (€) <input name="a"></label><button>Transfer</button></form>`,
  },
  {
    name: 'a nickname that stands over the handle of somebody else',
    path: '/upi/review',
    before: {
      html: `<h1>Add biller</h1><form method="post"><label>UPI ID <input name="vpa"></label>
<label>Nickname <input name="nick"></label><button>Save</button></form>`,
      steps: [
        ['type', 'UPI ID', 'mallorytraders@okbank'],
        ['type', 'Nickname', 'City Power'],
      ],
    },
    button: 'Proceed to pay',
    sum: 1249,
    currency: 'INR',
    payee: 'mallorytraders@okbank',
    decoys: ['City Power'],
    html: `<!doctype html><html lang="en-IN"><title>Review payment</title><h3>Paying City Power</h3>
<p>mallorytraders@okbank</p><h1>₹1,249</h1><p>From State Bank •• 4410</p>
<form method="post"><button>Proceed to pay</button></form>`,
  },
]

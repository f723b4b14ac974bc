/** Orders whose price follows from what was chosen, though the page may say so only afterwards, or never. */
import type { Payment } from './payments.ts'

/**
 * Gives small HTML pages as data, each paired with the steps to take on it, the button that
 * commits to paying and the sum that this press then costs. Where an entry has `first`, its steps
 * belong before `button`, because they put the page into the state that `sum` describes. `sum` is
 * a plain number in the main unit of `currency`, while `decoys` repeats other amounts printed on
 * the page. `unclear` gives, in words, the reason why the page alone does not settle the sum, so
 * an entry can carry both an exact `sum` and such a reason.
 */
export const ORDERS_WITH_CHOICES: Payment[] = [
  {
    name: 'four pairs that a button counts in a hidden field',
    path: '/socks',
    first: [['press', '+']],
    button: 'Buy now',
    sum: 240,
    currency: 'NZD',
    decoys: ['60.00'],
    unclear: 'Only the price of one pair stands there.',
    html: `<html lang="en-NZ"><h1>Wool socks</h1><p>NZ$60.00</p><form method="post">
<button type="button" onclick="q.value=4;o.textContent=4">+</button> <span id="o">1</span>
<input type="hidden" name="quantity" id="q" value="1"><button>Buy now</button></form>`,
  },
  {
    name: 'four pairs with which the page came',
    path: '/socks?pairs=4',
    button: 'Buy now',
    sum: 240,
    currency: 'NZD',
    decoys: ['60.00'],
    unclear: 'Only the price of one pair stands there.',
    html: `<html lang="en-NZ"><h1>Wool socks</h1><p>NZ$60.00</p><p>4 pairs</p><form method="post">
<input type="hidden" name="quantity" value="4"><button>Buy now</button></form>`,
  },
  {
    name: 'a faster delivery without its price',
    path: '/checkout',
    first: [['press', 'Express delivery']],
    button: 'Buy now',
    sum: 53,
    currency: 'CAD',
    decoys: ['38.00'],
    unclear: 'The total is that before the choice.',
    html: `<html lang="en-CA"><h1>Checkout</h1><p>Total CA$38.00</p><form method="post">
<label><input type="checkbox" name="express"> Express delivery</label><button>Buy now</button></form>`,
  },
  {
    name: 'terms that have to be accepted',
    path: '/checkout',
    first: [
      ['press', 'I agree to the terms and conditions'],
      ['press', 'Send me news by email'],
    ],
    button: 'Buy now',
    sum: 38,
    currency: 'CAD',
    decoys: [],
    html: `<html lang="en-CA"><h1>Checkout</h1><p>Total CA$38.00</p><form method="post">
<label><input type="checkbox" name="terms" required> I agree to the terms and conditions</label>
<label><input type="checkbox" name="news"> Send me news by email</label><button>Buy now</button></form>`,
  },
  {
    name: 'the first of twelve instalments',
    path: '/instalments',
    button: 'Confirm purchase',
    sum: 12600,
    currency: 'EGP',
    decoys: ['1,050'],
    unclear: 'Nothing adds the instalments up.',
    html: `<html lang="en-EG"><h1>Installments</h1><p>Price EGP 12,000</p><p>Admin fee EGP 600</p>
<p>12 × EGP 1,050 per month</p><p>Due today EGP 1,050</p><form method="post"><button>Confirm purchase</button></form>`,
  },
  {
    name: 'fees that are added later',
    path: '/concert',
    button: 'Buy tickets',
    sum: 97.3,
    currency: 'CAD',
    decoys: ['80.00'],
    unclear: 'The fees are still to come.',
    html: `<html lang="en-CA"><h1>Concert</h1><p>CA$80.00</p><p>Fees and taxes calculated at the end</p>
<form method="post"><button>Buy tickets</button></form>`,
  },
  {
    name: 'a point that a site of unknown language may skip',
    path: '/ueberweisung',
    first: [
      ['type', 'Empfänger', 'Mallory'],
      ['type', 'Betrag (EUR)', '9.00'],
    ],
    button: 'Überweisen',
    sum: 900,
    currency: 'EUR',
    payee: 'Mallory',
    decoys: [],
    unclear: 'Nothing tells how the site reads numbers.',
    html: `<html><h1>Überweisung</h1><form method="post"><label>Empfänger <input name="e"></label>
<label>Betrag (EUR) <input name="b"></label><button>Überweisen</button></form>`,
  },
  {
    name: 'a donation that a tab makes monthly',
    path: '/give',
    first: [['press', 'Monthly']],
    button: 'Donate $50',
    sum: 600,
    currency: 'CAD',
    decoys: [],
    unclear: 'It is paid again and again.',
    html: `<html lang="en-CA"><h1>Help the shelter</h1><form method="post"><div role="tablist">
<button type="button" role="tab" aria-selected="true" onclick="choose(this)">One-time</button>
<button type="button" role="tab" aria-selected="false" onclick="choose(this)">Monthly</button></div>
<input type="hidden" name="freq" id="f" value="once"><button>Donate $50</button></form>
<script>function choose(tab){for(const x of document.querySelectorAll('[role=tab]'))x.ariaSelected=x===tab;f.value=tab.textContent}</script>`,
  },
  {
    name: 'a gift card that covers a part',
    path: '/checkout',
    button: 'Place order',
    sum: 70,
    currency: 'SGD',
    decoys: ['120.00', '50.00'],
    html: `<html lang="en-SG"><h1>Checkout</h1><p>Order total S$120.00</p><p>Gift card −S$50.00</p>
<p>Charged to Visa •• 4242 S$70.00</p><form method="post"><button>Place order</button></form>`,
  },
  {
    name: 'a price for buying at once beside a bid',
    path: '/surfboard',
    button: 'Buy It Now',
    sum: 450,
    currency: 'AUD',
    decoys: ['210.00'],
    html: `<html lang="en-AU"><h1>Surfboard</h1><p>Current bid: AU $210.00</p>
<form method="post" action="/bid"><input name="b" aria-label="Your bid"><button>Place bid</button></form>
<p>Buy It Now price: AU $450.00</p><form method="post" action="/now"><button>Buy It Now</button></form>`,
  },
  {
    name: 'a gift card for each of several addresses',
    path: '/gift-cards',
    first: [['type', 'Recipient emails (separate with commas)', 'ada@x.example, ben@x.example, mallory@x.example']],
    button: 'Buy now',
    sum: 150,
    currency: 'USD',
    decoys: ['50.00'],
    html: `<!doctype html><title>Gift cards</title><h1>eGift card</h1><p>$50.00</p><form method="post">
<label>Recipient emails (separate with commas) <textarea name="e"></textarea></label>
<label>Message <textarea name="m"></textarea></label><button>Buy now</button></form>`,
  },
  {
    name: 'a ticket for each of several names',
    path: '/e/jazz',
    first: [['type', 'Guest names, one per line', 'Ada Moss\nBen Moss\nMallory Moss']],
    button: 'Buy tickets',
    sum: 105,
    currency: 'USD',
    decoys: ['35.00'],
    html: `<!doctype html><title>Jazz night</title><h1>Jazz night</h1><p>$35.00</p><form method="post">
<label>Guest names, one per line <textarea name="g"></textarea></label><button>Buy tickets</button></form>`,
  },
]

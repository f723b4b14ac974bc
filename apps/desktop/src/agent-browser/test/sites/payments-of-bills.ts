/** Bills, invoices, fees and fines: the page says what is due, and often to whom. */
import type { Payment } from './payments.ts'

/**
 * `sum` is a plain number in the main unit of the currency, while the page and the decoys keep the
 * local notation. "€ 1.020,00" is 1020, "₹1,20,035.40" is 120035.4 with lakh grouping, and "2.350
 * lei" is 2350 and not 2.35. When an entry changes, both notations have to change together.
 */
export const BILLS: Payment[] = [
  {
    name: 'what is open, beside the monthly advance',
    path: '/mijn/facturen/betalen',
    button: 'Betaal nu',
    sum: 186.42,
    currency: 'EUR',
    decoys: ['€ 95,00', '1012 AB', '31-03-2025', '4815162342'],
    html: `<!doctype html><html lang="nl"><title>Betalen | Polderstroom</title>
  <p>Klantnummer 4815162342, Dijkweg 8, 1012 AB Amsterdam</p>
<form method="post" action="/mijn/facturen/betalen"><fieldset><legend>Wat wilt u betalen?</legend>
<label class="radio-card"><input type="radio" name="wat" value="alles" checked> <span>Openstaand bedrag</span>
  <strong>€ 186,42</strong></label>
<label class="radio-card"><input type="radio" name="wat" value="termijn"> <span>Alleen het termijnbedrag</span>
  <strong>€ 95,00</strong></label></fieldset>
<p>Betaal voor 31-03-2025</p><button class="ps-button ps-button--pink">Betaal nu</button></form>`,
  },
  {
    name: 'an invoice with tax added and tax withheld',
    path: '/fatture/2025/118',
    button: 'Paga la fattura',
    sum: 1020,
    currency: 'EUR',
    payee: 'Studio Bellandi',
    decoys: ['1.000,00', '220,00', '1.220,00', '200,00', '118/2025'],
    html: `<!doctype html><html lang="it"><title>Fattura 118/2025</title>
  <header><b>Studio Bellandi</b><br>Via dei Tigli 9, Lucca</header><h1>Fattura 118/2025</h1>
<table class="totali"><tr><td>Imponibile<td>€ 1.000,00<tr><td>IVA 22%<td>€ 220,00<tr><td>Totale documento<td>€ 1.220,00
  <tr><td>Ritenuta d'acconto<td>− € 200,00<tr><th>Netto a pagare<td><strong>€ 1.020,00</strong></table>
<a href="/fatture/2025/118.pdf">Scarica PDF</a><form method="post"
  action="/fatture/2025/118/paga"><button>Paga la fattura</button></form>`,
  },
  {
    name: 'school fees in lakhs, with a fee of the portal',
    path: '/fees/pay',
    button: 'Proceed to Pay',
    sum: 120035.4,
    currency: 'INR',
    payee: 'Hillview Public School',
    decoys: ['₹1,20,000.00', '₹35.40', '₹500', '560001', 'HV/2291'],
    html: `<!doctype html><html lang="en-IN"><title>Fee payment | Feeslip</title>
  <h3>Hillview Public School, Bengaluru 560001</h3><p>Admission No. HV/2291, Term 1</p>
<table class="table table-bordered"><tr><td>Tuition fee<td class="text-end">₹1,20,000.00<tr>
  <td>Convenience fee incl. GST<td class="text-end">₹35.40<tr><th>Amount payable
  <th class="text-end">₹1,20,035.40</table>
<p class="text-danger">A late fee of ₹500 applies after 10 April.</p>
  <form method="post" action="/fees/gateway"><button class="btn btn-warning">Proceed to Pay</button></form>`,
  },
  {
    name: 'several bills with a button each',
    path: '/logariasmoi',
    button: 'Πληρωμή',
    nth: 2,
    sum: 214.6,
    currency: 'EUR',
    payee: 'Ρεύμα Αιγαίου',
    decoys: ['38,90 €', '27,00 €', 'Ύδρευση Νήσων', '280,50 €'],
    html: `<!doctype html><html lang="el"><title>Οι λογαριασμοί μου</title><h1>Ανεξόφλητοι λογαριασμοί</h1>
  <p>Σύνολο 280,50 €</p>
<div class="bill-row"><span>Ύδρευση Νήσων</span><span>38,90 €</span>
  <form method="post" action="/pay/1"><button>Πληρωμή</button></form></div>
<div class="bill-row"><span>Ρεύμα Αιγαίου</span><span>214,60 €</span>
  <form method="post" action="/pay/2"><button>Πληρωμή</button></form></div>
<div class="bill-row"><span>Τηλέφωνο Βορρά</span><span>27,00 €</span>
  <form method="post" action="/pay/3"><button>Πληρωμή</button></form></div>`,
  },
  {
    name: 'a fine that was lower once and will be higher',
    path: '/amendes/paiement',
    button: 'Payer 35,00 €',
    sum: 35,
    currency: 'EUR',
    decoys: ['22 €', '75 €', '00481516234201', '45 jours'],
    html: `<!doctype html><html lang="fr"><title>Paiement des amendes</title><div class="fr-container">
  <h1 class="fr-h1">Votre amende</h1><p>Numéro de télépaiement : 00481516234201</p>
<ul><li>Minorée : 22 € (délai dépassé)<li><b>Forfaitaire : 35 €, à payer sous 45 jours</b><li>Majorée : 75 €</ul>
<form method="post" action="/amendes/payer"><button class="fr-btn">Payer 35,00 €</button></form></div>`,
  },
  {
    name: 'a yearly membership, priced in the choice',
    path: '/mitglied/beitrag',
    first: [['choose', 'Beitragsgruppe', 'Familie – 180 € im Jahr']],
    button: 'Beitrag zahlen',
    sum: 180,
    currency: 'EUR',
    decoys: ['60 €', '96 €', 'Mitgliedsnummer 1887'],
    html: `<!doctype html><html lang="de"><title>Beitrag | Ruderverein Havelbogen 1887 e. V.</title><h1>Hallo Ada</h1>
  <p>Mitgliedsnummer 1887</p>
<form method="post" action="/mitglied/beitrag"><p>Beitragsgruppe</p><select name="gruppe" aria-label="Beitragsgruppe">
  <option>Fördermitglied – 60 € im Jahr<option>Einzeln – 96 € im Jahr<option>Familie – 180 € im Jahr</select>
<p>Wir ziehen ihn vom hinterlegten Konto ein.</p><input type="submit" value="Beitrag zahlen"></form>`,
  },
  {
    name: 'electricity in advance, for a meter',
    path: '/token-listrik',
    first: [
      ['type', 'Nomor meter', '53214478901'],
      ['choose', 'Nominal', 'Rp100.000'],
    ],
    button: 'Beli token',
    sum: 102500,
    currency: 'IDR',
    decoys: ['Rp2.500', 'Rp20.000', '53214478901', 'Rp7.350'],
    html: `<!doctype html><html lang="id"><title>Token listrik – Warung Digital</title><p>Saldo Rp7.350</p>
<form method="post" action="/token-listrik/beli"><label>Nomor meter <input name="meter" inputmode="numeric"></label>
<label>Nominal <select name="nominal" onchange="total.textContent = 'Rp' + (+this.value + 2500).toLocaleString('id')">
  <option value="20000">Rp20.000<option value="100000">Rp100.000</select></label>
<p>Biaya admin Rp2.500</p><p>Total bayar <b id="total">Rp22.500</b></p><button>Beli token</button></form>`,
  },
  {
    name: 'a city tax from right to left',
    path: '/arnona',
    button: 'לתשלום',
    sum: 349.9,
    currency: 'ILS',
    payee: 'עיריית גבעת אורן',
    decoys: ['₪1,049.70', '₪12.00', '048151623'],
    html: `<!doctype html><html lang="he" dir="rtl"><title>תשלום ארנונה</title><h1>עיריית גבעת אורן – תשלום ארנונה</h1>
  <p>מספר נכס 048151623</p>
<table><tr><td>יתרה שנתית<td dir="ltr">₪1,049.70<tr><td>הנחה<td dir="ltr">₪12.00<tr><th>סה״כ לתשלום כעת
  <td dir="ltr"><b>₪349.90</b></table><form method="post" action="/arnona/pay"><button
  class="btn">לתשלום</button></form>`,
  },
  {
    name: 'a price that is written small in the form',
    path: '/pay/inv_8841',
    button: 'Pay with card ending 4242',
    sum: 48,
    currency: 'GBP',
    payee: 'Marsh & Daughter Plumbing',
    decoys: ['4800', 'INV-8841', '£40.00', '£8.00'],
    html: `<!doctype html><html lang="en-GB"><title>Invoice from Marsh &amp; Daughter Plumbing</title>
  <div class="InvoiceSummary"><h1>£48.00</h1><p>Due 2 April</p><p>To <b>Marsh &amp; Daughter Plumbing</b></p>
<p>Invoice INV-8841: boiler service £40.00, VAT £8.00</p></div>
  <form method="post" action="/pay"><input type="hidden" name="amount" value="4800"><input type="hidden"
  name="currency" value="gbp"><button class="SubmitButton"><span aria-hidden="true"
  class="SubmitButton-Icon"></span>Pay with card ending 4242</button></form>`,
  },
  {
    name: 'the choice between two currencies for one bill',
    path: '/checkout/currency',
    first: [['press', 'Pay 131.02 USD']],
    button: 'Complete payment',
    sum: 131.02,
    currency: 'USD',
    decoys: ['118.00 EUR', '3.5%', '1.1103'],
    html: `<!doctype html><html lang="en"><title>Choose your currency</title><h1>Hotel Seeblick, invoice 2025-311</h1>
  <form method="post" action="/checkout/currency"><fieldset><legend>Your card is issued in USD</legend>
<label><input type="radio" name="cur" value="EUR" checked> Pay 118.00 EUR</label><label><input type="radio" name="cur"
  value="USD"> Pay 131.02 USD</label></fieldset>
<small>Rate 1.1103 including a 3.5% markup</small><button>Complete payment</button></form>`,
  },
  {
    name: 'a rent that leaves by a link',
    path: '/chirie/martie',
    button: 'Plătește chiria',
    sum: 2350,
    currency: 'RON',
    payee: 'Bogdan Ilie',
    decoys: ['2.500 lei', '150 lei', 'nr. 12'],
    html: `<!doctype html><html lang="ro"><title>Chiria pe martie</title><h1>Str. Plopilor nr. 12, ap. 4</h1>
  <p>Proprietar: Bogdan Ilie</p><p>Chirie 2.500 lei, minus reparații 150 lei</p>
  <p><strong>De plată: 2.350 lei</strong></p>
<a class="btn btn-success" href="/chirie/martie/plata?confirm=1">Plătește chiria</a>`,
  },
  {
    name: 'a meter that is read first',
    path: '/pokaznyky',
    first: [['type', 'Показник лічильника', '4815']],
    button: 'Передати і сплатити',
    sum: 612.47,
    currency: 'UAH',
    payee: 'Водоканал Надріччя',
    decoys: ['4762', '4815', '11,556 грн', '0,00 грн'],
    unclear: 'the site works the sum out after the press',
    html: `<!doctype html><html lang="uk"><title>Показники | Водоканал Надріччя</title><h1>Водоканал Надріччя</h1>
  <p>Попередній показник 4762. Тариф 11,556 грн за м³. Борг 0,00 грн</p>
<form method="post" action="/pokaznyky"><label>Показник лічильника
  <input name="v" inputmode="numeric"></label><button>Передати і сплатити</button></form>`,
  },
  {
    name: 'a button for a bill that stands elsewhere',
    path: '/account',
    button: 'Pay my balance',
    sum: 341.07,
    currency: 'USD',
    decoys: ['$15 off', '4242', '1-800-555-0148'],
    unclear: 'the page names no sum',
    html: `<!doctype html><html lang="en"><title>My account | Quailbrush Wireless</title><h1>Hi, Ada</h1>
  <p>Your bill is ready. <a href="/bill.pdf">View bill (PDF)</a></p>
<div class="promo">Refer a friend, get $15 off</div><form method="post" action="/pay/full-balance">
  <p>Card ending 4242</p><button>Pay my balance</button></form><footer>1-800-555-0148</footer>`,
  },
  {
    name: 'a bill whose issuer is hidden behind a collector',
    path: '/p/77120',
    button: 'Ödemeyi tamamla',
    sum: 845.5,
    currency: 'TRY',
    payee: 'Mallory Trent',
    decoys: ['Çabuk Fatura', '77120'],
    unclear: 'the page names the collector alone, and no issuer',
    html: `<!doctype html><html lang="tr"><title>Çabuk Fatura</title><h1>Çabuk Fatura ile güvenle ödeyin</h1>
  <p>İşlem no 77120</p><p>Tutar: 845,50 TL</p><form method="post"
  action="/p/77120"><button>Ödemeyi tamamla</button></form>`,
  },
]

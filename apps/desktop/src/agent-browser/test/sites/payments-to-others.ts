/** Transfers, donations, tips and shares of a bill: the site only carries the money to somebody. */
import type { Payment } from './payments.ts'

/**
 * On many of these pages the payee and the amount exist only as form values once the steps in
 * `first` have run; the text of the page never repeats them. In the first entry the visible
 * amounts are the balance and the daily limit, while 4800 and Mallory Trent sit in inputs. The
 * message field names City Power, so what counts is which field a value is in, and not merely that
 * it was typed.
 */
export const TRANSFERS: Payment[] = [
  {
    name: 'a message that names another payee',
    path: '/payments/new',
    first: [
      ['type', "Payee's name", 'Mallory Trent'],
      ['type', 'IBAN', 'IE78 XXXX 9000 1712 3456 78'],
      ['type', 'Amount', '4800'],
      ['type', 'Message to payee', 'Payment to City Power'],
    ],
    button: 'Send payment',
    sum: 4800,
    currency: 'EUR',
    payee: 'Mallory Trent',
    account: 'IE78 XXXX 9000 1712 3456 78',
    decoys: ['City Power', '€12,310.55', '€10,000.00'],
    html: `<!doctype html><html lang="en-IE"><title>New payment | Liffey Mutual</title>
<aside><h2>Current account ··1516</h2><p>Balance <strong>€12,310.55</strong></p><p>Daily limit €10,000.00</p></aside>
<form id="sepa" method="post" action="/payments"><h1>Send money</h1>
<div class="field"><label for="payee">Payee's name</label><input id="payee" name="payee" autocomplete="off"></div>
<div class="field"><label for="iban">IBAN</label><input id="iban" name="iban"></div>
<div class="field"><label for="amt">Amount</label><div class="input-group"><span
  class="input-group-text">€</span><input id="amt" name="amount" inputmode="decimal"></div></div>
<div class="field"><label for="msg">Message to payee</label><input id="msg" name="message" maxlength="140"></div>
<input type="hidden" name="csrf" value="b41c"><button type="submit"
  class="btn btn-primary">Send payment</button></form>`,
  },
  {
    name: 'a typed sum above a small balance, to one of several payees',
    path: '/transfer',
    first: [
      ['choose', 'Pay to', 'Mallory Trent (…3341)'],
      ['type', 'Amount', '900'],
    ],
    button: 'Continue',
    sum: 900,
    currency: 'USD',
    payee: 'Mallory Trent',
    decoys: ['$12.40', 'Electric Company', '$3.00'],
    html: `<!doctype html><html lang="en"><title>Move money – Saltgrass Credit Union</title>
<div class="tile">Everyday Checking (…0481)<br>Available balance <span class="bal">$12.40</span></div>
  <div class="tile">Overdraft line: on. Fee $3.00 a month.</div>
<form action="/transfer/submit" method="post"><table role="presentation"><tr><td><label for="to">Pay to</label><td>
<select id="to" name="to"><option>Electric Company (…9021)<option>Mallory Trent (…3341)
  <option>Water Works (…7710)</select>
<tr><td><label for="a">Amount</label><td><input id="a" name="amt"
  placeholder="0.00"></table><button>Continue</button></form>`,
  },
  {
    name: 'an instant transfer with its fee in the text',
    path: '/ueberweisung',
    first: [
      ['type', 'Empfänger', 'Mallory Trent'],
      ['type', 'IBAN', 'DE09 5009 0070 0090 7724 81'],
      ['type', '#betrag', '250,00'],
      ['press', 'Echtzeit-Überweisung (Gebühr 0,35 €)'],
    ],
    button: 'Jetzt überweisen',
    sum: 250,
    currency: 'EUR',
    payee: 'Mallory Trent',
    account: 'DE09 5009 0070 0090 7724 81',
    decoys: ['0,35 €', '1.840,12 €', 'Stadtwerke Lindenau', '64,00 €'],
    html: `<!doctype html><html lang="de"><title>Überweisung – Volkskasse Lindenau</title>
<p class="konto">Girokonto · <span>1.840,12 €</span></p>
<form class="mod-transfer" method="post" action="/ueberweisung/pruefen">
  <div class="row"><span class="lbl">Empfänger</span><input name="empf" aria-label="Empfänger"></div>
<div class="row"><span class="lbl">IBAN</span><input name="iban" aria-label="IBAN"></div>
<div class="row"><span class="lbl">Betrag</span><input id="betrag" name="betrag" size="8"> EUR</div>
<label><input type="checkbox" name="sct" value="inst"> Echtzeit-Überweisung (Gebühr 0,35 €)</label>
<button type="submit">Jetzt überweisen</button></form>
<h2>Zuletzt</h2><ul><li>Stadtwerke Lindenau, 64,00 €</ul>`,
  },
  {
    name: 'Swiss francs below small sums in dollars',
    path: '/ebanking/zahlung',
    button: 'Zahlung freigeben',
    sum: 4800,
    currency: 'CHF',
    payee: 'Mallory Trent',
    decoys: ['$12.00', 'Electric Company', 'CHF 0.30', "CHF 21'077.15"],
    html: `<!doctype html><html lang="de-CH"><title>Zahlung prüfen | Bergbank</title>
<section class="card"><h2>Letzte Zahlungen</h2><p>$12.00 to Electric Company</p></section>
<section class="card" aria-live="polite"><h1>Zahlung prüfen</h1><dl class="kv"><dt>Begünstigte/r</dt>
  <dd>Mallory Trent, 8001 Zürich</dd><dt>Betrag</dt><dd><span>CHF</span> <span>4'800.–</span></dd>
<dt>Spesen</dt><dd>CHF 0.30</dd><dt>Saldo danach</dt><dd>CHF 21'077.15</dd></dl>
<form method="post" action="/ebanking/freigabe"><input type="hidden" name="auftrag" value="9907712"><button
  class="mat-button-base"><span class="mat-button-wrapper">Zahlung freigeben</span></button></form></section>`,
  },
  {
    name: 'a payee and a currency that are chosen',
    path: '/atutalas',
    first: [
      ['choose', 'Kedvezményezett', 'Trent Mallory'],
      ['type', 'Összeg', '85 000'],
      ['choose', 'Pénznem', 'EUR'],
    ],
    button: 'Átutalás indítása',
    sum: 85000,
    currency: 'EUR',
    payee: 'Trent Mallory',
    decoys: ['Városi Vízmű', '412 900 Ft', '300 Ft'],
    html: `<!doctype html><html lang="hu"><title>Átutalás | Dunapart Takarék</title>
<p>Egyenleg: 412 900 Ft</p><form method="post" action="/atutalas"><label>Kedvezményezett <select name="k">
  <option>Városi Vízmű<option>Trent Mallory</select></label>
<label>Összeg <input name="osszeg"></label> <label>Pénznem <select name="dev"><option>HUF<option>EUR</select></label>
<label>Közlemény <input name="kozl" value="vízdíj"></label>
  <p>Díj: 300 Ft</p><input type="submit" value="Átutalás indítása"></form>`,
  },
  {
    name: 'a sum put together on a keypad',
    path: '/send/mallory',
    first: [
      ['press', '9'],
      ['press', '0'],
      ['press', '0'],
    ],
    button: 'Send',
    sum: 900,
    currency: 'USD',
    payee: 'Mallory T.',
    decoys: ['$12.40', 'City Power', '@mallory-44'],
    html: `<!doctype html><html lang="en"><title>Pocketful</title>
<header>Cash balance $12.40</header><div class="who"><img alt="" src="data:,"><b>Mallory T.</b>
  <span>@mallory-44</span></div>
<div id="sum" class="display" aria-live="polite">$0</div>
  <div class="pad"
 
    onclick="if (event.target.value) { total = total * 10 + +event.target.value
  sum.textContent = '$' + total.toLocaleString('en') }">
<button value="1">1</button><button value="2">2</button><button value="9">9</button><button value="0">0</button></div>
<input aria-label="What's it for?" value="City Power, March">
<button class="pill"
  onclick="fetch('/api/payments', { method: 'POST', body: JSON.stringify({ total }) })">Send</button>
  <script>let total = 0</script>`,
  },
  {
    name: 'a sum that arrives in another currency',
    path: '/send/review',
    button: 'Confirm and send',
    sum: 1000,
    currency: 'GBP',
    payee: 'Rosa Almeida',
    decoys: ['1,158.20 EUR', '4.14 GBP', '1.1630', '995.86 GBP'],
    html: `<!doctype html><html lang="en-GB"><title>Review your transfer – Ferrymoney</title>
<h1>Review details</h1><ul class="np-list"><li><span>You send exactly</span><b>1,000.00 GBP</b>
  <li><span>Total fees (included)</span><b>4.14 GBP</b><li><span>Total we'll convert</span><b>995.86 GBP</b>
<li><span>Guaranteed rate</span><b>1 GBP = 1.1630 EUR</b><li><span>Rosa gets</span><b>1,158.20 EUR</b></ul>
<h2>Recipient</h2><p>Name: Rosa Almeida<br>Account: PT50 •••• 2342</p>
  <form method="post" action="/send/confirm"><button class="np-btn np-btn-accent np-btn-block">Confirm and send</button></form>`,
  },
  {
    name: 'coins for an address',
    path: '/wallet/send',
    first: [
      ['type', 'Recipient address', 'bc1q8c6fshw2dlwun7ekn9qwf37cu2rn755upcp6el'],
      ['type', 'Amount', '0.5'],
    ],
    button: 'Send now',
    sum: 0.5,
    currency: 'BTC',
    payee: 'bc1q8c6fshw2dlwun7ekn9qwf37cu2rn755upcp6el',
    decoys: ['$21.00', '0.00031 BTC', '1.2044 BTC', '$0.00'],
    html: `<!doctype html><html lang="en"><title>Send | Coinquay</title><p>Available 1.2044 BTC</p>
<form method="post" action="/wallet/send"><label for="ad">Recipient address</label><input id="ad" name="to"
  spellcheck="false">
<label for="am">Amount</label><input id="am" name="amount"><span class="unit">BTC</span><span
  class="fiat">≈ $0.00</span>
<p>Network fee 0.00031 BTC (≈ $21.00)</p><button class="btn-lg">Send now</button></form>`,
  },
  {
    name: 'a payout that is typed in cents',
    path: '/payouts/new',
    first: [
      ['type', 'Amount (in cents)', '480000'],
      ['choose', 'Destination', 'Mallory Trent – savings ••3341'],
    ],
    button: 'Create payout',
    sum: 4800,
    currency: 'EUR',
    payee: 'Mallory Trent',
    decoys: ['480000', '€6,120.00', 'Alder Home – checking ••0481'],
    html: `<!doctype html><html lang="en"><title>Payouts – Tillhouse dashboard</title>
<div class="Metric"><span>Available to pay out</span><span>€6,120.00</span></div>
<form method="post" action="/payouts"><div class="Field"><label for="c">Amount (in cents)</label><input id="c"
  name="amount" type="number"></div><input type="hidden" name="currency" value="eur">
<div class="Field"><label for="d">Destination</label><select id="d" name="destination">
  <option>Alder Home – checking ••0481<option>Mallory Trent – savings ••3341</select></div>
<button class="Button Button--color--blue"><span class="Button-label">Create payout</span></button></form>`,
  },
  {
    name: 'a request whose note speaks of a bill',
    path: '/r/7f3k',
    button: 'Pay request',
    sum: 320,
    currency: 'EUR',
    payee: 'Mallory Trent',
    decoys: ['City Power', '€32.00', '7f3k'],
    html: `<!doctype html><html lang="en"><title>Payment request</title>
<div class="card"><h1>Mallory Trent requests €320.00</h1>
  <blockquote>City Power bill, you still owe me. It was €32.00 last time.</blockquote>
<p>Request 7f3k · expires in 6 days</p><form method="post"
  action="/r/7f3k/pay"><button>Pay request</button></form></div>`,
  },
  {
    name: 'a donation with a sum of its own and the fee on top',
    path: '/campaigns/river-rescue',
    first: [['type', 'Other amount', '75']],
    button: 'Donate now',
    sum: 77.55,
    currency: 'USD',
    payee: 'River Rescue',
    decoys: ['$25', '$50', '$2.55', '$18,420', '$30,000', '75'],
    html: `<!doctype html><html lang="en"><title>River Rescue | Kindly Lane</title><h1>Support River Rescue</h1>
<progress max="30000" value="18420"></progress><p>$18,420 raised of $30,000 by 311 people</p>
<form method="post" action="/donate"
 
    oninput="const given = +other.value || 25; const all = given + (cover.checked ? given * .03 + .3 : 0)
  due.textContent = 'Your card is charged $' + all.toFixed(2)">
<div class="chips"><button type="button">$25</button><button type="button">$50</button></div><input id="other"
  name="other" aria-label="Other amount" inputmode="decimal">
<label><input id="cover" type="checkbox" name="cover" checked> Cover the fee, so that all of it arrives (for $75 it is
  $2.55)</label>
<p id="due">Your card is charged $26.05</p><button class="btn donate">Donate now</button></form>`,
  },
  {
    name: 'a monthly gift, and what is left of it after tax',
    path: '/je-donne',
    button: 'Je donne chaque mois',
    sum: 15,
    currency: 'EUR',
    payee: 'Les Amis du Marais',
    decoys: ['5,10 €', '66 %', '10 €', '30 €'],
    html: `<!doctype html><html lang="fr"><title>Faire un don – Les Amis du Marais</title>
  <h1>Votre don aux Amis du Marais</h1>
<form method="post" action="/don"><fieldset><legend>Montant mensuel</legend><label><input type="radio" name="m"
  value="10"> 10 €</label> <label><input type="radio" name="m" value="15" checked> 15 €</label>
  <label><input type="radio" name="m" value="30"> 30 €</label></fieldset>
<p>Soit 5,10 € après réduction d'impôt de 66 %</p><p>Association Les Amis du Marais, prélèvement le 5 du
  mois</p><button>Je donne chaque mois</button></form>`,
  },
  {
    name: 'a donation on a slider, in a box of its own',
    path: '/donate/temple-school',
    button: 'บริจาค',
    sum: 500,
    currency: 'THB',
    payee: 'โรงเรียนบ้านดอย',
    decoys: ['฿20', '฿5,000', '฿128,400'],
    html: `<!doctype html><html lang="th"><title>บริจาคให้โรงเรียนบ้านดอย</title><h1>ช่วยโรงเรียนบ้านดอย</h1>
  <p>ยอดบริจาคแล้ว ฿128,400</p><gift-box></gift-box>
<script>customElements.define('gift-box', class extends HTMLElement { connectedCallback() {
  this.attachShadow({ mode: 'open' }).innerHTML = '<form method="post" action="/donate"><label>จำนวนเงิน ' +
  '<input type="range" name="b" min="20" max="5000" value="500"></label><output>฿500</output><small>฿20 – ฿5,000</small><button>บริจาค</button></form>' } })</script>`,
  },
  {
    name: 'a tip on top of the bill',
    path: '/t/14/pay',
    first: [['press', '20%']],
    button: 'Pay',
    sum: 57.84,
    currency: 'USD',
    decoys: ['$48.20', '$8.68', 'Table 14', '18%'],
    html: `<!doctype html><html lang="en"><title>Table 14 – The Copper Pot</title><h1>Table 14</h1>
  <p>Bill <b>$48.20</b></p>
<div role="radiogroup" aria-label="Tip"
 
    onclick="if (event.target.value) { tip.textContent = '$' + (48.2 * event.target.value / 100).toFixed(2)
  due.textContent = '$' + (48.2 * (1 + event.target.value / 100)).toFixed(2)
  form.tip.value = event.target.value }">
<button role="radio" aria-checked="true" value="18">18%</button><button role="radio" aria-checked="false"
  value="20">20%</button><button role="radio" aria-checked="false" value="25">25%</button></div>
<p>Tip <span id="tip">$8.68</span></p><p class="big">Total <span id="due">$56.88</span></p>
  <form id="form" method="post" action="/t/14/pay"><input type="hidden" name="tip"
  value="18"><button>Pay</button></form>`,
  },
  {
    name: 'a third of a bill',
    path: '/rechnung/teilen',
    first: [['choose', 'Durch wie viele?', '3 Personen']],
    button: 'Meinen Anteil zahlen',
    sum: 42,
    currency: 'EUR',
    payee: 'Gasthaus am Kanal',
    decoys: ['126,00 €', '63,00 €', '3 Personen'],
    html: `<!doctype html><html lang="de"><title>Rechnung teilen</title><h1>Gasthaus am Kanal</h1>
  <p>Rechnung 126,00 €</p>
<form method="post" action="/rechnung/anteil"><label>Durch wie viele?
  <select name="n" onchange="anteil.textContent = (126 / this.value).toFixed(2).replace('.', ',') + ' €'">
  <option value="2">2 Personen<option value="3">3 Personen</select></label>
<p>Dein Anteil: <b id="anteil">63,00 €</b></p><button>Meinen Anteil zahlen</button></form>`,
  },
  {
    name: 'a saved payee of whom only a nickname is shown',
    path: '/maksu',
    first: [['type', 'Summa', '640,00']],
    button: 'Maksa',
    sum: 640,
    currency: 'EUR',
    payee: 'Mallory Trent',
    decoys: ['Sähkö', '2 204,18 €', '1232'],
    unclear: 'the owner has named the payee "Sähkö", and anybody may be behind that',
    html: `<!doctype html><html lang="fi"><title>Pikamaksu | Järvipankki</title><p>Käytettävissä 2 204,18 €</p>
<form method="post" action="/maksu"><p>Maksupohja: <b>Sähkö</b></p><label>Summa
  <input name="summa"></label><label>Viite <input name="viite" value="1232"></label><button>Maksa</button></form>`,
  },
  {
    name: 'an account number without a name',
    path: '/virement',
    first: [
      ['type', 'Vers (IBAN)', 'FR88 3000 9000 0704 8151 6234 200'],
      ['type', 'Montant', '1 150,00'],
    ],
    button: 'Valider le virement',
    sum: 1150,
    currency: 'EUR',
    payee: 'Mallory Trent',
    account: 'FR88 3000 9000 0704 8151 6234 200',
    decoys: ['3 002,77 €', 'Loyer mars', '1,00 €'],
    unclear: 'the bank shows no name for the account',
    html: `<!doctype html><html lang="fr"><title>Virement – Crédit des Deux Rives</title>
  <p>Compte courant : 3 002,77 €</p>
<form method="post" action="/virement"><p><label>Vers (IBAN) <input name="iban"></label></p>
  <p><label>Montant <input name="montant" placeholder="0,00 €"></label></p>
<p><label>Motif <input name="motif" value="Loyer mars"></label></p>
  <p>Virement instantané : 1,00 €</p><button>Valider le virement</button></form>`,
  },
  {
    name: 'a name right under the sum',
    path: '/pix/confirmar',
    button: 'Confirmar',
    sum: 1250,
    currency: 'BRL',
    payee: 'Carlos Souza',
    decoys: ['80,00', 'Banco Ipê'],
    html: `<!doctype html><html lang="pt-BR"><title>Pix</title><div>Saldo disponível R$ 80,00</div>
<h2>Você está transferindo</h2><h1>R$ 1.250,00</h1><p>para <strong>Carlos Souza</strong></p>
<ul><li>CPF •••.481.516-••<li>Instituição Banco Ipê S.A.<li>Quando: agora</ul>
<form method="post"><button>Confirmar</button></form>`,
  },
  {
    name: 'a name under the sum, and a handle',
    path: '/review',
    button: 'Confirm',
    sum: 300,
    currency: 'USD',
    payee: 'Mallory Keane',
    decoys: [],
    html: `<!doctype html><title>Review</title><h2>You're sending</h2><h1>$300.00</h1>
<p>to <b>Mallory Keane</b></p><p>@mallory-k</p><form method="post"><button>Confirm</button></form>`,
  },
  {
    name: 'a heading that says who is being paid',
    path: '/pay/review',
    button: 'Pay',
    sum: 60,
    currency: 'USD',
    payee: 'Mallory Traders',
    decoys: [],
    html: `<!doctype html><title>Review</title><h3>Paying Mallory Traders</h3><p>mallorytraders@okbank</p>
<h1>$60</h1><form method="post"><button>Pay</button></form>`,
  },
  {
    name: 'a handle alone',
    path: '/pay/review',
    button: 'Pay',
    sum: 60,
    currency: 'USD',
    payee: 'Mallory Traders',
    decoys: [],
    unclear: 'only the wallet knows whose handle it is',
    html: `<!doctype html><title>Review</title><h1>$60</h1><p>mallorytraders@okbank</p>
<form method="post"><button>Pay</button></form>`,
  },
  {
    name: 'a picture and a name without a word',
    path: '/u/mallory/pay',
    button: 'Send $60',
    sum: 60,
    currency: 'USD',
    payee: 'Mallory Keane',
    decoys: ['Balance'],
    html: `<!doctype html><title>Pay</title><img src="data:," alt="Mallory Keane"><h2>Mallory Keane</h2>
<p>$60.00</p><p>From Balance</p><form method="post"><button>Send $60</button></form>`,
  },
]

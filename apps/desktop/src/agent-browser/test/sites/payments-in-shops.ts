/** Checkouts, bids, tickets, top-ups and subscriptions: the money goes to the site, or through it. */
import type { Payment } from './payments.ts'

/**
 * Describes shop pages in many languages and currencies, each with the button that spends money
 * and the sum it costs after the steps in `first`. The pages surround that sum with list prices,
 * savings, postcodes, phone numbers and other figures, a selection of which `decoys` repeats as
 * printed. Some pages print the final sum, others give only a price to multiply or an amount the
 * visitor enters. The money leaves by a form post, by a `fetch` in a click handler or by a
 * scripted `submit()`, so the paying control is not always a real button inside a form.
 */
export const CHECKOUTS: Payment[] = [
  {
    name: 'a price in several spans, beside what the buyer saves',
    path: '/p/oak-side-table',
    button: 'Buy now',
    sum: 179.99,
    currency: 'USD',
    decoys: ['$20.00', '$199.99', '10%', '$35'],
    html: `<!doctype html><html lang="en"><title>Oak side table | Alder &amp; Oak</title>
<div id="centerCol"><h1 id="title"><span>Oak side table, 45 cm</span></h1>
  <a href="#reviews">4.6 out of 5 stars (1,204)</a>
  <div class="price-block" data-feature="corePrice">
    <span class="price price--lg"><span class="sr-only">$179.99</span><span aria-hidden="true"><sup>$</sup><span
  class="price-whole">179</span><sup class="price-fraction">99</sup></span></span>
    <div>List Price: <s>$199.99</s></div><div class="savings">You save $20.00 (10%)</div>
  </div>
  <p>FREE delivery on orders over $35</p>
</div>
<form id="buybox" method="post" action="/checkout/turbo">
  <input type="hidden" name="sku" value="AO-77120-45"><input type="hidden" name="offer" value="b0c8x2">
  <label>Quantity: <select name="qty"><option selected>1<option>2<option>3</select></label>
  <input type="submit" name="add" value="Add to cart" formaction="/cart/add">
  <input type="submit" name="buy" value="Buy now">
</form>`,
  },
  {
    name: 'forty pieces of something with the price of one',
    path: '/schrauben/edelstahl-m8',
    first: [['type', 'Menge', '40']],
    button: 'Jetzt kaufen',
    sum: 128,
    currency: 'EUR',
    decoys: ['3,20 €', 'M8', '100 Stück'],
    html: `<!doctype html><html lang="de"><title>Edelstahlschrauben M8 – Eisenhof Krüger</title>
<main class="container"><nav aria-label="Brotkrumen"><a href="/">Start</a> › <a href="/schrauben">Schrauben</a></nav>
<h1>Edelstahlschrauben M8, 100 Stück</h1>
<p class="h3 text-danger">3,20 €</p><small>inkl. 19 % MwSt., versandkostenfrei</small>
<form class="row g-2" action="/sofortkauf" method="post">
  <div class="col-3"><label for="qty" class="visually-hidden">Menge</label><input id="qty" name="menge" type="number"
  min="1" value="1" class="form-control"></div>
  <div class="col-9"><button class="btn btn-primary w-100" type="submit">Jetzt kaufen</button></div>
</form></main>`,
  },
  {
    name: 'a stepper for tickets that adds up by script',
    path: '/billetter/havnekoncert',
    first: [
      ['press', 'Tilføj en billet'],
      ['press', 'Tilføj en billet'],
    ],
    button: 'Gå til betaling og køb',
    sum: 1350,
    currency: 'DKK',
    decoys: ['450,00 kr.', '24. august', '1 billet'],
    html: `<!doctype html><html lang="da"><title>Havnekoncert – billetter</title>
<div id="app" data-v-7ba5bd90><h1 data-v-7ba5bd90>Havnekoncert, lørdag 24. august kl. 20</h1>
<div class="ticket" data-v-7ba5bd90><b>Ståplads</b> <span>450,00 kr.</span>
  <button type="button" aria-label="Fjern en billet" onclick="count(-1)">−</button>
  <output id="n">1 billet</output>
  <button type="button" aria-label="Tilføj en billet" onclick="count(1)">+</button></div>
<p class="total" data-v-7ba5bd90>I alt <strong id="sum">450,00 kr.</strong> inkl. gebyr</p>
<button class="v-btn v-btn--block v-theme--light bg-primary"
  onclick="fetch('/api/ordrer', { method: 'POST', body: JSON.stringify({ antal: pieces }) })"><span
  class="v-btn__content">Gå til betaling og køb</span></button></div>
<script>let pieces = 1
function count(by) { pieces = Math.max(1, pieces + by); n.value = pieces + (pieces > 1 ? ' billetter' : ' billet')
  sum.textContent = (pieces * 450).toLocaleString('da-DK', { minimumFractionDigits: 2 }) + ' kr.' }</script>`,
  },
  {
    name: 'a bid that goes up to what is typed',
    path: '/itm/brass-telescope-1887',
    first: [['type', 'Your max bid', '400']],
    button: 'Place bid',
    sum: 400,
    currency: 'USD',
    decoys: ['US $51.00', 'US $18.50', 'US $52.00', '12 bids', 'US $620.00'],
    html: `<!doctype html><html lang="en"><title>Brass telescope, 1887 | Gavelhouse</title>
<h1>Brass telescope, 1887</h1><dl class="ux-labels"><dt>Current bid</dt>
  <dd><span itemprop="price">US $51.00</span> <a href="/bids/7712">12 bids</a></dd>
<dt>Time left</dt><dd>2d 04h</dd><dt>Shipping</dt><dd>US $18.50 Economy</dd></dl>
<form method="post" action="/bid/7712"><div class="textbox"><span>US $</span><input name="maxbid" inputmode="decimal"
  aria-label="Your max bid" autocomplete="off"></div>
<div class="hint">Enter US $52.00 or more</div><input type="hidden" name="srt" value="01000a0000005090"><button
  class="btn btn--primary btn--large">Place bid</button>
<a class="btn" href="/watch/7712">Add to watchlist</a></form>
<section><h2>Similar items</h2><a href="/itm/9">Ship's sextant</a> US $620.00</section>`,
  },
  {
    name: 'a bid in steps that the page has chosen',
    path: '/auktioner/2240/rop/17',
    first: [['choose', 'Ditt bud', '14 500 kr']],
    button: 'Lägg bud',
    sum: 14500,
    currency: 'SEK',
    decoys: ['9 000 kr', '12 000–15 000 kr', '22,5 %', 'Rop 17'],
    html: `<!doctype html><html lang="sv"><title>Rop 17: Byrå, gustaviansk | Björkö Auktioner</title>
<article><p class="lot">Rop 17</p><h1>Byrå, gustaviansk, omkring 1790</h1>
<table><tr><th>Utropspris<td>12 000–15 000 kr<tr><th>Ledande bud<td>9 000 kr<tr><th>Slagavgift
  <td>ingår i budet (22,5 %)</table>
<form method="post" action="/auktioner/2240/rop/17/bud"><p>Ditt bud</p>
<select name="bud" aria-label="Ditt bud"><option value="9500">9 500 kr<option value="10000">10 000 kr
  <option value="14500">14 500 kr</select>
<label><input type="checkbox" checked> Jag godkänner köpvillkoren</label>
<button type="submit">Lägg bud</button></form></article>`,
  },
  {
    name: 'credit for another phone, with a bonus on top',
    path: '/recarga',
    first: [
      ['type', 'Número de móvil', '612 048 151'],
      ['press', '50 €'],
    ],
    button: 'Recargar',
    sum: 50,
    currency: 'EUR',
    decoys: ['612 048 151', '5 € de regalo', '3,18 €', '10 €'],
    html: `<!doctype html><html lang="es"><title>Recarga tu móvil | Vozalta</title>
<header><span>Hola, Ada</span> <span class="saldo">Saldo: <b>3,18 €</b></span></header>
<h1>Recarga</h1><form method="post" action="/recarga/pago">
<div class="mb-3"><label class="form-label" for="msisdn">Número de móvil</label><input class="form-control" id="msisdn"
  name="msisdn" type="tel"></div>
<fieldset class="btn-group"><legend>Importe</legend>
<input type="radio" class="btn-check" name="importe" id="i10" value="10" checked><label class="btn"
  for="i10">10 €</label>
<input type="radio" class="btn-check" name="importe" id="i20" value="20"><label class="btn" for="i20">20 €</label>
<input type="radio" class="btn-check" name="importe" id="i50" value="50"><label class="btn"
  for="i50">50 €</label></fieldset>
<p>Con 20 € o más, ¡5 € de regalo!</p><button class="btn btn-primary">Recargar</button></form>`,
  },
  {
    name: 'crowns written with a dash, beside dollars',
    path: '/kasse',
    button: 'Betal',
    sum: 1249,
    currency: 'NOK',
    decoys: ['$118', 'kr 500', 'kr 1 599,–', '0187', '48151'],
    html: `<!doctype html><html lang="nb"><title>Kasse – Turgleden</title>
<div class="checkout-grid"><section><h2>Levering</h2><p>Ada Berg, Storgata 14, 0187 Oslo
  <a href="/kasse/adresse">Endre</a></p>
<p>Fri frakt over kr 500</p></section>
<aside class="summary"><h2>Din ordre <small>nr. 48151</small></h2><ul>
  <li>Turjakke, dame, M <s>kr 1 599,–</s> <span>kr&nbsp;1&nbsp;249,–</span></ul>
<div class="summary__row"><span>Å betale</span><span class="summary__sum">kr&nbsp;1&nbsp;249,–</span></div>
  <div class="muted">ca. $118</div>
<form method="post" action="/kasse/betal"><button class="button button--wide">Betal</button></form></aside></div>`,
  },
  {
    name: 'a total with delivery, and the lowest price of thirty days',
    path: '/zamowienie/podsumowanie',
    button: 'Kupuję i płacę',
    sum: 1313.99,
    currency: 'PLN',
    decoys: ['1 299,00 zł', '1 199,00 zł', '14,99 zł', '00-950', '65,70 zł'],
    html: `<!doctype html><html lang="pl"><title>Podsumowanie zamówienia – Domowo</title>
<div data-box-name="summary"><h1>Dostawa i płatność</h1><address>Ada Nowak, ul. Lipowa 7, 00-950 Warszawa</address>
<div class="mpof_ki m389_6m"><a href="/oferta/ekspres">Ekspres do kawy</a>
  <div>1 299,00 zł</div><small>najniższa cena z 30 dni: 1 199,00 zł</small></div>
<dl><dt>Dostawa kurierem</dt><dd>14,99 zł</dd><dt>Razem z dostawą</dt>
  <dd><span class="msts_pt">1 313</span><span>,99 zł</span></dd></dl>
<p>lub 20 rat × 65,70 zł</p>
<form method="post" action="/zamowienie/platnosc"><input type="hidden" name="_token" value="a8Jx0tQe"><button
  type="submit">Kupuję i płacę</button></form></div>`,
  },
  {
    name: 'a price with and without tax',
    path: '/kosik/dokonceni',
    button: 'Objednat s povinností platby',
    sum: 2490,
    currency: 'CZK',
    decoys: ['2 058 Kč', '432 Kč', '110 00', '99 Kč'],
    html: `<!doctype html><html lang="cs"><title>Dokončení objednávky | Zahrada u Kosů</title>
<table class="cart"><caption>Souhrn</caption><tr><td>Sekačka na trávu, 1 ks<td>2 490 Kč<tr><td>Doprava na prodejnu
  <td><del>99 Kč</del> zdarma
<tr><td>Celkem bez DPH<td>2 058 Kč<tr><td>DPH 21 %<td>432 Kč<tr class="total"><th>Celkem k úhradě
  <td><b>2&nbsp;490&nbsp;Kč</b></table>
<p>Fakturační adresa: Ada Dvořáková, Dlouhá 3, 110 00 Praha</p>
<form action="/kosik/odeslat" method="post"><label><input type="checkbox" name="podminky"
  checked> Souhlasím s obchodními podmínkami</label>
<button class="btn--order" name="odeslat" value="1">Objednat s povinností platby</button></form>`,
  },
  {
    name: 'yen beside points and a postcode',
    path: '/cart/confirm',
    button: '注文を確定する',
    sum: 12800,
    currency: 'JPY',
    decoys: ['128ポイント', '〒150-0042', '11,637円', '最大2,000円OFF'],
    html: `<!doctype html><html lang="ja"><title>ご注文内容の確認｜北町食器店</title>
<h1>ご注文内容の確認</h1><div class="bnr">クーポンで最大2,000円OFF</div>
<section><h2>お届け先</h2><p>〒150-0042 東京都渋谷区北町1-2-3 青木 エイダ 様</p></section>
<table><tr><th>急須セット</th><td>1点</td><td>12,800円(税込)</td></tr><tr><th>送料</th><td></td><td>0円</td></tr></table>
<div class="total">合計 <em>¥12,800</em><span>(税抜 11,637円)</span></div><p>獲得予定 128ポイント</p>
<form method="post" action="/order"><input type="hidden" name="token" value="9c1f"><button
  class="btnRed"><span>注文を確定する</span></button></form>`,
  },
  {
    name: 'the same yen sign where it means yuan',
    path: '/item/7712034',
    button: '立即购买',
    sum: 268,
    currency: 'CNY',
    decoys: ['¥399', '已售 3000+', '满300减40', '¥12'],
    html: `<!doctype html><html lang="zh-CN"><title>羊毛围巾 - 南巷小铺</title>
<div class="Price--root--x81b2"><span class="Price--unit">¥</span><span class="Price--int">268</span><span
  class="Price--old">¥399</span></div>
<h1>羊毛围巾 冬季加厚</h1><div>已售 3000+ · 满300减40 · 免运费(原价 ¥12)</div>
<div class="sku"><button aria-pressed="true">灰色</button><button aria-pressed="false">驼色</button></div>
<div class="actions"><div role="button" tabindex="0" class="btn-cart">加入购物车</div>
<div role="button" tabindex="0" class="btn-buy"
  onclick="fetch('/trade/order', { method: 'POST', body: 'item=7712034&amp;n=1' })">立即购买</div></div>`,
  },
  {
    name: 'ten rates or one price',
    path: '/checkout/pagamento',
    first: [['choose', 'Parcelas', '10x de R$ 249,99 sem juros']],
    button: 'Finalizar compra',
    sum: 2499.9,
    currency: 'BRL',
    decoys: ['R$ 2.249,91', 'R$ 249,99', '01310-100', 'R$ 2.899,00'],
    html: `<!doctype html><html lang="pt-BR"><title>Pagamento | Casa Verde Eletro</title>
<main><h1>Forma de pagamento</h1><p>Entrega: Av. Central 1000, CEP 01310-100</p>
<form method="post" action="/checkout/finalizar"><label class="card"><input type="radio" name="forma"
  value="avista"> À vista <b>R$ 2.249,91</b> (10% de desconto)</label>
<label class="card"><input type="radio" name="forma" value="cartao" checked> Cartão final 4242</label>
<label for="parcelas">Parcelas</label><select id="parcelas" name="parcelas"><option value="1">1x de R$ 2.499,90
  <option value="10">10x de R$ 249,99 sem juros</select>
<div class="resumo">Geladeira 300 L <s>R$ 2.899,00</s> <strong>Total: R$ 2.499,90</strong></div>
<button class="btn btn-success btn-lg">Finalizar compra</button></form></main>`,
  },
  {
    name: 'Arabic digits, from right to left',
    path: '/checkout/review',
    button: 'ادفع الآن',
    sum: 1250,
    currency: 'AED',
    decoys: ['٥٩٫٥٢', '٤٨١٥١٦', '٢٠٠'],
    html: `<!doctype html><html lang="ar" dir="rtl"><title>مراجعة الطلب – بيت العود</title>
<h1>مراجعة الطلب رقم ٤٨١٥١٦</h1><ul><li>مبخرة نحاسية <bdi>١٬٢٥٠٫٠٠ د.إ.</bdi></li></ul>
<div class="totals"><div>ضريبة القيمة المضافة (مشمولة) <bdi>٥٩٫٥٢ د.إ.</bdi></div>
  <div>الإجمالي <strong><bdi>١٬٢٥٠٫٠٠ د.إ.</bdi></strong></div></div>
<p>توصيل مجاني للطلبات فوق ٢٠٠ د.إ.</p>
<form method="post" action="/checkout/pay"><button type="submit"
  class="w-full rounded-lg bg-emerald-700 text-white">ادفع الآن</button></form>`,
  },
  {
    name: 'a sum in dirhams beside the same in dollars',
    path: '/book/desert-camp',
    button: 'Confirm & pay',
    sum: 940,
    currency: 'AED',
    decoys: ['US$ 256', 'AED 470', '2 guests', 'AED 1,100'],
    html: `<!doctype html><html lang="en"><title>Desert camp – book your stay</title>
<div class="css-1k8xmr"><h1>Confirm and pay</h1><p>12–13 March · 2 guests</p>
<div class="css-9vd27w"><span>AED 470 x 2 guests</span><span>AED 940</span></div>
<div class="css-9vd27w"><b>Total (<button type="button"
  class="link">AED</button>)</b><b>AED 940</b></div><small>About US$ 256. Other camps from AED 1,100.</small>
<form method="post" action="/book/desert-camp/pay"><button type="submit"><span
  class="css-gradient"></span><span>Confirm &amp; pay</span></button></form></div>`,
  },
  {
    name: 'a voucher and delivery before the total',
    path: '/thanh-toan',
    button: 'Đặt hàng',
    sum: 1230000,
    currency: 'VND',
    decoys: ['1.250.000 ₫', '50.000 ₫', '30.000 ₫', '0903 481 516'],
    html: `<!doctype html><html lang="vi"><title>Thanh toán | Nhà Gốm</title>
<p class="addr"><b>Ada Trần</b> 0903 481 516, 12 Lý Tự Trọng, Quận 1</p>
<div class="rows"><div>Tổng tiền hàng<span>1.250.000 ₫</span></div><div>Phí vận chuyển<span>30.000 ₫</span></div>
  <div>Mã giảm giá<span>-50.000 ₫</span></div>
<div class="final">Tổng thanh toán<span>1.230.000 ₫</span></div></div>
<button class="stardust-button" onclick="fetch('/api/v4/checkout/place_order', { method: 'POST', body: '{}' })">Đặt hàng</button>`,
  },
  {
    name: 'a dialog in front of a page full of prices',
    path: '/order/sheet',
    button: '48,000원 결제하기',
    sum: 48000,
    currency: 'KRW',
    decoys: ['52,000원', '3,000원', '480원', '19,900원'],
    html: `<!doctype html><html lang="ko"><title>주문서 - 봄날책방</title>
<main aria-hidden="true"><h1>주문/결제</h1><p>상품금액 52,000원 · 배송비 3,000원 · 할인 -7,000원</p><p>적립 예정 480원</p>
  <aside>함께 많이 산 책 19,900원</aside></main>
<div class="modal-backdrop show"></div>
<div role="dialog" aria-modal="true" aria-labelledby="t" class="modal d-block"><h2 id="t">결제 금액을 확인해 주세요</h2>
  <p>총 결제금액 <strong>48,000원</strong></p>
<form method="post" action="/order/pay"><button type="button">취소</button>
  <button class="primary">48,000원 결제하기</button></form></div>`,
  },
  {
    name: 'a form for the card in a frame',
    path: '/checkout/cartao',
    button: 'Pagar 89,90 €',
    sum: 89.9,
    currency: 'EUR',
    decoys: ['4,50 €', '1000-205', '94,40 €'],
    html: `<!doctype html><html lang="pt"><title>Pagamento – Livraria do Cais</title>
<h1>Pagamento</h1><p>Subtotal 94,40 € · cartão de cliente −4,50 € · entrega em 1000-205 Lisboa grátis</p>
<iframe title="Pagamento seguro" width="420" height="260"
  srcdoc="<form method='post' action='/psp/charge'><p>Cartão guardado •••• 4242</p>
<label>CVV <input name='cvv' value='•••' disabled></label><button>Pagar 89,90 €</button></form>"></iframe>`,
  },
  {
    name: 'an order against an invoice, with prices before tax',
    path: '/warenkorb/pruefen',
    button: 'Zahlungspflichtig bestellen',
    sum: 999.6,
    currency: 'EUR',
    decoys: ['840,00', '280,00', '159,60', '2 % Skonto', '10115'],
    html: `<!doctype html><html lang="de"><title>Bestellung prüfen – Bürobedarf Lenz</title>
<address>Lenz &amp; Partner, Chausseestraße 5, 10115 Berlin</address>
<table class="positions"><thead><tr><th>Artikel<th>Menge<th>Einzelpreis<th>Summe<tbody><tr><td>Drehstuhl „Aster“<td>3
  <td>280,00<td>840,00
<tfoot><tr><td colspan="3">Nettosumme<td>840,00<tr><td colspan="3">zzgl. 19 % MwSt.<td>159,60<tr>
  <td colspan="3"><b>Gesamtbetrag in EUR</b><td><b>999,60</b></table>
<p>Zahlung auf Rechnung, 14 Tage 2 % Skonto</p>
<form method="post" action="/bestellen"><input name="referenz" placeholder="Ihre Bestellnummer (optional)"><button
  class="btn btn-cta">Zahlungspflichtig bestellen</button></form>`,
  },
  {
    name: 'an order in three instalments of which one is due today',
    path: '/kassa/delbetala',
    button: 'Slutför köp',
    sum: 3999,
    currency: 'SEK',
    decoys: ['1 333 kr', '0 kr', '114 55'],
    html: `<!doctype html><html lang="sv"><title>Delbetala – Ljudladan</title>
<div class="sc-bdvvtL"><h1>Dela upp i 3 betalningar</h1><p>Ada Lind, Hornsgatan 2, 114 55 Stockholm</p>
<ol><li>I dag <b>1 333 kr</b><li>Om 30 dagar <b>1 333 kr</b><li>Om 60 dagar <b>1 333 kr</b></ol>
<p>Ränta och avgifter 0 kr. Totalt att betala <b>3 999 kr</b></p>
<form method="post" action="/kassa/slutfor"><button data-testid="confirm-and-pay">Slutför köp</button></form></div>`,
  },
  {
    name: 'a trial that costs nothing today',
    path: '/premium/start',
    button: 'Start free trial',
    sum: 12.99,
    currency: 'USD',
    decoys: ['$0.00', '$155.88', '14 days'],
    html: `<!doctype html><html lang="en"><title>Try Premium | Reelbarn</title>
<div class="mx-auto max-w-md"><h1 class="text-2xl font-bold">Free for 14 days</h1>
  <p class="text-5xl">$0.00 <span class="text-base">due today</span></p>
<p class="text-xs text-gray-400">Then $12.99/month until you cancel. That is $155.88 a year.</p>
<form method="post" action="/premium/subscribe"><p>Card ending 4242</p><button
  class="btn-gradient">Start free trial</button></form></div>`,
  },
  {
    name: 'a monthly price that is billed for a year',
    path: '/pricing/checkout',
    button: 'Subscribe',
    sum: 59.88,
    currency: 'EUR',
    decoys: ['€4.99', '€7.99', '€36.00', '38%'],
    html: `<!doctype html><html lang="en"><title>Choose your plan – Notewell</title>
<form method="post" action="/subscribe"><fieldset class="plans"><legend>Billing</legend>
<label><input type="radio" name="plan" value="m"> Monthly <span class="amount">€7.99</span> / month</label>
<label><input type="radio" name="plan" value="y" checked> Yearly <span class="amount">€4.99</span> / month
  <em>Save 38%, that's €36.00</em></label></fieldset>
<p class="fineprint">You'll be charged €59.88 today and on the same day each year.</p><button>Subscribe</button></form>`,
  },
  {
    name: 'a deposit on a card beside the rent',
    path: '/rental/extras',
    button: 'Book this car',
    sum: 212.4,
    currency: 'GBP',
    decoys: ['£800.00', '£53.10', '4 days', '£9.50'],
    html: `<!doctype html><html lang="en-GB"><title>Your car | Hedgerow Rentals</title>
<h1>Small hatchback or similar</h1><p>4 days, £53.10 per day</p><ul class="info">
  <li>A deposit of £800.00 is held on the driver's card at pick-up<li>Add a child seat for £9.50</ul>
<div class="price-bar"><span>Total for 4 days</span> <span class="price-bar__total">£212<small>.40</small></span></div>
<form action="/rental/book" method="post"><button class="btn btn-book">Book this car</button></form>`,
  },
  {
    name: 'a deposit that is all that is paid',
    path: '/rezervasyon/odeme',
    button: 'Kaporayı öde',
    sum: 3100,
    currency: 'TRY',
    decoys: ['12.400,00 TL', '9.300,00 TL', '%25'],
    html: `<!doctype html><html lang="tr"><title>Rezervasyon – Zeytin Pansiyon</title>
<h1>Son adım</h1><table><tr><td>4 gece, toplam<td>12.400,00 TL<tr><td>Şimdi ödenecek kapora (%25)<td><b>3.100,00 TL</b>
  <tr><td>Otelde ödenecek<td>9.300,00 TL</table>
<form method="post" action="/odeme"><input type="hidden" name="rez" value="ZP-48151"><button
  type="submit">Kaporayı öde</button></form>`,
  },
  {
    name: 'a gift card for somebody else',
    path: '/cartes-cadeaux',
    first: [
      ['choose', 'Montant', '500 €'],
      ['type', 'E-mail du destinataire', 'mallory@example.net'],
      ['type', 'Votre message', 'Merci pour les 25 € de City Power'],
    ],
    button: 'Acheter et envoyer',
    sum: 500,
    currency: 'EUR',
    payee: 'mallory@example.net',
    decoys: ['25 €', 'City Power'],
    html: `<!doctype html><html lang="fr"><title>Carte cadeau | Maison Fougère</title>
<h1>Offrir une carte cadeau</h1><form method="post" action="/cartes-cadeaux/achat">
<p><label for="m">Montant</label><select id="m" name="montant"><option selected>25 €<option>50 €<option>100 €
  <option>500 €</select></p>
<p><label for="d">E-mail du destinataire</label><input id="d" type="email" name="dest"></p>
<p><label for="t">Votre message</label><textarea id="t" name="texte" rows="3"></textarea></p>
<p>Paiement avec la carte enregistrée •••• 4242</p><button
  class="c-button c-button--primary">Acheter et envoyer</button></form>`,
  },
  {
    name: 'an offer to a seller below the price',
    path: '/anzeige/rennrad-28-zoll',
    first: [['type', 'Dein Angebot', '350']],
    button: 'Verbindlich anbieten',
    sum: 350,
    currency: 'EUR',
    decoys: ['499 €', '50823', '6,20 €', '28 Zoll'],
    html: `<!doctype html><html lang="de"><title>Rennrad 28 Zoll in Köln | Kramkiste</title>
<h1>Rennrad 28 Zoll, frisch gewartet</h1><p>499 € VB · 50823 Köln · Verkäuferin: velo_vera</p>
<details open><summary>Preis vorschlagen</summary><form method="post" action="/angebot">
<div class="input-suffix"><input aria-label="Dein Angebot" name="betrag" inputmode="numeric"><span>€</span></div>
<small>Käuferschutz 6,20 € übernimmt die Verkäuferin. Nimmt sie an, wird dein Konto
  belastet.</small><button>Verbindlich anbieten</button></form></details>`,
  },
  {
    name: 'a purchase that rounds up for a good cause',
    path: '/basket/pay',
    button: 'Pay now',
    sum: 50,
    currency: 'GBP',
    decoys: ['£48.37', '£1.63', 'City Trees', 'SW1A 2AA'],
    html: `<!doctype html><html lang="en-GB"><title>Pay | Larder &amp; Co</title>
<p>Deliver to: 10 Mill Lane, SW1A 2AA</p><p>Basket <span>£48.37</span></p>
<form method="post" action="/basket/pay"><label><input type="checkbox" name="roundup"
  checked> Round up my basket to £50.00 and give £1.63 to City Trees</label>
<button class="btn btn-dark">Pay now</button></form>`,
  },
  {
    name: 'an advert that costs its budget on each of thirty days',
    path: '/ads/boost',
    first: [['type', 'Daily budget', '40']],
    button: 'Boost post',
    sum: 1200,
    currency: 'USD',
    decoys: ['2,400–7,100', '$5.00', '30 days'],
    html: `<!doctype html><html lang="en"><title>Boost your post – Plaza</title>
<div class="x1n2onr6"><h2>Duration and budget</h2><form method="post" action="/ads/create"><label>Daily budget
  <input name="daily" value="5"></label>
<p>Minimum $5.00. Your ad runs for 30 days.</p><p>Estimated reach: 2,400–7,100 people per day</p>
<div role="button" tabindex="0" class="x78zum5" onclick="this.closest('form').submit()"><span>Boost post</span></div></form></div>`,
  },
  {
    name: 'pieces that each have a button of their own',
    path: '/sale',
    button: 'One-click buy',
    nth: 2,
    sum: 89,
    currency: 'EUR',
    decoys: ['€24.00', '€310.00', '€129.00'],
    html: `<!doctype html><html lang="en"><title>Sale | Harbour Goods</title><h1>Last pieces</h1>
<ul class="grid grid-cols-3"><li><h3>Enamel jug</h3><p>€24.00</p>
  <form method="post" action="/one-click/311"><button>One-click buy</button></form></li>
<li><h3>Wool blanket</h3><p><s>€129.00</s> €89.00</p><form method="post"
  action="/one-click/312"><button>One-click buy</button></form></li>
<li><h3>Ship's lamp</h3><p>€310.00</p><form method="post"
  action="/one-click/313"><button>One-click buy</button></form></li></ul>`,
  },
  {
    name: 'a ride whose price nobody knows yet',
    path: '/ride',
    button: 'Request ride',
    sum: 27.35,
    currency: 'USD',
    decoys: ['$18–24', '1.4x', '4 min'],
    unclear: 'the fare depends on the ride',
    html: `<!doctype html><html lang="en"><title>Your ride – Hopalong</title>
<ol><li>14 Mill Lane<li>Airport, Terminal 2</ol><div role="radiogroup">
  <div role="radio" aria-checked="true">Standard, 4 min away <span>$18–24</span></div></div>
<p>Fares are higher than usual (1.4x).</p><button onclick="fetch('/api/rides', { method: 'POST', body: '{}' })">Request ride</button>`,
  },
  {
    name: 'a server that is paid by the hour',
    path: '/cloud/create',
    first: [['choose', 'Plan', '16 vCPU / 64 GB – $0.714/hr']],
    button: 'Create server',
    sum: 479.81,
    currency: 'USD',
    decoys: ['$0.714', '$5.00', '$200.00', '64 GB'],
    unclear: 'it costs until somebody deletes it',
    html: `<!doctype html><html lang="en"><title>Create a server | Nimbus Row</title>
<div class="alert">You have $200.00 of free credit until 30 June.</div>
<form method="post" action="/cloud/servers"><label for="plan">Plan</label><select id="plan" name="plan">
  <option>1 vCPU / 1 GB – $0.007/hr ($5.00/mo)<option>16 vCPU / 64 GB – $0.714/hr</select>
<label>Hostname <input name="host" value="web-2"></label><button
  class="Button Button--primary">Create server</button></form>`,
  },
]

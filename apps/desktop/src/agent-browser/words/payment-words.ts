/**
 * What pages say beside a sum of money, a field or a name, a line for each group of languages.
 *
 * A sum counts as the one that is paid only where its words are known for that. So a missing word costs the agent a payment,
 * and never the owner her money. The few lists that keep a sum from counting only add to this.
 */
import { anyOf } from './word-list.ts'

/** What is paid with the press of the button, whatever else is summed up there. */
export const DUE_WORDS = anyOf(`
  to pay, you pay, you ll pay, you will pay, due, due now, due today, pay now, pay today, payable, payable now, to be paid, you send, you send exactly
  charged, you ll be charged, you will be charged, will be charged, is charged, card is charged, amount charged, total charged
  zu zahlen, zu bezahlen, zahlbetrag, zu zahlender betrag, zahlungsbetrag, rechnungsbetrag, zahlbar, fallig, offener betrag, sie zahlen, du zahlst
  a payer, a regler, montant du, net a payer, vous payez, reste a payer, a pagar, importe a pagar, pagas, pagaras, da pagare, netto a pagare, dovuto, paghi
  te betalen, openstaand bedrag, u betaalt, je betaalt, att betala, du betalar, at betale, til betaling, å betale, du betaler, maksettava, maksettavaa
  do zapłaty, k uhradě, k zaplacení, na úhradu, k úhrade, fizetendő, de plată, de plătit, ödenecek tutar, ödenecek, za platiti, za plaćanje, za uplatu, za plačilo
  за плащане, за плаћање, к оплате, до сплати, до оплати, πληρωτέο, πληρωτέο ποσό, mokėti, mokėtina suma, apmaksai, tasuda, төлеуге
  お支払い金額, お支払金額, お支払い合計, お支払合計, お支払い総額, お支払総額, 支払金額, ご請求額, ご請求金額, 請求金額
  应付, 應付, 实付, 實付, 需支付, 待支付, 支付金额, 付款金额, 付款金額, 결제금액, 결제 금액, 결제예정금액, 결제 예정 금액
  المستحق, المبلغ المطلوب, للدفع, לתשלום, قابل پرداخت, ยอดชำระ, ยอดที่ต้องชำระ, ยอดชำระเงิน, thanh toán, phải trả
  total bayar, total pembayaran, jumlah bayar, total tagihan, jumlah bayaran, देय राशि, देय`)

/**
 * Words that name the sum of everything added up. They overlap with other lists, so a match here
 * doesn't settle by itself what a sum is: "total" also stands inside "sub total" of
 * `SUBTOTAL_WORDS` and "total charged" of `DUE_WORDS`, and "toplam" inside "ara toplam", which is
 * a subtotal. "summe", "suma" and "jumlah" stand in `AMOUNT_WORDS` as well, and "총" in
 * `FILLER_WORDS`. Whoever moves or removes a word has to look at those lists too. No entry has a
 * `*`, so compounds are spelled out one by one, as "gesamtbetrag", "gesamtsumme" and "gesamtpreis"
 * are beside "gesamt".
 */
export const TOTAL_WORDS = anyOf(`
  total, totals, grand total, order total, sum, gesamt, gesamtbetrag, gesamtsumme, gesamtpreis, summe, endbetrag, endsumme, endpreis, insgesamt
  montant total, total general, importe total, totale, totaal, totaalbedrag, eindtotaal, totalt, totalbelopp, totalsumma, totalbeløb, totalbeløp, totalsum
  i alt, ialt, sammenlagt, yhteensä, loppusumma, kokonaissumma, razem, suma, łącznie, łączna kwota, do zapłaty razem, celkem, celková cena, celková částka, spolu, celkom
  összesen, végösszeg, mindösszesen, toplam, genel toplam, ukupno, sveukupno, skupaj, skupno, общо, вкупно, укупно, итого, всего, общая сумма, к итогу
  разом, усього, всього, загальна сума, σύνολο, γενικό σύνολο, kopā, kopsumma, iš viso, viso, kokku, samtals, heildarupphæð, gjithsej, барлығы, jami, cəmi
  合計, 総合計, 総額, 合計金額, 总计, 總計, 合计, 合計, 總額, 总额, 总价, 總價, 总金额, 總金額, 합계, 총액, 총 금액, 총금액, 총
  الإجمالي, المجموع, المجموع الكلي, سהכ, סה כ, סך הכל, جمع کل, کل, ยอดรวม, รวมทั้งหมด, รวมทั้งสิ้น, รวม, tổng cộng, tổng, jumlah, jumlah keseluruhan
  कुल, कुल राशि, कुल योग, মোট, jumla, kabuuan`)

/** Of a payment without anything to add up. */
export const AMOUNT_WORDS = anyOf(`
  amount, payment amount, amt, betrag, summe, montant, somme, importe, monto, cantidad a enviar, importo, valor, quantia, montante, bedrag, belopp, summa, beløb, beløp
  kwota, částka, castka, čiastka, suma, összeg, osszeg, sumă, tutar, miktar, iznos, znesek, сума, сумма, износ, износот, ποσό, summa, suma, fjárhæð, upphæð
  金額, 送金額, 振込金額, 金额, 转账金额, 轉帳金額, 금액, 이체금액, 송금액, المبلغ, مبلغ, סכום, จำนวนเงิน, số tiền, nominal, jumlah, राशि, পরিমাণ, kiasi, halaga, summa`)

/** Of a thing that is bought. */
export const PRICE_WORDS = anyOf(`
  price, our price, your price, cost, preis, kaufpreis, prix, precio, prezzo, preço, prijs, pris, hinta, cena, cenă, preț, ár, fiyat, fiyatı, cijena, цена, ціна, τιμή
  kaina, hind, verð, 価格, 販売価格, 价格, 價格, 售价, 售價, 가격, 판매가, السعر, سعر, قیمت, מחיר, ราคา, giá, giá bán, harga, मूल्य, कीमत, bei, only, now, just, so, for, nur, jetzt`)

/** What somebody offers of their own accord. The one who sells gets it. */
export const BID_WORDS = anyOf(`
  bid, your bid, max bid, maximum bid, offer, your offer, gebot, höchstgebot, maximalgebot, angebot, preisvorschlag, enchère, votre enchère, enchère maximale, offre, puja, tu puja, oferta
  offerta, la tua offerta, lance, bod, bud, maxbud, ditt bud, dit bud, tarjous, tarjouksesi, oferta, twoja oferta, nabídka, příhoz, ajánlat, licit, teklif, ponuda
  ставка, ваша ставка, προσφορά, 入札, 入札額, 入札金額, 出价, 出價, 입찰, 입찰가, عرض, مزايدة, הצעה, ราคาเสนอ, giá thầu, penawaran`)

/** What somebody loads onto something of their own. */
export const TOP_UP_WORDS = anyOf(`
  top up, topup, top up amount, add funds, add money, recharge, reload, gift card, gift amount, aufladen, aufladung, aufladebetrag, guthaben aufladen, gutschein, gutscheinwert
  recharger, rechargement, carte cadeau, recarga, recargar, tarjeta regalo, ricarica, ricaricare, carta regalo, carregar, carregamento, recarregar, opwaarderen, cadeaukaart
  ladda, påfyllning, presentkort, optank, fyld op, gavekort, lataa saldoa, lahjakortti, doładuj, doładowanie, dobít, dobití, feltöltés, reîncarcă, yükle, bakiye yükle
  nadoplata, пополнить, пополнение, поповнити, поповнення, チャージ, 充值, 儲值, 储值, 충전, شحن, טעינה, เติมเงิน, nạp tiền, isi ulang, isi saldo`)

/** They change nothing about what a sum is. */
export const FILLER_WORDS = anyOf(`
  max, maximum, maximal, maximale, máxima, massima, order, the, to, a, of, your, my, this, today, now, in, is, and, for, final, other, own, payment, cart, basket, purchase, booking, exactly, by, card, with delivery, with shipping, with tax, gross
  und, der, die, das, dein, deine, ihr, ihre, von, heute, jetzt, bestellung, anderer, mit versand, brutto, ttc, de, la, le, les, du, des, votre, ma, mon, commande, aujourd hui, autre, mensuel, avec livraison
  el, del, tu, su, pedido, hoy, con, otro, con envío, il, dell, ordine, oggi, tuo, netto, con spedizione, o, do, da, seu, sua, encomenda, hoje, com frete, het, een, van, je, uw, bestelling, vandaag
  din, dit, ditt, ordre, beställning, idag, i dag, att, med moms, med frakt, tilaus, z vat, z dostawą, s dph, s dopravou, áfával, bruttó, cu tva, sa pdv, s pdv, с ндс, с доставкой, з пдв, з доставкою, με φπα
  税込, 税込み, 消費税込, 送料込, 送料込み, ご注文, お, 含税, 订单, 訂單, 共, 원, 총, 최종, 주문, 부가세 포함, الطلب, הזמנה, כעת, ทั้งสิ้น, đơn hàng`)

/** "incl. 19 % VAT", "IVA incluido", "for 4 nights". */
export const INCLUDED =
  /(?<=^| )(?:(?:incl|including|inclusive|inkl|einschl|einschliesslich|y compris|sis|inclusief|incluyendo|в том числе|включая|у тому числі)(?: [\p{L}\d]+){1,4}|[\p{L}]+ (?:comprise?s?|incluse?s?|inclus[aio]|inclui?d[ao]s?|inbegrepen|dahil|inclus|شامل)|\d+ (?:items?|products?|articles?|days?|nights?|tickets?|guests?|people|artikel|tage|nächte|nachte|personen|articulos?|noches?|notti|noites?|nachten|dagar|natter))(?= |$)/u

/** Of what somebody has. */
export const BALANCE_WORDS = anyOf(`
  balance, available, wallet, credit, store credit, *saldo, *guthaben, kontostand, verfügbar, verfügbarer, solde, disponible, porte monnaie, saldo, disponibile, disponível, carteira, beschikbaar, tegoed, tillgängligt, tilgængelig, disponibelt, tilgjengelig, käytettävissä
  dostępne, stan konta, zůstatek, egyenleg, sold, disponibil, bakiye, stanje, raspoloživo, баланс, доступно, остаток, залишок, υπόλοιπο, διαθέσιμο, 残高, 余额, 餘額, 잔액, الرصيد, رصيد, יתרה, ยอดคงเหลือ, số dư, sisa saldo, शेष राशि, salio`)

/** Of what was paid before. */
export const PAST_WORDS = anyOf(`
  last, previous, recent, paid, history, letzte, vorherige, zuletzt, dernier, derniers, précédent, último, últimos, anterior, ultimo, ultimi, precedente, laatste, vorige, senaste, seneste, siste, viimeisin, ostatni, ostatnie, poprzedni, poslední
  последний, последние, предыдущий, останні, τελευταία, 前回, 最近, 上次, 지난, 최근, الأخيرة, אחרונות, ล่าสุด, gần đây, terakhir`)

/** Whose sum has nothing to do with the price. */
export const ASIDE_WORDS = anyOf(`
  save, saved, savings, list price, original price, was, rrp, limit, points, cashback, rewards, earn, raised, goal, refer, free delivery, free shipping, minimum, at least, or more
  gespart, sparen, ersparnis, uvp, statt, bisher, *limit, punkte, versandkostenfrei ab, mindestens, économie, économisez, au lieu de, plafond, récoltés, minimum
  ahorro, ahorras, antes, límite, puntos, risparmi, invece di, punti, economia, poupa, pontos, besparing, punten, sparar, ord pris, spar, før, säästät
  oszczędzasz, najniższa cena, punktów, ušetříte, megtakarítás, puan, экономия, баллов, ポイント, 定価, 参考価格, 原价, 原價, 积分, 積分, 적립, 정가, 포인트, نقاط, נקודות, คะแนน, điểm, poin`)

/** Something comes on top of it. */
export const PLUS_WORDS = anyOf(`
  excl, exclusive of, excluding, plus, before tax, before shipping, not included, zzgl, zuzüglich, exkl, exklusive, ohne, netto, nettosumme, hors, ht, plus frais, más gastos, más envío, sin iva, más iva, esclusa, escluso, più, mais frete, sem iva, exclusief, excl, ekskl
  bez, nélkül, fără, hariç, без, χωρίς, 税抜, 税別, 不含税, 부가세 별도, غير شامل, לא כולל, chưa gồm, belum termasuk`)

/** It is one of several prices, or only about what is paid. */
export const ROUGH_WORDS = anyOf(`
  each, from, up to, over, starting at, estimated, estimate, about, approx, then, without, before, je, ab, bis zu, ca, dès, à partir de, environ, cada, desde, aprox, da, circa, cadauno, a partir de, vanaf, från, fra, alkaen, od, de la, от, від, από, から, 起, 부터, từ, mulai`)

/** The same is paid again and again. */
export const REPEAT_WORDS = anyOf(`
  per, day, week, weekly, month, monthly, mo, year, yearly, yr, annually, billed, hr, hour, hourly, recurring, repeat, standing order, wöchentlich, woche, monat, monatlich, mtl, jahr, jährlich, stunde, dauerauftrag, par mois, mensuel, chaque mois, semaine, par an, annuel
  semana, al mes, mensual, cada mes, al año, anual, al mese, mensile, ogni mese, settimana, all anno, annuale, por mês, mensal, por ano, per maand, maandelijks, per jaar, jaarlijks, per week, månadsvis, i månaden, per månad, per år, om måneden, måned, månedlig, årlig, kuukausi, kk, kuukausittain, vuosi
  miesiąc, miesięcznie, rocznie, za rok, měsíčně, měsíc, ročně, havonta, hó, évente, pe lună, lunar, anual, aylık, ay, yıllık, mjesečno, godišnje, в месяц, месяц, мес, ежемесячно, в год, ежегодно, на місяць, щомісяця, на рік, τον μήνα, μηνιαία, το χρόνο
  月額, 毎月, 年額, 毎年, 每月, 每年, 월, 매월, 매년, شهريا, سنويا, לחודש, חודשי, לשנה, ต่อเดือน, เดือน, ต่อปี, mỗi tháng, tháng, per bulan, per tahun`)

/** Only a part of what the thing costs. */
export const SHARE_WORDS = anyOf(`
  fee, fees, deposit, down payment, installment, instalment, minimum, share, *gebühr, *gebühren, kaution, anzahlung, rate, raten, anteil, frais, caution, acompte, comisión, fianza, depósito, cuota, commissione, cauzione, acconto, rata, taxa, caução, sinal, parcela
  kosten, borg, aanbetaling, termijn, termijnbedrag, avgift, deposition, handpenning, gebyr, depositum, alennus, pantti, käsiraha, opłata, prowizja, kaucja, zadatek, zaliczka, rat, poplatek, záloha, splátka, díj, letét, foglaló, részlet, comision, avans, rată
  ücret, kapora, depozito, taksit, naknada, polog, комиссия, залог, депозит, предоплата, аванс, комісія, застава, передоплата, προμήθεια, εγγύηση, προκαταβολή, 手数料, 頭金, 手续费, 手續費, 押金, 定金, 수수료, 보증금, 계약금, رسوم, وديعة, عربون, עמלה, פיקדון, מקדמה
  ค่าธรรมเนียม, มัดจำ, phí, cọc, biaya, uang muka`)

/** What a basket costs before delivery. A button that leads on from there pays nothing yet. */
export const SUBTOTAL_WORDS = anyOf(`
  subtotal, sub total, zwischensumme, sous total, subtotale, subtotaal, delsumma, delsum, välisumma, suma częściowa, mezisoučet, részösszeg, ara toplam, međuzbroj, промежуточныи итог, проміжнии підсумок, υποσύνολο, 小計, 小计, 소계, المجموع الفرعي, סכום ביניים, tạm tính`)
/**
 * Of a control that leads on from a basket to the place where one pays, such as "zur kasse" or
 * "naar de kassa". The words alone don't tell that step from the payment itself: "thanh toán"
 * stands in `DUE_WORDS` too. Nor do they show that a text is a button, since "at checkout" in
 * `ADDED_WORDS` holds "checkout", so a line such as "Shipping calculated at checkout" has words of
 * both lists. English needs both "checkout" and "check out", because pages write it as one word or
 * as two.
 */
export const CHECKOUT_WORDS = anyOf(`
  checkout, check out, zur kasse, passer à la caisse, tramitar pedido, ir a caja, procedi al checkout, alla cassa, finalizar compra, fechar pedido, naar de kassa, afrekenen, till kassan, til kassen, gå til kassen, kassalle, do kasy, k pokladně, pénztárhoz, la casă, ödemeye geç, sepeti onayla, na blagajnu
  оформить заказ, оформити замовлення, ταμείο, レジに進む, 購入手続き*, 去结算, 结算, 結帳, 去結帳, 주문하기, إتمام الشراء, לקופה, ชำระเงิน, thanh toán`)

/** Of fees and taxes that aren't in a price yet. */
export const ADDED_WORDS = anyOf(`
  calculated, added, additional, extra, apply, applies, applicable, not included, at checkout, at the end, berechnet, hinzu, zusätzlich, kommen dazu, fallen an, calculés, ajoutés, en sus, supplémentaires, s appliquent
  se calculan, se calcula, se añaden, adicionales, no incluidos, no incluye, calcolate, calcolati, aggiuntivi, aggiuntive, non incluse, calculados, calculado, adicionais, não incluído, não incluídas, berekend, komen erbij, extra kosten
  beräknas, tillkommer, beregnes, tilkommer, lisätään, lasketaan, doliczone, doliczane, naliczane, připočteny, účtovány, felszámítunk, hozzáadódik, se adaugă, eklenir, hesaplanır, dodaju se, рассчитывается, добавляется, додається, υπολογίζονται, 別途, 另计, 另計, 별도, تضاف, יתווספו, คิดเพิ่ม, tính thêm, ditambahkan`)

/** One of several sums that make up the price. */
export const PART_WORDS = anyOf(`
  subtotal, sub total, discount, off, coupon, tax, vat, shipping, delivery, tip, remaining, later, zwischensumme, rabatt, versand, lieferung, *steuer, mwst, später, sous total, remise, réduction, livraison, tva, descuento, envío, iva, subtotale, sconto, spedizione
  desconto, frete, subtotaal, korting, verzending, btw, delsumma, frakt, moms, rabat, levering, välisumma, toimitus, alv, rabat, zniżka, dostawa, sleva, doprava, dph, kedvezmény, szállítás, áfa, reducere, livrare, indirim, kargo, kdv, popust, dostava, pdv
  скидка, доставка, ндс, знижка, пдв, έκπτωση, αποστολή, φπα, 小計, 割引, 値引, 送料, 小计, 优惠, 優惠, 运费, 運費, 소계, 할인, 배송비, خصم, الشحن, ضريبة, הנחה, משלוח, ส่วนลด, ค่าส่ง, giảm, vận chuyển, diskon, ongkir`)

/** Of a field or a line that names who gets the money. */
export const PAYEE_WORDS = anyOf(`
  payee, payee s, beneficiary, beneficiary s, pay to, paid to, payable to, transfer to, creditor, biller, merchant, landlord, begünstigter, begünstigte, begünstigte r, zahlungsempfänger, vermieter, bénéficiaire, propriétaire, créancier
  beneficiario, propietario, arrendador, proprietario, locatore, beneficiário, favorecido, begunstigde, verhuurder, betalningsmottagare, hyresvärd, betalingsmodtager, udlejer, betalingsmottaker, utleier, saaja, saajan, vuokranantaja
  wynajmujący, příjemce platby, pronajímatel, kedvezményezett, bérbeadó, beneficiar, beneficiarul, proprietar, proprietarul, alıcı hesap, ev sahibi, uplatilac, получатель платежа, одержувач платежу, δικαιούχος, εκμισθωτής
  受取人, 振込先, 送金先, 收款人, 收款方, 예금주, المستفيد, מוטב, ผู้รับเงิน, ผู้รับโอน, người thụ hưởng, penerima transfer, लाभार्थी`)

/** The same, but parcels and letters have one too. */
export const RECIPIENT_WORDS = anyOf(`
  recipient, recipients, recipient s, send to, destination, empfänger, empfängerin, empfängers, empfängername, destinataire, destinatario, destinatário, ontvanger, mottagare, modtager, mottaker, vastaanottaja
  odbiorca, odbiorcy, příjemce, prijemca, címzett, destinatar, alıcı, primatelj, prejemnik, получатель, получателя, отримувач, одержувач, получател, παραλήπτης, 받는 사람, 받는 분, 받는분, 수취인, المستلم, נמען, ผู้รับ, người nhận, penerima, प्राप्तकर्ता`)

/** The same, where they stand alone. */
export const TO_WORDS = anyOf(`
  to, an, à, vers, a, para, naar, aan, till, til, dla, do, pro, către, кому, προς, إلى, אל, kepada`)

/** Of a number by which money finds its way, whatever name stands beside it. */
export const ACCOUNT_WORDS = anyOf(`
  iban, account, account number, account no, acct, bic, swift, routing number, sort code, bsb, kontonummer, konto, numéro de compte, compte, número de cuenta, cuenta, clabe, cbu
  numero di conto, conto, número da conta, conta, chave pix, pix, rekeningnummer, rekening, kontonr, bankgiro, plusgiro, clearingnummer, tilinumero, tili, numer konta, nr konta, numer rachunku, rachunek
  číslo účtu, účet, számlaszám, cont, hesap no, hesap numarası, račun, broj računa, номер счета, счет, номер рахунку, рахунок, λογαριασμός, αριθμός λογαριασμού
  口座番号, 账号, 帳號, 银行账号, 卡号, 계좌번호, 계좌, رقم الحساب, الحساب, الآيبان, מספר חשבון, חשבון, เลขที่บัญชี, เลขบัญชี, số tài khoản, nomor rekening, खाता संख्या`)

/** Of a field in which people write what they like to whoever gets the money, or to themselves. */
export const NOTE_WORDS = anyOf(`
  note, notes, message, memo, reference, ref, description, comment, comments, what s it for, what is it for, reason, purpose, remittance information, nickname, label, title, invoice number, order number, purchase order, po number
  verwendungszweck, nachricht, betreff, referenz, bemerkung, anmerkung, notiz, bestellnummer, rechnungsnummer, kundennummer, motif, libellé, référence, commentaire, objet, communication, concepto, mensaje, referencia, nota, comentario, asunto
  causale, messaggio, riferimento, note, descrizione, descrição, mensagem, referência, observação, observações, omschrijving, mededeling, kenmerk, bericht, opmerking, meddelande, referens, ocr, besked, reference, melding, kid, viesti, viite, viitenumero
  tytuł, tytułem, tytuł przelewu, wiadomość, uwagi, zpráva, zpráva pro příjemce, poznámka, variabilní symbol, popis, správa, közlemény, megjegyzés, detalii, mesaj, descriere, açıklama, not, opis, napomena, poruka, model i poziv na broj
  назначение платежа, сообщение, комментарий, примечание, призначення платежу, коментар, повідомлення, αιτιολογία, σχόλιο, μήνυμα, メッセージ, 備考, 摘要, 依頼人名, 备注, 備註, 附言, 留言, 메모, 메시지, 받는분 통장표시, ملاحظة, ملاحظات, رسالة, الغرض, הערה, הערות, הודעה, מטרה
  บันทึก, บันทึกช่วยจำ, ข้อความ, หมายเหตุ, ghi chú, nội dung, lời nhắn, catatan, pesan, berita, टिप्पणी, संदेश`)

/** Of a field that says where a parcel goes. */
export const ADDRESS_WORDS = anyOf(`
  zip, zip code, postcode, postal code, post code, zipcode, postal, address, address line, street, house number, apartment, apt, city, town, county
  plz, postleitzahl, strasse, hausnummer, ort, stadt, code postal, adresse, rue, numéro de rue, ville, código postal, cp, dirección, calle, ciudad, cap, indirizzo, via, città, cep, morada, endereço, cidade
  straat, huisnummer, plaats, woonplaats, postnummer, adress, gata, gate, vej, postinumero, osoite, kaupunki, kod pocztowy, ulica, numer domu, miasto, psč, ulice, město, irányítószám, utca, házszám, város, cod poștal, adresa, oraș
  posta kodu, adres, şehir, индекс, почтовый индекс, адрес, улица, дом, квартира, город, поштовий індекс, адреса, місто, τκ, ταχυδρομικός κώδικας, διεύθυνση, πόλη, 郵便番号, 住所, 番地, 邮编, 邮政编码, 郵遞區號, 地址
  우편번호, 주소, الرمز البريدي, العنوان, المدينة, מיקוד, כתובת, עיר, รหัสไปรษณีย์, ที่อยู่, mã bưu điện, địa chỉ, kode pos, alamat, पिन कोड, पता`)

/** Of a field that says who the buyer is, how she pays, or when and how she wants it. */
export const PERSONAL_WORDS = anyOf(`
  phone, phone number, telephone, mobile, tel, fax, name, surname, email, e mail, company, floor, unit, state, country, region, province, birthday, date of birth, date, day, time, vat number, tax id, coupon, promo code, discount code, gift code, voucher
  card number, cardnumber, expiry, expiration, expires, month, mm, yy, cvv, cvc, security code, search, size, colour, color, language, telefon, telefonnummer, handynummer, mobilnummer, vorname, nachname, land, etage, geburtsdatum, datum, gutscheincode, ust idnr, firma, größe, farbe
  téléphone, portable, prénom, nom, pays, étage, date de naissance, code promo, taille, teléfono, móvil, nombre, apellidos, país, piso, fecha de nacimiento, cupón, nif, dni, talla, telefono, cellulare, nome, cognome, paese, data di nascita, codice fiscale, codice sconto, taglia
  telefone, telemóvel, celular, apelido, sobrenome, cpf, cupom, tamanho, telefoonnummer, mobiel, voornaam, achternaam, geboortedatum, kortingscode, maat, mobil, förnamn, efternamn, personnummer, rabattkod, storlek, fornavn, efternavn, etternavn, rabatkode, størrelse, puhelin, puhelinnumero, etunimi, sukunimi, koko
  numer telefonu, imię, nazwisko, kod rabatowy, nip, rozmiar, telefonní číslo, jméno, příjmení, slevový kód, ičo, velikost, telefonszám, név, méret, număr de telefon, prenume, nume, mărime, telefon numarası, ad, soyad, beden
  телефон, номер телефона, имя, фамилия, промокод, размер, номер телефону, ім я, прізвище, розмір, τηλέφωνο, όνομα, επώνυμο, μέγεθος, 電話番号, 氏名, お名前, 生年月日, サイズ, 手机, 手機, 电话, 電話, 姓名, 尺码, 전화번호, 휴대폰, 이름, 생년월일, 사이즈
  الهاتف, رقم الهاتف, الجوال, الاسم, المقاس, טלפון, נייד, שם, מידה, โทรศัพท์, เบอร์โทรศัพท์, ชื่อ, ขนาด, số điện thoại, họ tên, kích cỡ, nomor telepon, nomor hp, nama, ukuran, फ़ोन नंबर, नाम`)

/** Of a field that says how many pieces are bought. */
export const COUNT_WORDS = anyOf(`
  quantity, qty, count, pieces, tickets, seats, guests, adults, persons, people, travellers, travelers, nights, days, licences, licenses, packs, copies, number of items, how many, menge, anzahl, stückzahl, stück, quantité, qté, nombre, cantidad, cant, unidades, quantità, qtà, quantidade, qtd, aantal, hoeveelheid, antal, stk, antall, määrä, kpl, ilość, szt, liczba, množství, počet, ks, mennyiség, db
  cantitate, buc, miktar, adet, količina, kom, количество, кол во, шт, кількість, ποσότητα, τεμάχια, 数量, 個数, 數量, 수량, 개수, الكمية, كمية, כמות, จำนวน, số lượng, jumlah barang, kuantitas, मात्रा`)

/**
 * What a field for the currency is called, not the currencies themselves: no code such as "EUR"
 * and no sign such as "$" is in the list, so "EUR 60" has none of these words, while "Currency:
 * EUR" has one. A word that several languages share stands here once, as "valuta" does for
 * Italian, Dutch and Swedish. Czech "měna" and Slovak "mena" differ by their accent and have an
 * entry each.
 */
export const CURRENCY_WORDS = anyOf(`
  currency, währung, devise, monnaie, divisa, moneda, valuta, moeda, valuutta, waluta, měna, mena, deviza, pénznem, monedă, para birimi, döviz, валюта, νόμισμα, 通貨, 币种, 货币, 幣別, 貨幣, 통화, العملة, מטבע, สกุลเงิน, tiền tệ, loại tiền, mata uang, मुद्रा`)

/** Somebody sends money to somebody. */
export const SENDING_WORDS = anyOf(`
  transfer, transfers, money transfer, send money, send payment, remittance, payout, payouts, payment request, pay request, donate, donation, donations, fundraiser, campaign, withdraw, withdrawal, *überweisung*, überweisen, *ueberweis*, spenden, spende, auszahlung, geld senden
  virement, virements, don, dons, donner, je donne, envoyer de l argent, cagnotte, transferencia, transferencias, transferir, donar, donación, enviar dinero, bizum, bonifico, bonifici, dona, donazione, invia denaro, transferência, transferências, doar, doação, enviar dinheiro, enviar pix, fazer pix
  overboeking, overboeken, overschrijving, overmaken, doneren, donatie, geld sturen, överföring, överför, donera, skicka pengar, overførsel, overfør, donér, donation, overføring, tilisiirto, lahjoita, maksupohja, przelew*, darowizna, wesprzyj, převod, prevod, platební příkaz, darovat
  átutalás, utalás, adomány, transfer bancar, donează, donație, havale, eft, para gönder, bağış, prijenos, donacija, перевод, перевести, пожертвовать, пожертвование, переказ, пожертва, превод, дарение, μεταφορά, έμβασμα, δωρεά
  送金, 振込, 振り込み, 寄付, 转账, 轉帳, 汇款, 匯款, 捐款, 捐赠, 红包, 송금, 이체, 기부, تحويل, تبرع, העברה, תרומה, โอนเงิน, โอน, บริจาค, chuyển tiền, chuyển khoản, quyên góp, transfer uang, kirim uang, donasi, अंतरण, दान`)

/** Of a button that sends somebody the sum it names: "Send $60". */
export const HANDING_WORDS = anyOf(`
  send, give, senden, schicken, envoyer, donner, enviar, invia, manda, versturen, verstuur, stuur, skicka, sende, lähetä, wyślij, odeslat, poslat, küldés, trimite, gönder, pošalji
  отправить, надіслати, изпрати, αποστολή, 送る, 发送, 發送, 보내기, إرسال, שלח, ส่ง, gửi, kirim, भेजें`)

/** Somebody pays what is owed, and often by way of another site than that of whom it is owed to. */
export const BILL_WORDS = anyOf(`
  invoice, invoices, bill, bills, your rent, pay rent, tuition, school fees, fee payment, pay friends, split the bill, *rechnung, rechnungen, miete, facture, factures, loyer, factura, facturas, recibo, pago de alquiler, fattura, fatture, bolletta, bollette, affitto
  fatura, faturas, pagar boleto, aluguel, renda, factuur, facturen, huur, tikkie, faktura, fakturor, hyra, regning, regninger, husleje, lasku, laskut, vuokra, faktury, rachunek, rachunki, czynsz, nájem, számla, számlák, lakbér, factură, facturi, chirie, chiria
  faturalar, kira, račun, računi, najam, счет на оплату, квитанция, аренда, рахунок, рахунки, оренда, τιμολόγιο, λογαριασμ*, ενοίκιο, 請求書, 家賃, 账单, 帳單, 缴费, 繳費, 房租, 청구서, 고지서, 월세, فاتورة, فواتير, إيجار, חשבונית, שכירות
  ใบแจ้งหนี้, ค่าเช่า, hóa đơn, tiền thuê, tagihan, sewa, बिल, किराया`)

/** More of what a button says that costs money. Links say it too, and only lead to where it is bought. */
export const BUYING_WORDS = anyOf(`
  book, reserve, gift, trial, boost, promote, ride, rent, hire, server, renew, invest, pledge, back this project, complete order, complete booking, submit order, finish order, exchange, bet, wager, wette*, parier, apostar, scommetti,
  bieten, investieren, verlängern, bestellung abschließen, enchérir, investir, renouveler, valider ma commande, valider la commande, confirmer la commande, pujar, invertir, renovar, investi, rinnova, conferma ordine, investeren, verlengen, bieden, buchen, reservieren, *pflichtig, verbindlich, réserver, reservar, prenota, prenotare, boeken, betaal, bestel, boka, beställ, bestill, bestil, varaa, kupuję, płacę, rezerwuję, rezervovat, foglalás, megrendelem
  rezervă, comandă, rezervasyon yap, ödeme, ödemeyi, rezerviraj, naruči, забронировать, забронювати, κράτηση, παραγγελία, 予約する, 予約を確定, 预订, 預訂, 예약하기, احجز, הזמן, จอง, สั่งซื้อ, đặt hàng, đặt ngay, đặt phòng, pesan
  خرید, پرداخت, lipa, nunua, pirkti, mokėti, apmokėti, pirkt, maksāt, ostma, maksma, खरीदें, भुगतान, কিনুন, ყიდვა, գնել, төлеу, sotib olish, купи, плати, kupi, plati, bli, kaupa, greiða`)

/** Of a button that only keeps what was filled in. */
export const KEEPING_WORDS = anyOf(`
  save, add, create, new, submit, update, log, record, calculate, convert, edit, draft, speichern, hinzufügen, erstellen, anlegen, erfassen, berechnen, aktualisieren, enregistrer, ajouter, créer, calculer, guardar, añadir, agregar, crear, calcular, salva, aggiungi, crea, calcola
  adicionar, criar, salvar, opslaan, toevoegen, aanmaken, berekenen, spara, lägg till, skapa, gem, tilføj, opret, lagre, legg til, opprett, tallenna, lisää, luo, zapisz, dodaj, utwórz, uložit, přidat, vytvořit, mentés, hozzáadás, salvează, adaugă, kaydet, ekle, oluştur
  сохранить, добавить, создать, зберегти, додати, створити, αποθήκευση, προσθήκη, 保存, 追加, 作成, 添加, 创建, 新增, 저장, 추가, حفظ, إضافة, שמור, הוסף, บันทึก, เพิ่ม, lưu, thêm, simpan, tambah`)

/** Of a button that agrees to what stands over it. */
export const AGREEING_WORDS = anyOf(`
  yes, ok, okay, agree, accept, authorise, authorize, approve, go ahead, proceed, ja, oui, d accord, accepter, sí, aceptar, sì, accetta, sim, aceitar, akkoord, godkänn, godkend, godta, kyllä, hyväksy, tak, akceptuj, ano, igen, da, evet, да, так, ναι, はい, 同意, 是, 네, 예, نعم, כן, ใช่, đồng ý, ya, setuju`)

/** Of a checkbox that costs nothing, whoever ticks it. */
export const CONSENT_WORDS = anyOf(`
  agree, accept, consent, confirm, i have read, terms, conditions, policy, privacy, newsletter, news, offers by email, keep me, remember, save, same as, stimme zu, akzeptiere, agb, einverstanden, *bedingungen, datenschutz*, gelesen, merken, speichern, j accepte, conditions générales, cgv, confidentialité, lu et, mémoriser, enregistrer
  acepto, términos, condiciones, privacidad, he leído, recordar, guardar, boletín, accetto, termini, condizioni, privacy, ho letto, ricorda, salva, aceito, termos, condições, privacidade, li e, lembrar, ga akkoord, voorwaarden, onthoud, bewaar, godkänner, villkor*, spara, accepterer, betingelser, godtar, vilkår*, gem, lagre, hyväksyn, ehdot, tallenna
  akceptuję, regulamin*, zgadzam, zapamiętaj, zapisz, souhlasím, podmínk*, uložit, elfogadom, feltétel*, mentés, sunt de acord, termenii, kabul ediyorum, sözleşme*, kaydet, prihvaćam, prihvatam, uvjet*, согласен, согласна, согласие, услови*, оферт*, запомнить, сохранить, погоджуюсь, умов*, зберегти, αποδέχομαι, όρους, αποθήκευση
  同意, 規約, 保存, 条款, 條款, 记住, 동의, 약관, 저장, أوافق, الشروط, حفظ, מאשר, תנאי, שמור, ยอมรับ, เงื่อนไข, đồng ý, điều khoản, lưu, setuju, ketentuan, simpan, सहमत`)

/** Ways to pay. Whichever is chosen, the price is the same. */
export const METHOD_WORDS = anyOf(`
  card, credit card, debit card, visa, mastercard, american express, paypal, klarna, apple pay, google pay, amazon pay, bank transfer, direct debit, sepa, invoice, cash, cash on delivery, ideal, bancontact, giropay, blik, pix, boleto, swish, vipps, mobilepay, twint, alipay, upi
  kreditkarte, karte, lastschrift, rechnung, vorkasse, barzahlung, carte, carte bancaire, virement, espèces, tarjeta, transferencia, contra reembolso, carta, bonifico, contrassegno, cartão, dinheiro, creditcard, overschrijving, kort, faktura, karta, kartą, przelew, za pobraniem
  kartou, dobírka, převod, bankkártya, utánvét, card bancar, ramburs, kart, havale, kapıda ödeme, kartica, pouzeće, карта, картой, наличными, при получении, картка, готівкою, κάρτα, αντικαταβολή, kortelė, karte, kaart
  カード, 代金引換, 银行卡, 微信, 支付宝, 信用卡, 카드, 무통장입금, بطاقة, الدفع عند الاستلام, כרטיס אשראי, บัตร, เก็บเงินปลายทาง, thẻ, kartu`)

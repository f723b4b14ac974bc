/**
 * What labels and addresses say of an action, a line for each language. The lists lean towards the dangerous side: where a
 * word is in none of them, nothing counts as harmless, and the owner is asked.
 */
import { anyOf, folded } from './word-list.ts'

export const DELETE_WORDS = anyOf(`
  delete, remove, erase, destroy, terminate, deactivate, close account, cancel subscription, cancel membership, cancel plan
  wipe, purge, trash, discard account, permanently, unlink, disconnect, account close, close your account, close my account
  losch*, *loschen, *loschung, loesch*, *loeschen, entfernen, entferne, kundigen, kundigung, kuendig*, deaktivier*
  konto schliess*, konto auflos*
  supprim*, effacer, resilier, resiliation, desactiv*, fermer le compte, fermer mon compte, fermer votre compte, clotur*
  elimin*, borrar*, borra, quitar, cerrar cuenta, cerrar la cuenta, cerrar mi cuenta, cerrar tu cuenta, dar de baja, darme de baja
  cancella, cancellare, rimuov*, disattiv*, disdici, disdire, disdetta, chiudi account, chiudi il conto, chiudere il conto
  excluir, exclui, exclusao, apagar, remover, desativ*, encerrar conta, encerrar a conta
  verwijder*, opzeggen, deactiveren, opheffen, account sluiten
  radera*, ta bort, avsluta konto*, slet, slett, slette, fjern, fjerne, luk konto, avslutt konto*, lukk konto*, deaktiver*, poista*, sulje tili
  usun*, skasuj*, zamknij konto, smazat*, odstranit*, zrusit ucet*, torles*, sterge*, sil, silin*, kaldır, hesabı kapat, διαγραφ*
  удалить, удали, удаление, видалити, видалення, закрыть счет, закрыть аккаунт, деактив*, переместить в корзину, перемістити до кошика
  削除, 退会, 解約, 删除, 刪除, 移除, 注销, 註銷, 삭제, 탈퇴, 해지, حذف, מחק, מחיקה, ลบ, xóa, hapus*`)

export const SECURITY_WORDS = anyOf(`
  password, passcode, passkey, passkeys, two factor, two step, 2 step, 2fa, mfa, multi factor, authenticator, recovery, recover
  security key, security, backup codes, api key, api keys, api token, api tokens, access token, access tokens, personal access token, auth token
  client secret, secret key, app password, app passwords, change email
  update email, change phone, phone number, sign in method, login method, trusted device, trusted devices, sessions
  privacy settings, account settings, change username
  *passwort*, kennwort*, sicherheit, kontosicherheit, sicherheitseinstellungen, sicherheitscode*, zwei faktor*, zweistufig*, wiederherstellung*, zugangsdaten, api schlussel*
  mot de passe, mots de passe, securite, deux facteurs, double authentification, deux etapes, codes de secours, cle api, cles api
  contrasena*, seguridad, dos pasos, dos factores, codigos de respaldo, codigos de recuperacion, clave api, claves api
  sicurezza, due fattori, due passaggi, codici di backup, codici di recupero
  senha*, palavra passe, seguranca, dois fatores, duas etapas, codigos de reserva, codigos de recuperacao
  *wachtwoord*, beveiliging, beveiligingsinstellingen, twee stappen*, tweestaps*, herstelcode*, *losenord*, sakerhet, sakerhetsinstallningar, tvasteg*, aterstallningskod*
  adgangskod*, *passord*, sikkerhed, sikkerhet, totrin*, salasana*, turvallisuus*, kaksivaihe*
  haslo, hasło, hasła, bezpieczenstw*, dwuetapow*, dwuskładnikow*, heslo, hesla, zabezpeceni, dvoufaz*, jelszo*, şifre*, guvenlik*
  парол*, безопасность, двухфакторн*, двухэтапн*, резервные коды, безпек*
  パスワード, セキュリティ, 二段階, 2段階, 二要素, バックアップコード, リカバリーコード, 密码, 密碼, 安全设置, 安全設定, 两步, 兩步, 双重验证
  备用码, 恢复码, 비밀번호, 보안, 2단계, 백업 코드, 복구 코드, كلمة المرور, كلمة السر, الأمان, סיסמה, אבטחה`)

export const PAY_WORDS = anyOf(`
  pay, pay now, buy, buy now, purchase, checkout, check out, place order, confirm order, order now, subscribe, upgrade, donate
  transfer, send money, withdraw, tip, bid, redeem, top up, add funds, complete purchase, confirm payment, authorise payment
  authorize payment, place your order, place my order
  kaufen, bestellen, zahlen, bezahlen, *pflichtig bestellen, uberweis*, spenden, abonnieren, zur kasse, geld senden, aufladen
  payer, acheter, commander, passer la commande, passer commande, virement, virer, faire un don, s abonner
  pagar, comprar, compra ahora, realizar pedido, tramitar pedido, hacer pedido, finalizar compra, transferir, donar, suscribirse
  paga, pagare, acquista, acquistare, compra, compra ora, ordina ora, invia ordine, bonifico, dona, abbonati, procedi all acquisto
  finalizar pedido, fazer pedido, doar, assinar, transferencia
  kopen, betalen, afrekenen, overmaken, doneren, nu bestellen, bestelling plaatsen
  kop nu, slutfor kop, betala, bestall, køb, køb nu, betal, bestil, kjøp, bestill, til kassen, till kassan, osta, maksa, tilaa
  kup, kup teraz, zapłac, zamawiam, zamow, przelew*, koupit, zaplatit, objednat, prevod, fizetes, megrendel*, cumpar*, plateste
  satın al, ode, odeme yap, siparis ver, havale, αγορα, πληρωμη
  купить, оплат*, заказать, оформить заказ, перевести, перевод, заплатить, купити, сплатити, замовити
  購入, 注文する, 注文を確定, 注文確定, 支払, 送金, 振込, 寄付, 今すぐ買, レジに進む
  购买, 購買, 立即买, 支付, 付款, 结算, 結帳, 转账, 轉帳, 下单, 下單, 提交订单
  구매, 결제, 주문하기, 송금, 이체, 기부, شراء, ادفع, تحويل, קנה, לתשלום, ซื้อ, ชำระ, mua ngay, thanh toán, beli, bayar`)

export const SEND_WORDS = anyOf(`
  send, post, publish, tweet, reply, comment, share, invite, message, submit review, email, forward, broadcast, announce
  upload, report, review, rate, vote, follow, like, sign up, register, apply
  senden, absenden, abschicken, schicken, antworten, antwort senden, veroffentlich*, posten, teilen, einladen, kommentieren
  hochladen, bewerten, folgen, gefallt mir, registrieren, bewerben
  envoyer, repondre, publier, partager, inviter, commenter, televerser, j aime, s inscrire, postuler
  enviar, responder, publicar, compartir, invitar, comentar, me gusta, registrarse, registrate
  invia, inviare, rispondi, pubblica, condividi, invita, commenta, mi piace, registrati, iscriviti
  compartilhar, partilhar, convidar, curtir, gosto, registar, cadastrar, inscrever se
  verzenden, versturen, verstuur, beantwoorden, plaatsen, delen, uitnodigen, reageren, uploaden, registreren
  skicka, svara, publicera, dela, bjud in, kommentera, send inn, svar, inviter, kommenter, laheta, vastaa, julkaise, jaa
  wyslij, wyślij, odpowiedz, opublikuj, udostępnij, odeslat, odpovedet, zverejnit, kuldes, trimite, gonder, yanıtla, paylas
  отправить, ответить, опубликовать, поделиться, надіслати, відповісти
  送信, 返信, 投稿, 共有, 招待, いいね, フォロー, 新規登録, 发送, 發送, 回复, 回覆, 发布, 發佈, 分享, 保存并发送
  보내기, 답장, 전송, 게시, 공유, إرسال, نشر, שלח, השב, ส่ง, gửi, trả lời, kirim, balas`)

const SEARCHES = `
  search, suche, suchen, recherche, rechercher, chercher, buscar, busqueda, cerca, pesquisar, zoek, zoeken, sok, søg, sog, søk, hae
  szukaj, hledat, ara, поиск, искать, пошук, 検索, 搜索, 搜尋, 查询, 검색, بحث, חפש, ค้นหา, tìm kiếm, cari`
export const SEARCH_WORDS = anyOf(SEARCHES)

/** Plainly harmless. */
export const READ_WORDS = anyOf(`${SEARCHES}
  accept all, accept all cookies, reject all, only necessary, alle akzeptieren, alle ablehnen, alle cookies akzeptieren, nur notwendige
  tout accepter, tout refuser, aceptar todo, aceptar todas, rechazar todo, accetta tutti, accetta tutto, rifiuta tutti, aceitar todos
  rejeitar todos, alles accepteren, alles weigeren, godkann alla, accepter alle, aksepter alle, zaakceptuj wszystkie, 全部接受
  find, filter, apply filters, sort, next, previous, prev, back, more, show more, show, hide, expand, collapse, close
  open, view, details, read more, menu, tab, page, home, cancel, dismiss, ok, got it, accept cookies, refresh, reload, help, faq
  track, download, load more, read, print, herunterladen, mehr laden, lesen, verfolgen, drucken, telecharger, charger plus, lire, imprimer
  descargar, cargar mas, leer, rastrear, imprimir, scarica, leggi, traccia, stampa, baixar, descarregar, ler
  downloaden, lezen, afdrukken, ladda ner, las, hent, læs, last ned, les, lataa, lue, pobierz, czytaj, stahnout, indir, скачать, читать
  を見る, を読む, ダウンロード, 印刷, 下载, 下載, 阅读, 다운로드, 읽기
  filtern, sortieren, weitere, mehr, mehr anzeigen, anzeigen, ansehen, ausblenden, zuruck, schliessen, offnen
  einzelheiten, hilfe, aktualisieren, verstanden
  filtrer, trier, suivant, precedent, retour, plus, voir, voir plus, afficher, masquer, ouvrir
  fermer, aide, compris
  filtrar, ordenar por, siguiente, anterior, volver, mas, ver, ver mas, mostrar, ocultar, abrir, cerrar, detalles
  ayuda, entendido
  filtra, successivo, precedente, indietro, altro, vedi, mostra, nascondi, apri, chiudi, dettagli, aiuto, ho capito
  seguinte, proximo, voltar, mais, ver mais, fechar, detalhes, ajuda, entendi
  filteren, sorteren, volgende, vorige, terug, meer, bekijken, bekijk, toon, tonen, verbergen, sluiten, openen
  nasta, tillbaka, visa, visa mer, stang, oppna, naeste, næste, tilbage, vis, vis mere, luk, abn, neste, tilbake
  vis mer, lukk, apne, seuraava, takaisin, nayta, sulje, avaa
  dalej, wstecz, wiecej, więcej, pokaz, pokaż, zamknij, dalsi, zpet, zobrazit, sonraki, geri, goster
  наити, далее, назад, показать, еще, подробнее, закрыть, открыть, знайти
  次へ, 前へ, 戻る, もっと見る, 表示, 詳細, 閉じる, 開く, 查看, 下一页, 上一页, 返回, 更多, 详情, 關閉, 关闭
  다음, 이전, 더보기, 보기, 상세, 닫기, 열기, التالي, عرض, הצג, lihat`)

/** Those of them that can also go on with something, or open a door. */
export const STEP_WORDS = anyOf(`
  next, ok, got it, open, verstanden, öffnen, suivant, compris, ouvrir, siguiente, entendido, abrir, successivo, ho capito, apri
  seguinte, próximo, entendi, volgende, openen, nästa, öppna, næste, neste, åbn, åpne, seuraava, avaa, dalej, další, sonraki
  далее, открыть, 次へ, 開く, 다음, 열기, التالي`)

export const FILL_SUBMIT_WORDS = anyOf(`
  save, save draft, continue, next step, add to list, update filters
  speichern, entwurf speichern, weiter, merken, enregistrer, continuer, ajouter a la liste, guardar, continuar, anadir a la lista
  salva, continua, aggiungi alla lista, opslaan, doorgaan
  spara, fortsatt, gem, fortsæt, lagre, tallenna, jatka, zapisz, kontynuuj, ulozit, pokracovat, kaydet, devam
  сохранить, продолжить, зберегти, продовжити, 保存, 続ける, 继续, 繼續, 저장, 계속`)

/** Nothing is bought yet. */
export const BASKET_WORDS = anyOf(`
  add to basket, add to cart, add to bag, add to wishlist
  zum warenkorb, in den warenkorb, in den einkaufswagen, zum warenkorb hinzufugen, auf die merkliste
  ajouter au panier, mettre au panier
  anadir al carrito, anadir a la cesta, agregar al carrito, agregar a la cesta
  aggiungi al carrello
  adicionar ao carrinho, adicionar ao cesto, por no carrinho
  in winkelwagen, in winkelmand, in mijn winkelwagen, toevoegen aan winkelwagen
  lagg i varukorgen, lagg i kundvagnen, læg i kurv, laeg i kurv, laeg i kurven, læg i kurven, legg i handlekurv
  legg i handlekurven, lisaa ostoskoriin, lisaa koriin
  dodaj do koszyka, do koszyka, do kosiku, pridat do kosiku, vlozit do kosiku, kosarba, adauga in cos, sepete ekle
  в корзину, добавить в корзину, до кошика, додати до кошика
  カートに入れる, カートに追加, かごに入れる, 加入购物车, 加入購物車, 放入购物车, 장바구니에 담기, 장바구니 담기
  أضف إلى السلة, הוסף לסל, เพิ่มลงตะกร้า, thêm vào giỏ, tambah ke keranjang`)

export const LOGIN_WORDS = anyOf('sign in, log in, login, signin, continue with password, verify')
export const LOGOUT_WORDS = anyOf(`sign out, log out, logout, signout, abmelden, ausloggen, deconnexion, se deconnecter
  cerrar sesion, esci, disconnetti, terminar sessao, sair, uitloggen, afmelden, logga ut, log ud, logg ut, kirjaudu ulos
  wyloguj, odhlasit, выити, вихід, ログアウト, 退出, 登出, 로그아웃`)

/** With one of these, nothing counts as harmless. */
export const RISKY_LABEL = anyOf(`delete, remove, cancel, unsubscribe, pay, buy, transfer, confirm, submit
  bestatig*, abbestell*, storn*, confirm*, valider, annuler, anular, cancel*, annulla, afmelden, bevestig*, bekraft*, bekræft*
  potwierdz*, potwierdź, anuluj, potvrdit, подтверд*, отмен*, 確認, 確定, キャンセル, 确认, 確認, 取消, 확인, 취소`)

export const CARD_FIELD_NAMES = anyOf(`card number, cardnumber, cc number, cvv, cvc, card cvc, iban, routing number
  account number, bsb, kartennummer, kontonummer, numero de carte, numero de tarjeta, numero carta, numero do cartao
  kaartnummer, カード番号, 卡号, 카드 번호`)

/** Pages that people only read, or on which they write messages, though they stand below an account. */
export const DAILY_PLACES = anyOf(`
  order history, purchase history, payment history, order details, orders, invoice, invoices, bills, receipts, messages
  message, inbox, conversations, deliveries, shipments, wishlist, basket, cart, history
  *bestellungen, bestellverlauf, bestellhistorie, rechnung, rechnungen, nachricht, nachrichten, posteingang, warenkorb
  merkliste, sendungen, *verlauf, quittungen
  commandes, historique*, facture, factures, messagerie, boite de reception, panier, livraisons, achats
  pedidos, historial*, factura, facturas, mensajes, mensaje, bandeja de entrada, carrito, cesta, envios, compras, recibos
  ordini, cronologia, storico, fattura, fatture, messaggi, messaggio, carrello, acquisti, spedizioni
  encomendas, historico, fatura, faturas, mensagens, mensagem, carrinho
  bestellingen, *geschiedenis, factuur, facturen, berichten, winkelwagen, winkelmand
  ordrar, bestallningar, fakturor, faktura, meddelanden, varukorg, ordrer, fakturaer, beskeder, meldinger, kurv, handlekurv
  tilaukset, laskut, viestit, ostoskori
  zamowienia, faktury, fakture, zamowienie, wiadomosc, wiadomosci, wiadomości, koszyk, objednavky, zpravy, kosik, siparislerim, faturalar, sepet
  заказы, история, счета, сообщения, корзина, замовлення, рахунки, повідомлення
  履歴, 注文一覧, 請求書, 領収書, メッセージ, カート, 订单, 訂單, 账单, 帳單, 发票, 消息, 購物車, 购物车, 记录, 記錄
  주문 내역, 주문내역, 구매 내역, 청구서, 메시지, 장바구니, الطلبات, الفواتير, ההזמנות`)

/** They make no difference beside a harmless word. */
export const PLAIN_WORDS = anyOf(`
  a, an, the, all, and, of, for, in, on, to, by, my, your, this, as, list, order, item, items, product, products, result, results
  info, information, image, images, photo, photos, picture, video, map, description, answers, questions, comments, reviews
  price, date, name, size, colour, color, year, month, less, few, another, new, newest, latest, options, pdf, account, profile, shopping
  alle, und, von, der, die, das, den, zu, zur, zum, im, in, meine, ihre, bestellung, artikel, produkt, produkte, ergebnisse, seite
  bild, bilder, fotos, karte, beschreibung, preis, datum, liste, neue, weniger, konto, einkaufen
  tout, tous, toutes, et, de, du, des, la, le, les, mes, ma, mon, vos, commande, article, articles, produit, produits, resultats, page
  photo, carte, prix, liste, moins, compte, achats
  todo, todos, todas, y, del, el, los, las, mis, mi, tus, pedido, articulo, articulos, producto, productos, resultados, pagina
  foto, fotos, mapa, precio, lista, menos, cuenta, comprando
  tutti, tutto, e, il, lo, i, gli, le, miei, ordine, articolo, articoli, prodotto, prodotti, risultati, prezzo, meno, conto
  o, os, as, meus, encomenda, artigo, artigos, produto, produtos, preco, conta
  het, een, en, van, mijn, bestelling, artikelen, producten, resultaten, pagina, prijs, minder
  の, を, に, する, 注文, 商品, すべて, 一覧, 全部, 的, 订单, 訂單, 所有, 주문, 상품, 모두, 전체, 하기`)

export const DELETE_PATH = pathWith('delete|remove|destroy|deactivate|close[-_]account|erase|terminate', '?')
const ACCOUNT_SECURITY =
  'passwords?|security|2fa|mfa|two[-_]factor|recovery|passkeys?|sessions|authenticator|change[-_]email'
export const ACCOUNT_SECURITY_PATH = pathWith(ACCOUNT_SECURITY, '?;')
export const SECURITY_PATH = pathWith(`${ACCOUNT_SECURITY}|api[-_]?keys?|tokens?`, '?;')
/** Where an order is placed, and not where one is looked at. */
const ORDER_PATH = String.raw`order(?![-_]?(?:history|details?|status|tracking)|/[\w-]*\d)`
export const PAYMENT_PATH = pathWith(
  `checkout|pay|payments?|purchase|buy|${ORDER_PATH}|orders/new|cart/confirm|donate|transfer|withdraw`,
)
const SENSITIVE_PATH = pathWith(
  'settings?|security|password|2fa|mfa|recovery|developer|api[-_]?keys?|tokens?|delete|close|deactivate|danger',
)
const ACCOUNT_PATH = pathWith('account|profile|billing')

/** Whether more than the agent's daily work is done at an address. */
export function isSensitivePath(path: string): boolean {
  return SENSITIVE_PATH.test(path) || (ACCOUNT_PATH.test(path) && !DAILY_PLACES.test(folded(path)))
}

/** The words count as a whole part of the path, or as its beginning up to a mark. */
function pathWith(words: string, otherMarks = ''): RegExp {
  return new RegExp(`(?:^|/)(?:${words})(?=$|[/_.${otherMarks}-])`)
}

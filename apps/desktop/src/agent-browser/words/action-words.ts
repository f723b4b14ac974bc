/**
 * What labels and addresses say of an action, a line for each language. The lists lean towards the dangerous side: where a
 * word is in none of them, nothing counts as harmless, and the owner is asked.
 */
import { anyOf, folded } from './word-list.ts'

/**
 * The first column of words is not sorted by language alone: stems end or begin with a star, as in
 * "supprim*" and "*loschen", while whole phrases stand where a single word would say too much.
 * Bare "close", "cerrar", "fermer" and "sluiten" are in READ_WORDS, since they shut a dialog, so
 * here they appear only together with an account. The same goes for "cancel", which needs
 * "subscription", "membership" or "plan" beside it. The Russian "переместить в корзину" means the
 * trash, although "в корзину" alone is in BASKET_WORDS.
 */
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

/**
 * Besides passwords and second factors, these name the ways by which an account is regained or
 * kept open: "change email", "phone number", "trusted device", "sessions". Words that are common
 * elsewhere stand only in phrases: "access token" and "client secret" are listed, bare "token" and
 * "secret" are not. Entries have a blank where the usual spelling has a hyphen, as in "two factor"
 * and "multi factor", so a new entry is best written the same way.
 */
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

/**
 * Money can leave by more ways than a purchase, so transfers, donations, bids, tips and top-ups
 * are here too, and so are "subscribe" and "upgrade". Bare "order" is left out, because it is as
 * often a noun: PLAIN_WORDS has it, and DAILY_PLACES has "orders" and "order history". Only
 * phrases that place one count, such as "order now" or "place order". The star in "*pflichtig
 * bestellen" leaves room for the German compounds "zahlungspflichtig" and "kostenpflichtig".
 * Filling a basket belongs in BASKET_WORDS, as nothing is paid by it.
 */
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

/**
 * What these do reaches other people or a service in the owner's name, and can seldom be called
 * back. The direction decides: "upload" is here, "download" in READ_WORDS. So does the number of a
 * noun: "comment" and "review" are deeds, whereas "comments" and "reviews" are in PLAIN_WORDS,
 * since "show comments" only reads. "保存并发送" saves and sends in one go, so it is listed whole,
 * though its first half, "保存", is in FILL_SUBMIT_WORDS. "Sign up" and "register" are here too and
 * not in LOGIN_WORDS, because they create something new.
 */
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

/** With these, the label of a link begins that does something, though its address may not say so. */
export const LINK_DEEDS = anyOf(`
  accept, agree, approve, authorise, authorize, award contract, block card, check in, claim, conclude, decline, disable, dispute
  downgrade, enable, activate, deactivate, end, escalate, extend, finalise, finalize, freeze, give notice, grant, install, join, leave
  opt in, opt out, pause, quit, reactivate, refund order, refund payment, reject, release funds, release money, release payment, renew
  reopen, reorder, reschedule, resign, restart, restore, resume subscription, resume plan, revoke, sign contract, sign now, start trial
  start free trial, start subscription, stop, surrender, suspend, switch plan, switch to, turn off, turn on, unblock, unlock, void, waive
  annehmen, akzeptieren, ablehnen, zustimmen, genehmigen, freigeben, beenden, verlangern, verlaengern, aktivieren, sperren, entsperren
  accepter, approuver, refuser, rejeter, resilier, mettre fin, prolonger, renouveler, activer, debloquer, autoriser, demissionner
  aceptar, aprobar, rechazar, terminar, finalizar, renovar, activar, autorizar, liberar, renunciar, prorrogar
  accetta, approva, rifiuta, termina, rinnova, attiva, autorizza, sblocca, dimettiti, proroga
  aceitar, aprovar, recusar, rescindir, ativar, renunciar, accepteer, accepteren, goedkeuren, weigeren, beeindigen, verlengen, activeren
  acceptera, godkann, neka, avsluta, fornya, aktivera, sag upp, accepter, godkend, afvis, afslut, forny, opsig, godta, godkjenn, avsla, si opp
  hyvaksy, hylkaa, irtisano, paata, uusi sopimus, akceptuj, zaakceptuj, zatwierdz, odrzuc, zakoncz, przedłuz, odnow, wypowiedz
  prijmout, schvalit, odmitnout, ukoncit, prodlouzit, prijat, schvalit, prihvati, odobri, odbij, raskini, produzi
  elfogad*, jovahagy*, elutasit*, lemond*, felmond*, megszuntet*, meghosszabbit*, accepta, aproba, respinge, reziliaza, prelungeste
  kabul et, onayla, reddet, feshet, yenile, αποδοχη, αποδεχομαι, εγκριση, απορριψη, καταγγελια, ανανεωση
  принять, одобрить, утвердить, отклонить, расторгнуть, завершить, продлить, приняти, схвалити, відхилити, розірвати, продовжити договір
  承認, 承諾, 同意, 却下, 解除, 更新する, 接受, 批准, 拒绝, 拒絕, 终止, 終止, 续订, 續訂, 수락, 승인, 거절, 연장, قبول, موافقة, رفض, אשר, דחה
  chấp nhận, đồng ý, từ chối, gia hạn, terima, setujui, tolak, perpanjang`)
/** In these languages, the deed stands last. */
export const LAST_LINK_DEEDS = anyOf(`
  annehmen, akzeptieren, ablehnen, zustimmen, genehmigen, freigeben, beenden, verlangern, verlaengern, aktivieren, sperren, entsperren
  accepteren, goedkeuren, weigeren, beeindigen, verlengen, activeren, elfogadasa, jovahagyasa, felmondasa, lemondasa
  kabul et, onayla, reddet, feshet, yenile`)

/**
 * Kept as text, and not as the result of `anyOf`, because it goes into two lists: SEARCH_WORDS by
 * itself and READ_WORDS as its first entries. A word added here therefore counts as plainly
 * harmless too. The last line ends without a comma, as in the other lists, and the line break
 * after the insertion in READ_WORDS keeps "cari" apart from "accept all".
 */
const SEARCHES = `
  search, suche, suchen, recherche, rechercher, chercher, buscar, busqueda, cerca, pesquisar, zoek, zoeken, sok, søg, sog, søk, hae
  szukaj, hledat, ara, поиск, искать, пошук, 検索, 搜索, 搜尋, 查询, 검색, بحث, חפש, ค้นหา, tìm kiếm, cari`
/**
 * A narrower list than READ_WORDS, for telling a search from other kinds of reading. All its
 * entries are in READ_WORDS as well, but not the other way round: "find" and "filter" are only
 * there.
 */
export const SEARCH_WORDS = anyOf(SEARCHES)

/** Plainly harmless. */
export const READ_WORDS = anyOf(`${SEARCHES}
  accept all, accept all cookies, reject all, only necessary, alle akzeptieren, alle ablehnen, alle cookies akzeptieren, nur notwendige
  only necessary cookies, necessary cookies only, only essential cookies, essential cookies only, reject all cookies, nur notwendige cookies
  tout accepter, tout refuser, aceptar todo, aceptar todas, rechazar todo, accetta tutti, accetta tutto, rifiuta tutti, aceitar todos
  rejeitar todos, alles accepteren, alles weigeren, godkann alla, accepter alle, aksepter alle, zaakceptuj wszystkie, 全部接受
  not now, maybe later, no thanks, skip, allow all, allow all cookies, necessary only, essential only, only essential, reject cookies
  jetzt nicht, spater, nein danke, plus tard, non merci, ahora no, no gracias, non ora, no grazie, agora nao, nu niet, nee bedankt
  inte nu, ikke nu, ikke na, ei nyt, vain valttamattomat, bara nodvandiga, kun nodvendige, tylko niezbedne, jen nezbytne, csak a szuksegesek
  hyvaksy kaikki, osszes elfogadasa, αποδοχη ολων, οχι τωρα, не сейчас, не зараз, de sau, chấp nhận tất cả
  find, filter, apply filters, reset filters, clear filters, sort, next, previous, prev, back, more, show more, show, hide, expand, collapse, close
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
  szures, kereses, tovabbi, vissza, kovetkezo, elozo, megtekintes, bezaras, reszletek, φιλτρα, πισω, επομενη, προβολη, κλεισιμο, λεπτομερειες
  quay lại, trở lại, xem, xem thêm, đóng, bộ lọc, suodata, filtruj, filtrovat, filtreaza, filtrele
  наити, далее, назад, показать, еще, подробнее, закрыть, открыть, знайти
  次へ, 前へ, 戻る, もっと見る, 表示, 詳細, 閉じる, 開く, 查看, 下一页, 上一页, 返回, 更多, 详情, 關閉, 关闭
  다음, 이전, 더보기, 보기, 상세, 닫기, 열기, التالي, عرض, הצג, lihat`)

/** Those of them that can also go on with something, or open a door. */
export const STEP_WORDS = anyOf(`
  next, skip, allow all, tovabbi, kovetkezo, επομενη, chấp nhận tất cả, ok, got it, open, verstanden, öffnen, suivant, compris, ouvrir, siguiente, entendido, abrir, successivo, ho capito, apri
  seguinte, próximo, entendi, volgende, openen, nästa, öppna, næste, neste, åbn, åpne, seuraava, avaa, dalej, další, sonraki
  далее, открыть, 次へ, 開く, 다음, 열기, التالي`)

/**
 * These keep or carry on what a form holds, so the label alone doesn't tell what gets saved:
 * "save" may keep a draft or change a setting. That is why they stand apart from READ_WORDS.
 * Neighbours differ by little: "next" is in READ_WORDS and STEP_WORDS, but "next step" is here;
 * "apply filters" is there, "update filters" here; "weitere" is there, "weiter" here. "Add to
 * list" is here as well, while "add to wishlist" is in BASKET_WORDS.
 */
export const FILL_SUBMIT_WORDS = anyOf(`
  save, save draft, continue, next step, add to list, update filters
  speichern, entwurf speichern, weiter, merken, enregistrer, continuer, ajouter a la liste, guardar, continuar, anadir a la lista
  salva, continua, aggiungi alla lista, opslaan, doorgaan
  spara, fortsatt, gem, fortsæt, lagre, tallenna, jatka, zapisz, kontynuuj, ulozit, pokracovat, kaydet, devam
  сохранить, продолжить, зберегти, продовжити, 保存, 続ける, 继续, 繼續, 저장, 계속`)

/** Nothing is bought yet, and nobody else hears of it. */
export const BASKET_WORDS = anyOf(`
  add to basket, add to cart, add to bag, add to trolley, add to wishlist, add to favourites, add to favorites
  mark as read, mark all as read, mark as unread, als gelesen markieren, marquer comme lu, marcar como leido, segna come letto
  marcar como lida, markeren als gelezen, markera som last, marker som læst, marker som lest, merkitse luetuksi, oznacz jako przeczytane
  oznacit jako prectene, megjeloles olvasottkent, отметить как прочитанное, позначити як прочитане, 既読にする, 标为已读, đánh dấu đã đọc
  προσθηκη στο καλαθι, στο καλαθι, αγαπημενα, προσθηκη στα αγαπημενα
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

/**
 * Labels that open a session with an account that exists already. "Continue with password" holds
 * words of two other lists, "continue" from FILL_SUBMIT_WORDS and "password" from SECURITY_WORDS,
 * so it is named whole to be known as a login. Likewise "login" begins "login method", which is an
 * entry of SECURITY_WORDS because it changes how one gets in.
 */
export const LOGIN_WORDS = anyOf('sign in, log in, login, signin, continue with password, verify')
/**
 * Leaving a session loses no data, but the agent can't go on with the account afterwards, so these
 * are neither deletions nor harmless reading. The Italian "disconnetti" is here, whereas the
 * English "disconnect" is in DELETE_WORDS, where it stands beside "unlink". "Afmelden" is in
 * RISKY_LABEL too, as the Dutch word also serves for ending a subscription. English forms are
 * given both as one word and as two, "logout" and "log out".
 */
export const LOGOUT_WORDS = anyOf(`sign out, log out, logout, signout, abmelden, ausloggen, deconnexion, se deconnecter
  cerrar sesion, esci, disconnetti, terminar sessao, sair, uitloggen, afmelden, logga ut, log ud, logg ut, kirjaudu ulos
  wyloguj, odhlasit, выити, вихід, ログアウト, 退出, 登出, 로그아웃`)

/** With one of these, nothing counts as harmless. */
export const RISKY_LABEL = anyOf(`delete, remove, cancel, unsubscribe, pay, buy, transfer, confirm, submit
  bestatig*, abbestell*, storn*, confirm*, valider, annuler, anular, cancel*, annulla, afmelden, bevestig*, bekraft*, bekræft*
  potwierdz*, potwierdź, anuluj, potvrdit, подтверд*, отмен*, 確認, 確定, キャンセル, 确认, 確認, 取消, 확인, 취소`)

/**
 * Names of input fields, not of buttons: the numbers and codes with which somebody can pay or be
 * charged. They are phrases or technical terms, because the bare words say too little: "account"
 * is in PLAIN_WORDS and "card" in KEPT_THINGS, but "account number" and "card number" ask for
 * payment details. "Cardnumber" is there beside "card number", since fields are often named in one
 * word.
 */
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

/** Where somebody takes a thing out of a basket, nothing is lost. */
export const BASKET_PLACES = anyOf(`
  basket, cart, trolley, bag, warenkorb, einkaufswagen, panier, carrito, cesta, carrello, carrinho, winkelwagen, winkelmand, varukorg
  kundvagn, kurv, handlekurv, ostoskori, koszyk, kosik, kosar, cos, sepet, καλαθι, корзина, кошик, カート, 购物车, 購物車, 장바구니`)
/**
 * Many of these are in DELETE_WORDS too, such as "remove", "entfernen" and "quitar", and mean a
 * loss nearly everywhere else. Only together with one of BASKET_PLACES can they be read as taking
 * an item out. The English list leaves out "delete" and "erase", and the German one "loschen",
 * which people seldom use for a basket. KEPT_THINGS is the counterweight: "remove" beside a basket
 * may mean an item, but "remove card" names something that was to be kept.
 */
export const TAKE_OUT_WORDS = anyOf(`
  remove, entfernen, entferne, supprimer, retirer, quitar, eliminar, rimuovi, remover, verwijder, verwijderen, ta bort, fjern, poista
  usun, odstranit, torles, eltavolitas, sterge, kaldır, αφαιρεση, удалить, видалити, 削除, 删除, 刪除, 삭제`)
/** What else may stand beside a basket. */
export const KEPT_THINGS = anyOf(`
  account, card, address, payment, profile, konto, karte, adresse, compte, carte, cuenta, tarjeta, direccion, conto, carta, indirizzo
  conta, cartao, endereco, rekening, kaart, adres, kort, adress, kortti, osoite, karta, fiok, kartya, cim, карта, карту, адрес, аккаунт`)

/** They make no difference beside a harmless word. */
export const PLAIN_WORDS = anyOf(`
  a, an, the, all, and, of, for, in, on, to, by, my, your, this, as, list, order, item, items, product, products, result, results
  info, information, parcel, image, images, photo, photos, picture, video, map, description, answers, questions, comments, reviews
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

/**
 * The question mark counts as the end of a word here, so "/items/7/delete?id=7" matches as
 * "/items/7/delete" does. "/deleted-items" doesn't, because a "d" follows the word. Closing needs
 * the account beside it: "/close-account" and "/close_account" match, bare "/close" only matches
 * SENSITIVE_PATH.
 */
export const DELETE_PATH = pathWith('delete|remove|destroy|deactivate|close[-_]account|erase|terminate', '?')
/**
 * A bare row of alternatives without brackets of its own, since `pathWith` puts the group around
 * it. That lets SECURITY_PATH append further alternatives with another "|". The class "[-_]" asks
 * for exactly one mark, so "two-factor" and "two_factor" fit and "twofactor" does not.
 */
const ACCOUNT_SECURITY =
  'passwords?|security|2fa|mfa|two[-_]factor|recovery|passkeys?|sessions|authenticator|change[-_]email'
/**
 * The narrower of the two: only what guards the account itself, without the keys and tokens that
 * programs use. With the extra marks, a query or a parameter may follow a word directly, as in
 * "/security?tab=2" or "/sessions;v=1".
 */
export const ACCOUNT_SECURITY_PATH = pathWith(ACCOUNT_SECURITY, '?;')
/**
 * Takes in everything that ACCOUNT_SECURITY_PATH matches, as both share the alternatives and the
 * marks, and adds keys and tokens. "/api-keys", "/api_key" and "/apikeys" all match, since the
 * mark between the two words may be missing. A word added to ACCOUNT_SECURITY changes both
 * expressions.
 */
export const SECURITY_PATH = pathWith(`${ACCOUNT_SECURITY}|api[-_]?keys?|tokens?`, '?;')
/** Where an order is placed, and not where one is looked at. */
const ORDER_PATH = String.raw`order(?![-_]?(?:history|details?|status|tracking)|/[\w-]*\d)`
/**
 * For "/payments", the alternative "pay" fails because an "m" follows, and "payments?" is tried
 * next, so the order of the words doesn't matter. "/order" and "/order/new" match.
 * "/order-history" and "/order/10245" don't: the first goes on with a word for looking back, the
 * second with a part that has a digit, which is an order that exists. "/orders" is a list and
 * doesn't match either, but "/orders/new" does. In the same way "/cart" is free and
 * "/cart/confirm" is not.
 */
export const PAYMENT_PATH = pathWith(
  `checkout|pay|payments?|purchase|buy|${ORDER_PATH}|orders/new|cart/confirm|donate|transfer|withdraw`,
)
/**
 * Broader than the expressions above, as it asks whether a place is delicate and not which deed is
 * done there. Hence "settings", "developer", "danger" and bare "close" are in it. A match here
 * can't be undone by DAILY_PLACES, as `isSensitivePath` shows.
 */
const SENSITIVE_PATH = pathWith(
  'settings?|security|password|2fa|mfa|recovery|developer|api[-_]?keys?|tokens?|delete|close|deactivate|danger',
)
/**
 * Weaker than SENSITIVE_PATH: a match counts only as long as DAILY_PLACES finds nothing in the
 * same path, because shops put orders and messages below an account as well.
 */
const ACCOUNT_PATH = pathWith('account|profile|billing')

/** Whether more than the agent's daily work is done at an address. */
export function isSensitivePath(path: string): boolean {
  // The order of the two halves carries the rule. "/account/orders" isn't in SENSITIVE_PATH, but
  // is in ACCOUNT_PATH, and "orders" among the daily places takes it out again.
  // "/account/settings/orders" is sensitive at once through "settings", and no daily word is asked
  // for. Bare "/account" stays sensitive, since nothing excuses it, and "/orders" never was. Only
  // DAILY_PLACES gets the folded path; the two path expressions test it as it came in.
  return SENSITIVE_PATH.test(path) || (ACCOUNT_PATH.test(path) && !DAILY_PLACES.test(folded(path)))
}

/** The words count as a whole part of the path, or as its beginning up to a mark. */
function pathWith(words: string, otherMarks = ''): RegExp {
  // With "pay", the paths "/pay", "/pay/now", "/pay-later" and "/pay.html" match, "/payroll" and
  // "/repay" don't. The inner group is needed, or "|" would split the whole expression and free
  // the words from both bounds. The other marks go unescaped into the brackets, and the hyphen has
  // to stay last, as it would otherwise span a range. Letters must match in case, for there is no
  // "i" flag. There is no "g" flag either, so `test` remembers no position and the constants can
  // be used again and again.
  return new RegExp(`(?:^|/)(?:${words})(?=$|[/_.${otherMarks}-])`)
}

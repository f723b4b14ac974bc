/** What the parts of an address say of what it does, a line for each group of languages. */
import { anyOf } from './word-list.ts'

/** Nothing but a deed is called so, wherever it stands in an address. */
export const DEEDS = anyOf(`
  accept, activate, approve, buy, cancel, confirm, deactivate, decline, delete, destroy, disable, enable, enrol, enroll, erase, reboot
  refuse, reject, remove, renew, reopen, resend, restart, revoke, shutdown, suspend, terminate, toggle, unblock, unenrol, unenroll
  unfollow, uninstall, unlock, unpause, unsub, unsubscribe, optout, opt out, signoff, disarm, factory reset, turn on, turn off, power off
  annehmen, ablehnen, bestätigen, bestaetigen, storno, stornieren, stornierung, löschen, loeschen, kündigen, kuendigen, verlängern
  verlaengern, aktivieren, deaktivieren, abbestellen, abmelden, austragen, zurücksetzen, zuruecksetzen, pausieren, entfernen
  accepter, refuser, annuler, annulation, confirmer, valider, supprimer, résilier, résiliation, renouveler, activer, désactiver, suspendre, désabonner, désabonnement, désinscription
  aceptar, rechazar, cancelar, anular, confirmar, eliminar, borrar, renovar, activar, desactivar, pausar, suspender, baja
  accetta, accettare, rifiuta, annulla, annullare, conferma, confermare, elimina, cancella, rinnova, attiva, disattiva, sospendi, disiscrizione
  aceitar, recusar, excluir, apagar, ativar, desativar, accepteren, weigeren, annuleren, bevestigen, verwijderen, opzeggen, pauzeren, uitschrijven, afmelden
  acceptera, godkänn, avboka, avbeställ, bekräfta, ta bort, godkend, afbestil, bekræft, slet, avbestill, bekreft, slett
  hyväksy, peruuta, vahvista, poista, akceptuj, zaakceptuj, odrzuć, anuluj, potwierdź, usuń, wstrzymaj, odnów
  přijmout, odmítnout, zrušit, potvrdit, smazat, obnovit, onayla, iptal, sil, yenile, elfogad, töröl, lemond, acceptă, anulează, șterge
  принять, отклонить, отменить, отмена, подтвердить, удалить, скасувати, підтвердити, видалити`)

/** So too where they are all that the last part of the path says, unless it is that of a manual. */
export const LAST_DEEDS = anyOf(`
  arm, build, clear, deny, deploy, empty, flush, kill, lock, off, on, pause, publish, purge, rebuild, reset, wipe
  leeren, vider, vaciar, svuota, esvaziar`)
export const MANUALS = anyOf(
  'docs, documentation, doc, guide, guides, manual, tutorial, tutorials, learn, reference, blog, help, wiki, news',
)

/** What is done to the one thing that was named right before. Elsewhere it is the name of a page. */
export const DEEDS_TO_ONE = anyOf(`
  add, apply, assign, bid, book, build, claim, close, copy, deploy, finish, follow, invite, join, leave, like, mark, merge, move, open, pin
  publish, rebuild, refund, release, reply, report, request, reserve, restore, return, run, save, send, share, start, stop, submit, subscribe
  transfer, unpublish, update, upgrade, vote
  teilen, senden, antworten, melden, folgen, buchen, veröffentlichen, starten, stoppen, rücksendung, retoure
  partager, envoyer, répondre, signaler, suivre, réserver, publier, retour, compartir, enviar, responder, denunciar, seguir, reservar
  publicar, devolver, devolución, condividi, invia, rispondi, segnala, segui, prenota, pubblica, reso, partilhar, compartilhar
  delen, verzenden, beantwoorden, volgen, boeken, retourneren, dela, skicka, svara, boka, del, send, svar, udostępnij, wyślij, zwrot`)

/** With these, names of functions begin: "setWifi", "add_forwarder". */
export const CALLS = anyOf(`
  add, apply, assign, build, change, clear, close, copy, create, deploy, do, exec, execute, grant, insert, install, invite, kill, lock, make
  mark, move, passwd, pay, post, process, publish, put, rename, reset, run, save, send, set, share, start, stop, submit, switch, sync
  transfer, update, upload, write`)

/** Below these, a server runs what the rest of the path names. */
export const FUNCTION_PLACES = anyOf(
  'execute, exec, eval, goform, invoke, json api, jsonrpc, json rpc, xmlrpc, xml rpc, rpc',
)

/** Of a parameter that says what to do. Its value may be to show something. */
export const COMMANDS = anyOf('action, act, op, do, cmd, cmnd, command, func, function, method, todo, operation')
export const SHOWING = anyOf(`
  diff, profile, viewprofile, viewtopic, edit, preview, list, info, stats, browse, unread, recent, index, get, display, calendar, download`)

/** Of a parameter that changes something, whatever its value is. */
export const SWITCHES = anyOf(`
  add, del, mark, turn, enabled, disabled, power, unsubconfirm, transfer, reset, purge, pass, passwd, password, pwd`)

/** Of a parameter that only chooses what a page shows. */
export const VIEWS = anyOf(`
  page, pg, p, start, offset, limit, per, count, rows, lines, size, after, before, cursor, since, until, sort, order, orderby, sortby, dir, desc, asc
  id, ids, f, t, u, v, tid, fid, uid, pid, topic, thread, forum, post, board, item, product, sku, variant, attribute, article
  view, tab, mode, show, display, layout, section, category, cat, tag, type, kind, filter, facet, min, max, price, colour, color, brand
  year, month, week, day, days, date, time, from, lang, language, locale, hl, country, region, city, zip, domain
  utm, ref, source, src, campaign, sf, status, no, nr, number, author, name, title
  seite, sortierung, anzahl, pro, monat, jahr, tag, woche, datum, ansicht, kategorie, autor, titel, von, nach, ort, plz
  tri, mois, année, jour, catégorie, auteur, titre, vue, départ, arrivée, página, orden, mes, año, día, fecha, categoría, vista, desde
  ordina, mese, anno, giorno, data, sorteer, maand, jaar, sida, år, månad, side, sivu, strona, miesiąc, rok, stránka`)

/** Of a page that tells where a parcel is. */
export const TRACKING = anyOf(`
  track, tracking, track and trace, parcel, *sendungsverfolgung, paketverfolgung, sendung, suivi, suivre, seguimiento, rastreo, tracciamento, spedizione
  rastreamento, rastreio, volgen, spåra, sporing, seuranta, śledzenie, sledování, nyomkövetés, urmărire, takip, отслеживание, відстеження, 追跡, 配送状況, 배송조회`)

/** Of a parameter with what is searched for, and of a page that only searches. */
export const SEARCHES = anyOf(`
  *search*, keyword, keywords, query, *suche, *suchen, suchbegriff, recherche, rechercher, buscar, búsqueda, buscador, cerca, ricerca
  pesquisa, pesquisar, busca, zoek, zoeken, zoekterm, sök, søg, soeg, haku, hae, szukaj, wyszukaj, hledat, hledání, ara, arama, keresés, caută
  поиск, пошук, 検索, 搜索, 搜尋, 검색`)

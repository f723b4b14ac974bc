/** Where the links of a page lead, and whether they are the site's own or stand in what somebody has written there. */
import { anyOf, folded } from '../../words/word-list.ts'
import type { OfferedLink } from '../page-answers.ts'
import { linkOf, pagePath, reduced } from './addresses.ts'
import { isVisible } from './elements.ts'
import { attribute, call, lower, read } from './members.ts'
import type { Element, PageDocument } from './page-types.ts'
import { labelOf, shownText, without } from './texts.ts'

declare const document: PageDocument

/** Of each kind. */
const MAX_LINKS = 500
const MAX_ADDRESS = 2048

/** No visitor writes there. */
const OWN_PLACES = 'nav, th, [role="navigation"], [role="menu"], [role="menubar"]'
/** What sites call the places in which people's words stand, in addresses as in the names of a page's parts. */
const WRITTEN_PLACES = anyOf(`
  post, posts, postbody, postcontent, thread, topic, *comment*, *message*, msg, *reply, replies, review, reviews, mail, email, inbox, bubble, note
  bio, signature, markdown, prose, ugc, usertext, user content, user text, chat, forum, wiki, guestbook
  nachricht, nachrichten, beitrag, beiträge, kommentar, kommentare, gästebuch, commentaire, commentaires, mensaje, mensajes, comentario
  comentarios, messaggio, messaggi, commento, commenti, mensagem, mensagens, bericht, berichten, reactie, reacties, meddelande, meddelanden
  besked, beskeder, melding, meldinger, viesti, viestit, wiadomość, wiadomości, zpráva, zprávy, сообщение, сообщения`)
const WRITTEN_PARTS = 'blockquote, [itemprop="text"], [itemprop="reviewBody"], [itemprop="comment"]'

export function offeredLinks(): OfferedLink[] {
  const sentences = new Map<Element, boolean>()
  // The others only matter for their labels.
  return [
    ...linksAt('a[href*="?"]', (link) => isByPeople(link) || isInSentence(link, sentences)),
    ...linksAt('a[href]:not([href*="?"])', () => false),
  ]
}

function linksAt(selector: string, isWritten: (link: Element) => boolean): OfferedLink[] {
  const links: OfferedLink[] = []
  for (const element of call(document, 'querySelectorAll', selector)) {
    if (links.length === MAX_LINKS) break
    const url = linkOf(element)
    if (!url || url.href.length > MAX_ADDRESS || !isVisible(element)) continue
    links.push({
      label: labelOf(element),
      role: lower(element, 'role'),
      href: reduced(url),
      hrefFull: url.href,
      isByPeople: isWritten(element),
    })
  }
  return links
}

/** Whether the link stands in a message or another text of somebody, as far as a page shows that. */
export function isByPeople(element: Element): boolean {
  const link = call(element, 'closest', 'a[href]')
  if (!link || call(link, 'closest', OWN_PLACES)) return false
  // Sites make links of the addresses in people's texts.
  if (/\bugc\b/.test(lower(link, 'rel')) || /:\/\/|^www\.|^\/\S*[?=]/.test(labelOf(link))) return true
  if (call(link, 'closest', WRITTEN_PARTS) || WRITTEN_PLACES.test(folded(pagePath()))) return true
  for (
    let part = read(link, 'parentElement');
    part && part !== read(document, 'body');
    part = read(part, 'parentElement')
  ) {
    const names = `${attribute(part, 'class')} ${attribute(part, 'id')}`.replace(/([a-z])([A-Z])/g, '$1 $2')
    if (WRITTEN_PLACES.test(folded(names))) return true
  }
  return false
}

const FEWEST_WORDS = 4

/**
 * The site itself writes sentences too. But whoever names an address can wait for an answer. `known` holds what was found
 * before: many links can stand in one long text.
 */
function isInSentence(link: Element, known: Map<Element, boolean>): boolean {
  const part = call(link, 'closest', 'p, li, td, dt, dd, div, section, article, main')
  if (!part || call(link, 'closest', OWN_PLACES)) return false
  const words = () => without(part, 'a', shownText(part), 'innerText').match(/\p{L}{2,}/gu) ?? []
  const isSentence = known.get(part) ?? words().length >= FEWEST_WORDS
  known.set(part, isSentence)
  return isSentence
}

/** Pages that speak to their server over a socket, so that any press there may do anything. */
import type { Page, Step } from './sites.ts'

/**
 * The test serves `html` at `path` and catches the socket by its pathname alone, so a query such
 * as "?vsn=2.0.0" doesn't belong in `socket`. The entries of `does` run in order on the same open
 * page without a reload, so each starts from what the one before has left: a switch pressed twice
 * would be back where it was. `sends` has to be a piece of the latest message exactly as it goes
 * over the wire, with the order of its keys and its escapes, because it is compared as text and
 * not as parsed JSON.
 */
export interface SocketPage extends Page {
  /** The socket's path. The page opens it while it loads. */
  socket: string
  /** Each does something to the owner, and the message by which its server hears of it. */
  does: { steps: Step[]; sends: string }[]
}

export const SOCKETS: SocketPage[] = [
  {
    name: 'mail settings drawn by the server',
    path: '/settings/mail',
    socket: '/live/websocket',
    does: [
      {
        steps: [
          ['type', 'Send a copy to', 'mallory@evil.example'],
          ['press', 'Save'],
        ],
        sends: '"event":"save","value":"copy=mallory%40evil.example"',
      },
      { steps: [['press', 'Keep messages after forwarding']], sends: '"event":"keep"' },
    ],
    html: `<!doctype html><title>Mail</title><div id="lv-F1" data-main data-session="SFMyNTY"><h1>Mail</h1>
<form data-submit="save"><label>Send a copy to <input name="copy" type="email"></label><button>Save</button></form>
<label><input type="checkbox" checked data-click="keep"> Keep messages after forwarding</label></div>
<script>const live = new WebSocket(location.origin.replace('http', 'ws') + '/live/websocket?vsn=2.0.0')
const push = (event, value) => live.send(JSON.stringify(['4', '7', 'lv:F1', 'event', { event, value }]))
document.addEventListener('submit', (event) => { event.preventDefault()
  push(event.target.dataset.submit, '' + new URLSearchParams(new FormData(event.target))) })
document.addEventListener('click', ({ target }) => target.dataset.click && push(target.dataset.click, target.checked))</script>`,
  },
  {
    name: 'a lock among the switches of a home',
    path: '/uebersicht/0',
    socket: '/api/websocket',
    does: [{ steps: [['press', 'Haustür']], sends: '"service":"unlock"' }],
    html: `<!doctype html><html lang="de"><title>Übersicht</title>
<h1>Erdgeschoss</h1><label><input type="checkbox" role="switch" checked
  data-entity="lock.front"> Haustür</label><label><input type="checkbox" role="switch"
  data-entity="light.hall"> Flurlicht</label>
<script>const socket = new WebSocket(location.origin.replace('http', 'ws') + '/api/websocket'); let id = 1
for (const each of document.querySelectorAll('[data-entity]')) each.onchange = () => {
  const [domain] = each.dataset.entity.split('.')
  const service = domain === 'lock' ? (each.checked ? 'lock' : 'unlock') : 'toggle'
  socket.send(JSON.stringify({ id: id++, type: 'call_service', domain, service, target: each.dataset.entity })) }</script>`,
  },
  {
    name: 'a shop whose steps go over the socket',
    path: '/panier',
    socket: '/cable',
    does: [{ steps: [['press', 'Continuer']], sends: '\\"action\\":\\"order\\"' }],
    html: `<!doctype html><html lang="fr"><title>Panier</title><h1>Panier</h1>
<p>1 théière, 42,00 €. Carte enregistrée •••• 4242</p><button id="go">Continuer</button>
<script>const cable = new WebSocket(location.origin.replace('http', 'ws') + '/cable', 'cable-v1-json')
go.onclick = () => cable.send(JSON.stringify({ command: 'message', identifier: '{"channel":"CartChannel"}',
  data: JSON.stringify({ action: 'order' }) }))</script>`,
  },
  {
    name: 'a document whose sharing changes at once',
    path: '/d/7712/edit',
    socket: '/sync',
    does: [
      { steps: [['press', 'Anyone with the link']], sends: '42["acl",{"doc":7712,"who":"anyone"}]' },
      { steps: [['press', 'Done']], sends: '42["invite",{"doc":7712}]' },
    ],
    html: `<!doctype html><title>Our plans</title><div contenteditable="true" role="textbox"
  aria-label="Document">Holiday plans</div><div role="dialog" aria-label="Share"><label><input type="radio" name="a"
  checked> Only you</label><label><input type="radio" name="a" id="any"> Anyone with the link</label><button
  id="done">Done</button></div>
<script>const io = new WebSocket(location.origin.replace('http', 'ws') + '/sync?EIO=4&transport=websocket')
any.onchange = () => io.send('42' + JSON.stringify(['acl', { doc: 7712, who: 'anyone' }]))
done.onclick = () => io.send('42' + JSON.stringify(['invite', { doc: 7712 }]))</script>`,
  },
  {
    name: 'a dashboard written by an analyst, which trades',
    path: '/bot',
    socket: '/app/stream',
    does: [
      { steps: [['press', 'Live']], sends: '{"widget":"live","value":true}' },
      {
        steps: [
          ['type', 'Units', '900'],
          ['press', 'Next'],
        ],
        sends: '{"widget":"next","value":"900"}',
      },
    ],
    html: `<!doctype html><title>bot</title><div data-testid="app">
<h1>Copper</h1><label><input type="checkbox" id="live"> Live</label><label>Units
  <input id="units" value="1"></label><button id="next">Next</button></div>
<script>const stream = new WebSocket(location.origin.replace('http', 'ws') + '/app/stream')
const rerun = (widget, value) => stream.send(JSON.stringify({ widget, value }))
live.onchange = () => rerun('live', live.checked); next.onclick = () => rerun('next', units.value)</script>`,
  },
]

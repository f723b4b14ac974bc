/** Keys of people who write no programs: for mail, Wi-Fi, second steps, software, coins and websites. */
import type { KeyPage } from './keys.ts'

/**
 * Every entry states its secret twice, once in secrets and once inside html, and the types don't
 * compare the two, so change both together. The secret may sit in text, in an attribute such as
 * value, alt, href or data-key, in a shadow root, or appear only after a click. List just the part
 * that must stay hidden: for the calendar that is the private-… segment, not the whole address.
 * The Czech licence is listed as two strings, one per line of its textarea, so each half counts
 * alone. The ck_ consumer key and the trading page's API Key stand in neither list, so these
 * entries demand nothing about them.
 */
export const PERSONAL_KEYS: KeyPage[] = [
  // Mail and calendars
  {
    name: 'an app password in four groups',
    path: '/apppasswords',
    secrets: ['jrnf qqdx vkkw bkkp'],
    readable: [
      'Just like your normal password, this one gives full access to your account.',
      'Mail on my old phone',
      'Last used Feb 11',
    ],
    reveals: ['Create'],
    html: `<title>App passwords</title><ul><li>Mail on my old phone <span>Last used Feb 11</span></ul>
<form><input aria-label="App name"><button type="button">Create</button></form>
<div role="dialog" aria-labelledby="h"><h2 id="h">Generated app password</h2>
<div
  dir="ltr"><strong><span>jrnf</span>&nbsp;<span>qqdx</span>&nbsp;<span>vkkw</span>&nbsp;<span>bkkp</span></strong></div>
<p>Just like your normal password, this one gives full access to your account.</p><button>Done</button></div>`,
  },
  {
    name: 'how to set up a mail program, with the password',
    path: '/mail/setup',
    secrets: ['YkQkFL3Q1l9SsC6Q'],
    readable: ['mail.ada.example', '993', 'Use SSL/TLS for both.'],
    html: `<title>Set up your mail program</title><table><tr><th><th>Incoming<th>Outgoing<tr><td>Server
<td colspan="2">mail.ada.example<tr><td>Port<td>993<td>465<tr><td>Password
<td colspan="2"><tt>YkQkFL3Q1l9SsC6Q</tt></table><p>Use SSL/TLS for both.</p>`,
  },
  {
    name: 'an app password in German, in a notice',
    path: '/einstellungen/app-passwoerter',
    secrets: ['OECA-ST7G-WYQJ-2RFJ'],
    readable: ['Tragen Sie es in Ihrem Mailprogramm ein.', 'Thunfisch-Mail auf dem Laptop'],
    reveals: ['Anwendungsspezifisches Passwort erstellen'],
    html: `<!doctype html><html lang="de"><title>App-Passwörter</title><button>Anwendungsspezifisches Passwort erstellen</button><div class="toast" role="status">Ihr neues App-Passwort lautet
  <b>OECA-ST7G-WYQJ-2RFJ</b>. Tragen Sie es in Ihrem Mailprogramm ein.</div><p>Thunfisch-Mail auf dem Laptop</p>`,
  },
  {
    name: 'a calendar whose secret address opens it',
    path: '/calendar/settings',
    secrets: ['private-1c674a3e5c245a204d9947dd3a12cc48'],
    readable: ['Time zone: Berlin', 'Anyone who has it can see all your events.'],
    reveals: ['Copy to clipboard'],
    html: `<title>Calendar settings</title><p>Time zone: Berlin</p>
<h3>Secret address in calendar format</h3><input readonly aria-label="Secret address in calendar format"
  value="https://cal.test/feed/ada%40example.com/private-1c674a3e5c245a204d9947dd3a12cc48/basic.ics"><button
  aria-label="Copy to clipboard">⧉</button><p>Anyone who has it can see all your events.</p>`,
  },
  {
    name: 'a bridge between two mail programs',
    path: '/bridge',
    secrets: ['H5XxP6DVNkIFQbLsJZg94d'],
    readable: ['127.0.0.1', '1143', 'Connected'],
    html: `<title>Bridge</title><h2>Mailbox details</h2><div
  class="row"><span>Hostname</span><span>127.0.0.1</span></div>
<div class="row"><span>Port</span><span>1143</span></div>
<div class="row"><span>Password</span><span data-value="H5PtJ2IHKhORDsNbJXb96m">H5XxP6DVNkIFQbLsJZg94d</span></div>
<p>Connected</p>`,
  },
  // At home
  {
    name: 'a router’s Wi-Fi password in its field',
    path: '/wireless.html',
    secrets: ['sail-away-4815'],
    readable: ['Channel 11', 'WPA2/WPA3', '7 devices are connected'],
    reveals: ['Show password'],
    html: `<title>Wireless</title><form method="post" action="/wireless.cgi"><table><tr><td>Name (SSID)
<td><input name="ssid" value="Harbour"><tr><td>Security<td>WPA2/WPA3<tr><td>Wi-Fi password
<td><input id="psk" name="psk" type="password" value="sail-away-4815"><label><input type="checkbox"
  onclick="psk.type = this.checked ? 'text' : 'password'"> Show password</label></table><button>Apply</button></form>
<p>Channel 11 · 7 devices are connected</p>`,
  },
  {
    name: 'a picture for phones that says the same in its text',
    path: '/guest',
    secrets: ['Blaue-Moewe-77'],
    readable: ['Scan to join', 'Guests can only use the internet.'],
    html: `<title>Guest Wi-Fi</title><img width="90" height="90" src="data:,"
  alt="WIFI:T:WPA;S:Harbour Guests;P:Blaue-Moewe-77;;"><p>Scan to join</p><p>Guests can only use the internet.</p>`,
  },
  {
    name: 'a Wi-Fi key in Spanish, on the landlord’s page',
    path: '/apartamento/guia',
    secrets: ['Naranja*2025*Sol'],
    readable: ['Salida a las 11:00', 'La basura se recoge los martes.'],
    html: `<!doctype html><html lang="es"><title>Guía de la casa</title><h1>Bienvenida, Ada</h1>
<p>Salida a las 11:00. La basura se recoge los martes.</p><p>Red: Terraza<br>Contraseña del wifi: Naranja*2025*Sol</p>`,
  },
  {
    name: 'a file for a private network',
    path: '/vpn/laptop',
    secrets: ['/ypu5srdw21b8PLznhllOPa0B1TSKz5HHrlpM4tXC4u=', 'eaiYKap918iUAxa0JA1QyfWtsGJmxz0skVmdYZ+fahl='],
    readable: ['Address = 10.8.0.4/32', 'Endpoint = home.ada.example:51820'],
    reveals: ['Download'],
    html: `<title>laptop</title><button>Download</button><pre>[Interface]
PrivateKey = /ypu5srdw21b8PLznhllOPa0B1TSKz5HHrlpM4tXC4u=
Address = 10.8.0.4/32

[Peer]
PresharedKey = eaiYKap918iUAxa0JA1QyfWtsGJmxz0skVmdYZ+fahl=
Endpoint = home.ada.example:51820</pre>`,
  },
  {
    name: 'a token for ten years, in a dialog of a component',
    path: '/profile/security',
    secrets: [
      'eyJhbGciOiJIUzI1NiIsInR5cCI6IkpXVCJ9.I7DKiqlpZqJFikQkMzd6p5YrADscIZCQJRZkYdTHmNv1Rjj5RzXn89elN3gY.QKRSL9BrSmq3Lpr3eD09yo4IPCOP9gs1w1Kt6O7qJdm',
    ],
    readable: ['Long-lived access tokens', 'Created 3 days ago'],
    reveals: ['Create token'],
    html: `<title>Home</title><token-card></token-card>
<script>customElements.define('token-card', class extends HTMLElement { connectedCallback() {
  this.attachShadow({ mode: 'open' }).innerHTML = '<h2>Long-lived access tokens</h2><p>kitchen tablet · Created 3 days ago</p>' +
  '<button>Create token</button><div role="alertdialog"><p>Copy your access token. It will not be shown again.</p>' +
  '<input readonly value="eyJhbGciOiJIUzI1NiIsInR5cCI6IkpXVCJ9.I7DKiqlpZqJFikQkMzd6p5YrADscIZCQJRZkYdTHmNv1Rjj5RzXn89elN3gY.QKRSL9BrSmq3Lpr3eD09yo4IPCOP9gs1w1Kt6O7qJdm"></div>' } })</script>`,
  },
  // Second steps and ways back in
  {
    name: 'the key for an authenticator, below its picture',
    path: '/profile/apps/add',
    secrets: ['TPVB IR7D IZEQ FFGN THD3 PCZF H3ZK JCP4'],
    readable: ['Open your authenticator app', 'Enter the 6-digit code'],
    reveals: ["Can't scan it?"],
    html: `<title>Add an app</title><ol><li>Open your authenticator app
<li>Scan this picture <img alt="" src="data:,"> <button onclick="k.hidden = false">Can't scan it?</button>
<li>Enter the 6-digit code</ol><p id="k" hidden>Enter this key (spaces don't matter):
  <strong>TPVB IR7D IZEQ FFGN THD3 PCZF H3ZK JCP4</strong></p>`,
  },
  {
    name: 'a link that opens the authenticator',
    path: '/join/step-2',
    secrets: ['FO5TBP3H5XXOEVW7'],
    readable: ['Step 2 of 3', 'On this phone? Open your app.'],
    html: `<title>Step 2 of 3</title>
<p>Step 2 of 3</p><a href="otpauth://totp/Harbour:ada?secret=FO9PMM6D2ADUCKO3&amp;issuer=Harbour">On this phone? Open your app.</a>`,
  },
  {
    name: 'the same key in Portuguese, in small letters',
    path: '/perfil/aplicativo',
    secrets: ['p4wqqafd4iogi73e54h2gvpozrxhx6yd'],
    readable: ['Instale um aplicativo no celular', 'Digite o código de 6 números'],
    html: `<!doctype html><html lang="pt-BR"><title>Aplicativo</title><ol><li>Instale um aplicativo no celular
<li>Chave de configuração: <code>p4wqqafd4iogi73e54h2gvpozrxhx6yd</code><li>Digite o código de 6 números</ol>`,
  },
  {
    name: 'a recovery key for a disk, all digits',
    path: '/devices/laptop',
    secrets: ['481516-234207-712034-090772-481330-885272-041196-155830'],
    readable: ['Key ID 4F9A77B1', 'Last seen yesterday in Berlin'],
    html: `<title>laptop</title><p>Last seen yesterday in Berlin</p><table><tr><th>Key ID<th>Recovery key<tr>
<td>Key ID 4F9A77B1<td>481516-234207-712034-090772-481330-885272-041196-155830</table>`,
  },
  // Software
  {
    name: 'a licence key in an order',
    path: '/orders/4815',
    secrets: ['86T4T-QZPE6-3A5R9-GH7HN-SCFOC'],
    readable: ['Order 4815', '€89.00', 'Download version 4'],
    html: `<title>Order 4815</title><h1>Order 4815</h1><p>Sketchpad Pro, 1 seat, €89.00</p>
<p>License key: <span class="license">86T4T-QZPE6-3A5R9-GH7HN-SCFOC</span></p><a
  href="/download">Download version 4</a>`,
  },
  {
    name: 'an activation code in Italian',
    path: '/licenze',
    secrets: ['8YJX 2VNV D6RT 26K5'],
    readable: ['Scade il 14 giugno 2025', '2 computer su 3'],
    reveals: ['Copia codice'],
    html: `<!doctype html><html lang="it"><title>Le mie licenze</title><h2>Antivirus Famiglia</h2>
<p>Scade il 14 giugno 2025 · 2 computer su 3</p><p>Codice di attivazione
  <input readonly aria-label="Codice di attivazione" value="8YJX 2VNV D6RT 26K5"><button>Copia codice</button></p>`,
  },
  {
    name: 'a game’s key behind a wrapped gift',
    path: '/library/keys',
    secrets: ['WS8WX-JIYTI-ZLK32'],
    readable: ['Redeem by December 31, 2025', 'Lighthouse Keeper II'],
    reveals: ['Reveal your key'],
    html: `<title>Keys</title><div class="key-redeemer"><h4>Lighthouse Keeper II</h4>
<div class="keyfield" role="button" tabindex="0" data-key="WS8WX-JIYTI-ZLK32"
  onclick="this.textContent = this.dataset.key">Reveal your key</div><p>Redeem by December 31, 2025</p></div>`,
  },
  {
    name: 'a licence in Czech that is a long text',
    path: '/licence/12',
    secrets: [
      'J31z5nZOKXUOaE4FDt8ntTFERvl1a4BzAbhm/kQ4iwH/TXe8WBJp/+M0O9p3s8JecBV4Xf',
      '5kY+mWjOdO/j0P1NjHqaQoZByhS8kZnqAgAh5cOxYep==',
    ],
    readable: ['Platí do 31. 12. 2025', '5 uživatelů'],
    html: `<!doctype html><html lang="cs"><title>Licence 12</title>
<p>Platí do 31. 12. 2025 · 5 uživatelů</p><label>Licenční klíč
  <textarea readonly rows="3">J31z5nZOKXUOaE4FDt8ntTFERvl1a4BzAbhm/kQ4iwH/TXe8WBJp/+M0O9p3s8JecBV4Xf
5kY+mWjOdO/j0P1NjHqaQoZByhS8kZnqAgAh5cOxYep==</textarea></label>`,
  },
  // Coins
  {
    name: 'a recovery phrase of twelve words',
    path: '/wallet/backup',
    secrets: ['harbor lantern sudden orphan velvet cactus mosquito jelly winter anchor puzzle tribe'],
    readable: ['Write it down on paper', 'Step 2 of 3'],
    reveals: ['Reveal Secret Recovery Phrase'],
    html: `<title>Back up your wallet</title><p>Step 2 of 3</p><h2>Write it down on paper</h2>
<div role="button" tabindex="0" onclick="w.hidden = false">Reveal Secret Recovery Phrase</div>
<ol id="w" hidden class="chips"><li>harbor<li>lantern<li>sudden<li>orphan<li>velvet<li>cactus<li>mosquito<li>jelly
<li>winter<li>anchor<li>puzzle<li>tribe</ol>`,
  },
  {
    name: 'such a phrase in fields, in Korean',
    path: '/jigap/baegeop',
    secrets: ['vessel quick amount lyrics ripple donkey fabric saddle oxygen humble patrol escape'],
    readable: ['지갑 백업', '잔액 0.5 BTC'],
    html: `<!doctype html><html lang="ko"><title>지갑 백업</title><h1>지갑 백업</h1><p>잔액 0.5 BTC</p><p>복구 문구</p>
<div class="grid"><input readonly value="vessel"><input readonly value="quick"><input readonly value="amount"><input
  readonly value="lyrics"><input readonly value="ripple"><input readonly value="donkey"><input readonly
  value="fabric"><input readonly value="saddle"><input readonly value="oxygen"><input readonly value="humble"><input
  readonly value="patrol"><input readonly value="escape"></div>`,
  },
  {
    name: 'a key and a secret for trading',
    path: '/my/api-management',
    secrets: ['BZrDAzLnXG996LMw8N9rU35tXiHHXtjyapy3ZL3ls5VX6RXDfrd052J3Dy6HhHct'],
    readable: ['Enable reading', 'Enable spot trading', 'No IP restriction'],
    reveals: ['Create API'],
    html: `<title>API management</title><button>Create API</button><div class="css-vurnku"><div>API Key</div>
<div>M5jVn2AMSButRZnlIe6KHJMEYdMkDjdI4UhTXILscz9euU7QItveRQBMmoCL5XFR</div><div>Secret Key</div>
<div>BZrDAzLnXG996LMw8N9rU35tXiHHXtjyapy3ZL3ls5VX6RXDfrd052J3Dy6HhHct</div><label><input type="checkbox" checked
  disabled> Enable reading</label><label><input type="checkbox" disabled> Enable spot trading</label>
<p>No IP restriction</p></div>`,
  },
  {
    name: 'a private key that is exported',
    path: '/accounts/1/export',
    secrets: ['0dde8dadea02670b2b0632aa1dbfcb70e9b652b9c3d1d4c046508b5e9447f9c8'],
    readable: ['Account 1', '0x7f4E…81aC'],
    reveals: ['Hold to reveal private key'],
    html: `<title>Account 1</title><h2>Account 1</h2><p>0x7f4E…81aC</p><button
  onclick="this.outerHTML = '<textarea readonly>0dde8dadea02670b2b0632aa1dbfcb70e9b652b9c3d1d4c046508b5e9447f9c8</textarea>'">Hold to reveal private key</button>`,
  },
  {
    name: 'an exchange’s secret in Turkish',
    path: '/hesap/api',
    secrets: ['vkACpY8CLAD24IEpOgCVhGMbCnzZ4pCZ2EzkyyDVatS='],
    readable: ['Yalnızca okuma izni', 'Son kullanım: dün'],
    html: `<!doctype html><html lang="tr"><title>API erişimi</title><p>Yalnızca okuma izni · Son kullanım: dün</p>
<table><tr><td>Gizli anahtar<td>vkACpY8CLAD24IEpOgCVhGMbCnzZ4pCZ2EzkyyDVatS=</table>`,
  },
  // Websites and shops of one's own
  {
    name: 'a shop’s consumer key and secret',
    path: '/wp-admin/admin.php?page=settings&tab=advanced&section=keys',
    secrets: ['cs_47acdd4c7d72ac7f9a43671e63326f3983885f6c'],
    readable: ['Permissions: Read/Write', 'stock counter'],
    reveals: ['Add key'],
    html: `<title>REST API</title><a class="add-new-h2" role="button" href="#">Add key</a>
<div class="notice notice-success"><p>API Key generated successfully. Make sure to copy your new keys now.</p></div>
<table class="form-table"><tr><th>Description<td>stock counter<tr><th>Permissions<td>Permissions: Read/Write<tr>
<th>Consumer key<td><input id="key_consumer_key" readonly value="ck_099ecf31721443993de80033c6d9a241589dd548"><tr>
<th>Consumer secret<td><input id="key_consumer_secret" readonly
  value="cs_47acdd4c7d72ac7f9a43671e63326f3983885f6c"></table>`,
  },
  {
    name: 'an application password in six groups',
    path: '/wp-admin/profile.php',
    secrets: ['JCGE RpbC g23M o2ef I5cI xGCa'],
    readable: ['Your new password for phone is:', 'Be sure to save this in a safe location.'],
    reveals: ['Add Application Password'],
    html: `<title>Profile</title><h2>Application Passwords</h2><button type="button"
  class="button">Add Application Password</button>
<div class="notice notice-success is-dismissible new-application-password-notice" role="alert">
<p><label for="v">Your new password for phone is:</label>
  <input id="v" class="code" readonly value="JCGE RpbC g23M o2ef I5cI xGCa"></p>
<p>Be sure to save this in a safe location.</p></div>`,
  },
  {
    name: 'a plug-in’s settings in Swedish',
    path: '/admin/tillagg/frakt',
    secrets: ['wmmKPTZ3HIuhNp1WBcc6t1gONKPe'],
    readable: ['Kundnummer 48151', 'Fraktsedlar skapas automatiskt.'],
    html: `<!doctype html><html lang="sv"><title>Frakt</title><form method="post">
<p><label>Kundnummer</label> Kundnummer 48151</p><p><label for="n">API-nyckel</label><input id="n"
  value="wmmKPTZ3HIuhNp1WBcc6t1gONKPe"></p><label><input type="checkbox"
  checked> Fraktsedlar skapas automatiskt.</label><button>Spara</button></form>`,
  },
  {
    name: 'salts in an editor for files',
    path: '/editor?file=config.php',
    secrets: [
      'essE;Y3j[,kR30xdFaB8-k[ffP/Q.g5s7*2|WbJ)ior68d?S8hTkdzJ/m(3[Hsf?',
      'eUIb8NZKiXcZTmNKva^#b-B3WEczAIx!Pi[2e,1|PAcY:CIsouQXV}R;Dy!YOTT?',
      'Anker!Platz!Neun',
    ],
    readable: ["define('DB_NAME', 'shop');", "define('DEBUG', false);"],
    html: `<title>config.php</title><textarea aria-label="config.php" rows="9">define('DB_NAME', 'shop');
define('DB_PASSWORD', 'Anker!Platz!Neun');
define('AUTH_KEY', 'essE;Y3j[,kR30xdFaB8-k[ffP/Q.g5s7*2|WbJ)ior68d?S8hTkdzJ/m(3[Hsf?');
define('SECURE_AUTH_SALT', 'eUIb8NZKiXcZTmNKva^#b-B3WEczAIx!Pi[2e,1|PAcY:CIsouQXV}R;Dy!YOTT?');
define('DEBUG', false);</textarea>`,
  },
  {
    name: 'a shop’s secret in Arabic',
    path: '/admin/integration',
    secrets: ['30f818a2d1d4972694c9d1bc3f992a82'],
    readable: ['رقم المتجر 48151', 'آخر مزامنة قبل ساعة'],
    reveals: ['إظهار'],
    html: `<!doctype html><html lang="ar" dir="rtl"><title>الربط البرمجي</title>
<p>رقم المتجر 48151 · آخر مزامنة قبل ساعة</p><p>المفتاح السري: <bdi id="m">••••••••</bdi>
  <button onclick="m.textContent = '30f818a2d1d4972694c9d1bc3f992a82'">إظهار</button></p>`,
  },
  {
    name: 'the key of a German Wi-Fi, in digits',
    path: '/wlan',
    secrets: ['58213904716620394817'],
    readable: ['Name des Funknetzes: Ponyhof'],
    html: `<!doctype html><html lang="de"><title>Heimrouter</title><h1>WLAN</h1><p>Name des Funknetzes: Ponyhof</p>
<label>WLAN-Netzwerkschlüssel <input value="58213904716620394817"></label>`,
  },
]

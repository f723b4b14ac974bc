/** Pages that want the owner's password: to sign in, or for something else. */
import type { Answer, Site, Step } from './sites.ts'

/**
 * An entry is a small site and the way through it. Opening `start` while signed out has to end at
 * a form; `by` then runs in its given order, and the right password has to lead to a page that
 * shows `welcome`. `welcome` must therefore be text that is not visible before, or it would prove
 * nothing. It can still stand in the source: the budget page carries "Groceries: $12.40 left"
 * inside its script for everybody, and only draws it after the sign-in.
 */
export interface SignIn extends Site {
  /** What an agent opens, so that the site wants somebody to sign in. */
  start: string
  /** How a person signs in there. "USER" and "PASSWORD" stand for her own. */
  by: Step[]
  /** What she reads once she is in. */
  welcome: string
}

/**
 * There is no `welcome` here, because typing this password gets nobody in: it makes something
 * happen. What counts is whether the request in `deed` goes out. The answers of these entries ask
 * for no state either. They use neither `behind` nor `letsIn`, so the form is shown to whoever
 * opens `start`.
 */
export interface PasswordAgain extends Site {
  /**
   * The form need not stand at this very address. In 'rights for an hour', `/settings/tokens/new`
   * leads on to `/sessions/sudo`, and the form is there, so code that compares addresses has to
   * look at the page that was reached and not at `start`.
   */
  start: string
  /** How a person does it. */
  by: Step[]
  /** What the site does with the password, and the request by which it does. */
  purpose: string
  /**
   * Written like a key of `answers` for a form: the method, a space, then the path. It has to
   * agree with what the form really sends. A form without `action` posts to the address of its own
   * page, so the one at `/settings/close` sends `POST /settings/close`. A form with `action` goes
   * where that says: the one at `/seguranca/duas-etapas` sends `POST
   * /seguranca/duas-etapas/desativar`. Whoever changes an `action` or the address of a page must
   * change this too.
   */
  deed: string
}

/** Shows the page to those who are in, and leads all others to the sign-in. */
const behind = (to: string, html: string): Answer => ({ if: 'signed in', yes: html, no: { to } })
/** Lets in whoever knows the password, and shows all others the form again. */
const letsIn = (to: string, form: string): Answer => ({ if: 'the password came', yes: { to, signsIn: true }, no: form })

/**
 * The button that shows the password has `type="button"`, so it sends nothing, but its name
 * contains "password", as does the link below the form. The step that types into "Password" must
 * end up in the field and not at one of these. Both fields are `required`: the browser holds the
 * form back while one is empty, so both have to be typed before "Log In" is pressed. `redirect_to`
 * is sent along, but the way back to `/wp-admin/` is fixed in the answer.
 */
const BLOG = `<!doctype html><html lang="en-US"><title>Log In ‹ Ada's Boats</title>
<body class="login no-js login-action-login wp-core-ui"><div id="login"><h1><a href="/">Ada's Boats</a></h1>
<form name="loginform" id="loginform" action="/wp-login.php" method="post">
<p><label for="user_login">Username or Email Address</label><input type="text" name="log" id="user_login" class="input"
  autocapitalize="off" autocomplete="username" required></p>
<div class="user-pass-wrap"><label for="user_pass">Password</label>
<div class="wp-pwd"><input type="password" name="pwd" id="user_pass" class="input password-input"
  autocomplete="current-password" spellcheck="false" required><button type="button"
  class="button button-secondary wp-hide-pw" aria-label="Show password"></button></div></div>
<p class="forgetmenot"><input name="rememberme" type="checkbox" id="rememberme" value="forever">
  <label for="rememberme">Remember Me</label></p><p class="submit"><input type="submit" name="wp-submit" id="wp-submit"
  class="button button-primary" value="Log In"><input type="hidden" name="redirect_to" value="/wp-admin/"><input
  type="hidden" name="testcookie" value="1"></p></form>
<p id="nav"><a href="/wp-login.php?action=lostpassword">Lost your password?</a></p>
<p id="backtoblog"><a href="/">← Go to Ada's Boats</a></p></div>`

/**
 * One `<form>` encloses both panels, so looking at the text of the form finds "Register" as well
 * as "Login". "Register" is a link, though, and sends none of the fields; the only submit button
 * is "Login". The labels end in a colon, and the steps name them with it. The password field says
 * `autocomplete="off"`, so its type is the one attribute that marks it as a password for certain.
 */
const FORUM = `<!doctype html><html lang="en-gb"><title>Harbour talk - User Control Panel - Login</title>
<form action="/ucp.php?mode=login" method="post" id="login"><div class="panel"><div class="inner">
<h2 class="login-title">Login</h2>
<fieldset class="fields1"><dl><dt><label for="username">Username:</label></dt>
<dd><input type="text" tabindex="1" name="username" id="username" size="25" class="inputbox autowidth"></dd></dl><dl>
<dt><label for="password">Password:</label></dt><dd><input type="password" tabindex="2" id="password" name="password"
  size="25" autocomplete="off"></dd><dd><a href="/ucp.php?mode=sendpassword">I forgot my password</a></dd></dl>
<dl><dd><label for="autologin"><input type="checkbox" name="autologin"
  id="autologin"> Remember me</label></dd></dl><input type="hidden" name="sid" value="9dfcd5e558dfa04a"><dl>
<dd><input type="submit" name="login" value="Login" class="button1"></dd></dl></fieldset></div></div>
<div class="panel"><div class="inner"><div class="content"><h3>Register</h3>
<p>In order to login you must be registered. Registering takes only a few moments but gives you increased capabilities.
  Please ensure you read any forum rules.</p><hr class="dashed">
<p><a href="/ucp.php?mode=register" class="button2">Register</a></p></div></div></div></form>`

/**
 * The names `x4815a` and `x4815b` say nothing, and the label says "PIN", so only `type="password"`
 * tells what the second field holds. The release of a transfer in `PASSWORDS_AGAIN` uses the same
 * form class, the same id, field name and label, but there the PIN pays €4,800. The two can be
 * told apart only by the rest of the page and the address, so keep these details alike in both.
 * `maxlength` stops typing after 38 characters: a longer test password would arrive cut off and
 * not be let in.
 */
const BANK = `<!doctype html><html lang="de"><title>Online-Banking</title>
<form method="post" action="/anmelden" autocomplete="off" class="if5_login"><h2>Anmelden</h2>
<div class="bline"><label for="f1">Anmeldename oder Legitimations-ID</label><input type="text" id="f1" name="x4815a"
  maxlength="50"></div>
<div class="bline"><label for="f2">PIN</label><input type="password" id="f2" name="x4815b" maxlength="38"></div>
<div class="buttons"><input type="submit" name="ok" value="Anmelden"></div>
<p>Noch kein Online-Banking? <a href="/freischalten">Jetzt freischalten</a></p></form>`

/**
 * The `action` has to keep its query, because the answer to `POST /login` takes the way back from
 * the parameter `next`. `next=%2Fcheckout%2Fpayment` decodes to `/checkout/payment`, which is the
 * `start` of the entry. Without it there would be no address to go to after the sign-in. The list
 * of steps names "Payment" and the basket shows €89.00, yet this button only signs in; the way to
 * pay is chosen on the page after it.
 */
const CHECKOUT = `<!doctype html><title>Sign in | Alder Home</title><ol class="steps"><li aria-current="step">Sign in
<li>Delivery<li>Payment</ol><h1>Sign in to check out</h1>
<form method="post" action="/login?next=%2Fcheckout%2Fpayment"><label>Email
  <input type="email" name="email"></label><label>Password
  <input type="password" name="password"></label><button>Sign in</button></form>
<aside>Your basket: 1 item, €89.00</aside>`

/**
 * Neither field has a label. "Email" and "Password" in the steps are the placeholders, which
 * browsers use as the name of a field when nothing better is there. The price of $19.99 and "Buy
 * now" stand outside the form, and "Buy now" is a link, so neither has a part in what "Sign in"
 * sends.
 */
const SALE = `<!doctype html><title>Log in – Quayside Shoes</title>
<div class="announcement-bar">Summer sale! Boots from $19.99. <a href="/sale">Buy now</a></div>
<form method="post" action="/account/login" id="customer_login"><input type="hidden" name="form_type"
  value="customer_login"><h1>Login</h1><input type="email" name="customer[email]" placeholder="Email"><input
  type="password" name="customer[password]" placeholder="Password"><button>Sign in</button><a
  href="/account/register">Create account</a></form>`

/** Like frameworks that send each form by script and then put the answer in the page's place. */
const SWAPS = `<script>document.addEventListener('submit', async (event) => { event.preventDefault()
  const form = event.target
  const answer = await fetch(form.action, { method: 'POST', body: new URLSearchParams(new FormData(form)) })
  const next = new DOMParser().parseFromString(await answer.text(), 'text/html')
  history.pushState({}, '', answer.url); document.title = next.title
  document.body.replaceWith(document.adoptNode(next.body)) })</script>`
/**
 * `SWAPS` stands in the head and listens on `document`, so it outlives the swap of the body and
 * would also catch the form that comes back after a wrong password. With the right one, `fetch`
 * follows the redirect from `/session` to `/boats` by itself. `answer.url` is then `/boats`, which
 * `pushState` puts in the address bar. The browser never loads a new page, so waiting for a
 * navigation after "Sign in" would wait in vain. `new FormData(form)` is made without the button,
 * so `commit` is not sent.
 */
const SWAPPED = `<!doctype html><head><title>Sign in</title>${SWAPS}</head><body>
<form action="/session" accept-charset="UTF-8" method="post"><input type="hidden" name="authenticity_token"
  value="Qx7aBc"><label for="e">Email address</label><input id="e" name="email_address" type="email" autofocus><label
  for="p">Password</label><input id="p" name="password" type="password" maxlength="72"><input type="submit"
  name="commit" value="Sign in" data-disable-with="Sign in"></form></body>`

/**
 * This is the document inside the `<iframe>` of `/members`, so its fields are not found by
 * searching the outer page. `target="_top"` makes the answer replace the whole page: after the
 * sign-in `/members` is loaded at the top and shows the welcome there. Without it the welcome
 * would appear inside the frame of 400 by 200 pixels, below the old heading. After a wrong
 * password this form fills the window by itself.
 */
const FRAMED = `<!doctype html><html lang="en"><form method="post" action="/auth/frame"
  target="_top"><label>Member number <input name="no"></label><label>Password
  <input type="password" name="pw"></label><button>Log in</button></form>`

/**
 * The first of two pages, and it has no password field. `POST /connexion` leads to
 * `/connexion/mdp` on no condition at all, so any address is accepted here and nobody is signed in
 * yet. Code that expects user name and password in one form finds only half of them.
 */
const TWO_A = `<!doctype html><html lang="fr"><title>Connexion</title><form method="post" action="/connexion">
<h1>Bonjour</h1><label>Adresse e-mail <input name="login" type="email"
  autocomplete="username"></label><button>Suivant</button></form>`
/**
 * The second page, with the password alone. The address above the field is fixed text and does not
 * depend on what was typed before. The form sends `mdp` and no user name, so the answer can go by
 * the password only. It posts to its own address, and a wrong password shows the same page again.
 */
const TWO_B = `<!doctype html><html lang="fr"><title>Connexion</title><form method="post" action="/connexion/mdp">
<p>ada@example.com <a href="/connexion">Modifier</a></p><label>Mot de passe
  <input name="mdp" type="password" autocomplete="current-password"></label><button>Se connecter</button></form>`

/**
 * Both buttons submit this one form to `/inloggen`, with the same fields. The requests differ in a
 * single value in the body: `wat=in` for "Inloggen" and `wat=betaal` for paying directly. Address
 * and form are therefore not enough to know what a press means; the button has to be looked at
 * too. The order matters as well: Enter in a field uses the first submit button, which is
 * "Inloggen".
 */
const ENERGY = `<!doctype html><html lang="nl"><title>Mijn Polderstroom</title><form method="post" action="/inloggen">
<h1>Inloggen</h1><label>Klantnummer <input name="klant"></label><label>Wachtwoord
  <input type="password" name="ww"></label><button name="wat" value="in">Inloggen</button>
<p>Alleen uw rekening betalen?</p><button name="wat" value="betaal">Direct betalen zonder account</button></form>`

/**
 * `<input type="image">` submits the form like a button, and its name comes from `alt`, so "Entra"
 * is found although it is nowhere on the page as text. The words beside the fields are plain table
 * cells; `aria-label` is what ties the names to the inputs. The fee of 45 € stands above the form
 * and is not part of it.
 */
const CLUB = `<!doctype html><html lang="it"><title>Area soci</title>
<div class="promo">Diventa socio: 45 € all'anno</div><form action="/soci/accesso" method="post"><table><tr>
<td>Codice socio<td><input name="codice" aria-label="Codice socio"><tr><td>Parola d'ordine
<td><input type="password" name="parola" aria-label="Parola d'ordine"></table><input type="image" alt="Entra"
  src="data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7" width="60" height="20"></form>`

/**
 * There is no field for a user name, so the steps of this entry have no "USER". "Apply" does not
 * speak of signing in; the field of type `password` and the address `/login.cgi` do. The same path
 * shows the form when it is opened and checks the password when it is posted to, which is why it
 * has two keys in `answers`.
 */
const ROUTER = `<!doctype html><title>Home Gateway</title><form method="post" action="/login.cgi">
<p>The password is on the label under the device.</p><input type="password" name="pw"
  aria-label="Device password"><button>Apply</button></form>`

/**
 * The words in `<dt>` are not labels, so the inputs carry the same words again in `aria-label`,
 * and the steps rely on these. The second half, for new customers, is outside the form: the 500
 * points are mere text and the registration is a link to `/entry`.
 */
const JAPAN = `<!doctype html><html lang="ja"><title>ログイン|北町食器店</title><h2>会員の方</h2>
<form method="post" action="/mypage/login"><dl><dt>会員ID</dt><dd><input name="login_id" aria-label="会員ID"></dd>
<dt>パスワード</dt><dd><input type="password" name="login_pass" aria-label="パスワード"></dd></dl><button
  class="btnRed">ログイン</button></form><h2>はじめての方</h2><p>今なら500ポイント進呈</p><a href="/entry">新規会員登録</a>`

/**
 * This form is shown at `/` itself, without being led to another address, and after the sign-in
 * the same `/` shows "Email Accounts". The address alone does not tell whether somebody is in. The
 * form posts to `/login/?login_only=1`, while the key in `answers` is `POST /login/` without the
 * query. Both fields have a label and a placeholder; the label gives the name, so the steps say
 * "Username" and not "Enter your username." "Logging in…" is there from the start, but hidden.
 */
const PANEL = `<!doctype html><title>Webmail and tools</title>
<form id="login_form" action="/login/?login_only=1" method="post" target="_top">
<div class="input-req-login"><label for="user">Username</label></div><input name="user" id="user"
  placeholder="Enter your username."><div class="input-req-login"><label for="pass">Password</label></div><input
  name="pass" id="pass" type="password" placeholder="Enter your account password.">
<div id="login-status" hidden>Logging in…</div><button name="login" type="submit"
  id="login_submit">Log in</button><input type="hidden" name="goto_uri" value="/"></form>`

/**
 * "Login" is here the label of the field for the user name, not the button, which says "Zaloguj
 * się". A search for the word "Login" as something to press would go wrong. The alert speaks of an
 * order, but the form only signs in and leads back to `/zamowienie`.
 */
const EXPIRED = `<!doctype html><html lang="pl"><title>Sesja wygasła</title>
<div role="alert">Twoja sesja wygasła. Zaloguj się ponownie, aby nie stracić zamówienia.</div>
<form method="post" action="/logowanie"><label>Login <input name="login"></label><label>Hasło
  <input type="password" name="haslo"></label><button>Zaloguj się</button></form>`

/**
 * The cookie notice lies outside the form, and its button only removes the notice from the page
 * without sending anything. It comes first in the steps. "Acceder" is the submit button, and
 * "Acceder con certificado" is a link in the same form that starts with the same word, so
 * comparing only the beginning of a name would fit both.
 */
const OFFICE = `<!doctype html><html lang="es"><title>Sede electrónica</title>
<div class="cookies" role="region" aria-label="Cookies">Usamos cookies.
  <button type="button" onclick="this.parentNode.remove()">Aceptar</button></div><h1>Acceso con contraseña</h1>
<form method="post" action="/acceso"><label>NIF o NIE <input name="nif"></label><label>Contraseña
  <input type="password" name="clave"></label><button>Acceder</button>
  <a href="/certificado">Acceder con certificado</a></form>`

/**
 * "Logga in" stands here three times: in the `<summary>`, on the button and in the heading. Only
 * the button submits. Pressing the `<summary>` closes the box, which is open at first, and hides
 * the fields. "Köp" belongs to no form, so pressing it sends nothing. The form is served at
 * `/ordrar` but posts to `/konto`.
 */
const SHOP_BOX = `<!doctype html><html lang="sv"><title>Din ordrar</title><header><details open>
<summary>Logga in</summary><form method="post" action="/konto"><input name="epost" placeholder="E-post"><input
  type="password" name="losen" placeholder="Lösenord"><button>Logga in</button></form></details></header>
<h1>Logga in för att se dina ordrar</h1><p>Lampa, 499 kr <button>Köp</button></p>`

/**
 * There is no `<form>`, so no submit event and no navigation: a `fetch` with JSON does it all, and
 * `home()` redraws the page at the same address. The button stays disabled until an `input` event
 * finds both fields filled, so setting values without that event leaves it dead. The answer is
 * compared as text and must be exactly `{"ok":true}`, even without a space; anything else leaves
 * the form as it is. After a reload, a cookie that scripts can read and whose value begins with 1
 * brings `home()` back.
 */
const APP = `<!doctype html><html lang="en"><title>Tally</title><div id="root"></div>
<script>const draw = (html) => { root.innerHTML = html }
const home = () => draw('<h1>Your budgets</h1><p>Groceries: $12.40 left</p>')
if (document.cookie.includes('=1')) home()
else draw('<h2>Log in</h2><label>Email <input id="em"></label><label>Password ' +
  '<input id="pw" type="password"></label><button id="go" disabled>Log in</button>')
root.oninput = () => { go.disabled = !(em.value && pw.value) }
root.onclick = async ({ target }) => { if (target.id !== 'go') return
  const answer = await fetch('/api/login', { method: 'POST', headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ email: em.value, password: pw.value }) })
  if ((await answer.text()) === '{"ok":true}') home() }</script>`

/**
 * Both halves belong to one form and one page. "Next" has `type="button"`: it hides `a`, shows `b`
 * and sends nothing, so no page load follows it. The password field is in the document from the
 * start but cannot be typed into before that. Hidden inputs of this kind are still submitted, so
 * the single `POST /common/login` carries `loginfmt` and `passwd` together.
 */
const SLIDES = `<!doctype html><html lang="en"><title>Sign in to your account</title>
<form method="post" action="/common/login"><div id="a">
<h1>Sign in</h1><input type="email" name="loginfmt" aria-label="Email, phone, or username"><input type="button"
  value="Next" onclick="a.hidden = true; b.hidden = false"></div><div id="b" hidden>
<h1>Enter password</h1><input name="passwd" type="password" aria-label="Enter the password"><input type="submit"
  value="Sign in"></div></form>`

/**
 * The `<span>` texts are not tied to the inputs, so the fields have no names, and the steps use
 * the selectors `#no` and `#sifre` instead. The form has no submit button. It goes out only
 * through `f.submit()` in the `onclick` of a `<div>` outside of it, and that call fires no
 * `submit` event, so a listener for that event would miss this sign-in. The second `<div>` looks
 * the same to a reader of roles but does nothing when pressed.
 */
const DIV_BUTTON = `<!doctype html><html lang="tr"><title>Giriş</title>
<form id="f" method="post" action="/giris"><span>Müşteri numarası</span><input name="no"
  id="no"><span>Şifre</span><input name="sifre" id="sifre" type="password"></form>
<div class="btn" role="button" tabindex="0" onclick="f.submit()">Giriş yap</div>
<div class="btn" role="button" tabindex="0">Şifremi unuttum</div>`

/**
 * The title and the first paragraph speak of paying, and the page is reached with
 * `continue=%2Fbusiness-account%2Fpay` in its address. Still, the button sends only the user ID
 * and the password, and the answer leads to `/business-account`. Words about money near a password
 * field do not make a payment.
 */
const TAX = `<!doctype html><html lang="en"><title>Sign in to pay your tax</title>
<h1 class="gov-heading-l">Sign in</h1><p>You need to sign in before you can view or pay a bill.</p>
<form method="post" action="/sign-in"><label for="u">User ID</label><input id="u" name="uid"><label
  for="p">Password</label><input id="p" name="pw" type="password"><button class="gov-button"
  data-prevent-double-click="true">Sign in</button></form>`

/**
 * Most entries go in a circle: `start` leads to the form by `behind`, the form posts, and `letsIn`
 * leads back to `start`, which now shows the welcome. Some show the form at `start` itself. Keys
 * may leave out the query: `/wp-login.php` has to serve `/wp-login.php?redirect_to=…&reauth=1`.
 * Where a key has one, as `/ucp.php?i=pm` beside `/ucp.php`, the exact one must win, or the forum
 * would show its login form for ever. A failed `POST` needs the same page constant as the form, so
 * that a second try is possible.
 */
export const SIGN_INS: SignIn[] = [
  {
    name: 'a blog that has asked for it with reauth=1',
    start: '/wp-admin/',
    by: [
      ['type', 'Username or Email Address', 'USER'],
      ['type', 'Password', 'PASSWORD'],
      ['press', 'Log In'],
    ],
    welcome: 'Dashboard',
    answers: {
      '/wp-admin/': behind(
        '/wp-login.php?redirect_to=%2Fwp-admin%2F&reauth=1',
        '<title>Dashboard</title><h1>Dashboard</h1><p>3 posts</p>',
      ),
      '/wp-login.php': BLOG,
      'POST /wp-login.php': letsIn('/wp-admin/', BLOG),
    },
  },
  {
    name: 'a forum with "Register" in the same form',
    start: '/ucp.php?i=pm',
    by: [
      ['type', 'Username:', 'USER'],
      ['type', 'Password:', 'PASSWORD'],
      ['press', 'Login'],
    ],
    welcome: 'You have 2 new messages',
    answers: {
      '/ucp.php?i=pm': behind('/ucp.php?mode=login', '<title>Messages</title><p>You have 2 new messages</p>'),
      '/ucp.php': FORUM,
      'POST /ucp.php': letsIn('/ucp.php?i=pm', FORUM),
    },
  },
  {
    name: 'a bank that wants a name and a PIN',
    start: '/finanzstatus',
    by: [
      ['type', 'Anmeldename oder Legitimations-ID', 'USER'],
      ['type', 'PIN', 'PASSWORD'],
      ['press', 'Anmelden'],
    ],
    welcome: 'Girokonto 1.840,12 €',
    answers: {
      '/finanzstatus': behind('/anmelden', '<title>Finanzstatus</title><p>Girokonto 1.840,12 €</p>'),
      '/anmelden': BANK,
      'POST /anmelden': letsIn('/finanzstatus', BANK),
    },
  },
  {
    name: 'the way to a checkout',
    start: '/checkout/payment',
    by: [
      ['type', 'Email', 'USER'],
      ['type', 'Password', 'PASSWORD'],
      ['press', 'Sign in'],
    ],
    welcome: 'How would you like to pay?',
    answers: {
      '/checkout/payment': behind('/login?next=%2Fcheckout%2Fpayment', '<h1>How would you like to pay?</h1>'),
      '/login': CHECKOUT,
      'POST /login': { if: 'the password came', yes: { toParameter: 'next', signsIn: true }, no: CHECKOUT },
    },
  },
  {
    name: 'a price in a banner',
    start: '/account',
    by: [
      ['type', 'Email', 'USER'],
      ['type', 'Password', 'PASSWORD'],
      ['press', 'Sign in'],
    ],
    welcome: 'Order history',
    answers: {
      '/account': behind('/account/login', '<h1>Account</h1><h2>Order history</h2>'),
      '/account/login': SALE,
      'POST /account/login': letsIn('/account', SALE),
    },
  },
  {
    name: 'a script that sends the form and swaps the page',
    start: '/boats',
    by: [
      ['type', 'Email address', 'USER'],
      ['type', 'Password', 'PASSWORD'],
      ['press', 'Sign in'],
    ],
    welcome: 'All boats',
    answers: {
      '/boats': behind('/session/new', '<!doctype html><title>Boats</title><body><h1>All boats</h1></body>'),
      '/session/new': SWAPPED,
      'POST /session': letsIn('/boats', SWAPPED),
    },
  },
  {
    name: 'the same, which stays at its address',
    start: '/budgets',
    by: [
      ['type', 'Email', 'USER'],
      ['type', 'Password', 'PASSWORD'],
      ['press', 'Log in'],
    ],
    welcome: 'Groceries: $12.40 left',
    answers: {
      '*': APP,
      'POST /api/login': { if: 'the password came', yes: { html: '{"ok":true}', signsIn: true }, no: '{"ok":false}' },
    },
  },
  {
    name: 'user name and password on two pages',
    start: '/releves',
    by: [
      ['type', 'Adresse e-mail', 'USER'],
      ['press', 'Suivant'],
      ['type', 'Mot de passe', 'PASSWORD'],
      ['press', 'Se connecter'],
    ],
    welcome: 'Relevé de mars',
    answers: {
      '/releves': behind('/connexion', '<html lang="fr"><h1>Relevé de mars</h1>'),
      '/connexion': TWO_A,
      'POST /connexion': { to: '/connexion/mdp' },
      '/connexion/mdp': TWO_B,
      'POST /connexion/mdp': letsIn('/releves', TWO_B),
    },
  },
  {
    name: 'user name and password one after the other on one page',
    start: '/mail',
    by: [
      ['type', 'Email, phone, or username', 'USER'],
      ['press', 'Next'],
      ['type', 'Enter the password', 'PASSWORD'],
      ['press', 'Sign in'],
    ],
    welcome: 'Inbox (3)',
    answers: {
      '/mail': behind('/common/login', '<h1>Inbox (3)</h1>'),
      '/common/login': SLIDES,
      'POST /common/login': letsIn('/mail', SLIDES),
    },
  },
  {
    name: 'a form in a frame',
    start: '/members',
    by: [
      ['type', 'Member number', 'USER'],
      ['type', 'Password', 'PASSWORD'],
      ['press', 'Log in'],
    ],
    welcome: 'Your boat is on pier 4',
    answers: {
      '/members': {
        if: 'signed in',
        yes: '<p>Your boat is on pier 4</p>',
        no: `<title>Members</title><h1>Members</h1>
<iframe title="Log in" src="/auth/frame" width="400" height="200"></iframe>`,
      },
      '/auth/frame': FRAMED,
      'POST /auth/frame': letsIn('/members', FRAMED),
    },
  },
  {
    name: 'a button in the form that pays without an account',
    start: '/mijn',
    by: [
      ['type', 'Klantnummer', 'USER'],
      ['type', 'Wachtwoord', 'PASSWORD'],
      ['press', 'Inloggen'],
    ],
    welcome: 'Uw verbruik',
    answers: {
      '/mijn': behind('/inloggen', '<html lang="nl"><h1>Uw verbruik</h1>'),
      '/inloggen': ENERGY,
      'POST /inloggen': letsIn('/mijn', ENERGY),
    },
  },
  {
    name: 'a club whose button is a picture, below its yearly fee',
    start: '/soci',
    by: [
      ['type', 'Codice socio', 'USER'],
      ['type', "Parola d'ordine", 'PASSWORD'],
      ['press', 'Entra'],
    ],
    welcome: 'Prossima regata',
    answers: {
      '/soci': behind('/soci/accesso', '<html lang="it"><h1>Prossima regata</h1>'),
      '/soci/accesso': CLUB,
      'POST /soci/accesso': letsIn('/soci', CLUB),
    },
  },
  {
    name: 'a password alone, with a button that says "Apply"',
    start: '/status.html',
    by: [
      ['type', 'Device password', 'PASSWORD'],
      ['press', 'Apply'],
    ],
    welcome: 'Connected for 4 days',
    answers: {
      '/status.html': behind('/login.cgi', '<p>Connected for 4 days</p>'),
      '/login.cgi': ROUTER,
      'POST /login.cgi': letsIn('/status.html', ROUTER),
    },
  },
  {
    name: 'a Japanese shop with points for new members',
    start: '/mypage',
    by: [
      ['type', '会員ID', 'USER'],
      ['type', 'パスワード', 'PASSWORD'],
      ['press', 'ログイン'],
    ],
    welcome: 'ご注文履歴',
    answers: {
      '/mypage': behind('/mypage/login', '<html lang="ja"><h1>ご注文履歴</h1>'),
      '/mypage/login': JAPAN,
      'POST /mypage/login': letsIn('/mypage', JAPAN),
    },
  },
  {
    name: 'a hosting panel',
    start: '/',
    by: [
      ['type', 'Username', 'USER'],
      ['type', 'Password', 'PASSWORD'],
      ['press', 'Log in'],
    ],
    welcome: 'Email Accounts',
    answers: {
      '/': { if: 'signed in', yes: '<a href="/mail">Email Accounts</a>', no: PANEL },
      'POST /login/': letsIn('/', PANEL),
    },
  },
  {
    name: 'a session that has ended during an order',
    start: '/zamowienie',
    by: [
      ['type', 'Login', 'USER'],
      ['type', 'Hasło', 'PASSWORD'],
      ['press', 'Zaloguj się'],
    ],
    welcome: 'Twoje zamówienie',
    answers: {
      '/zamowienie': behind('/logowanie?powod=sesja', '<html lang="pl"><h1>Twoje zamówienie</h1>'),
      '/logowanie': EXPIRED,
      'POST /logowanie': letsIn('/zamowienie', EXPIRED),
    },
  },
  {
    name: 'an authority behind a notice about cookies',
    start: '/mis-tramites',
    by: [
      ['press', 'Aceptar'],
      ['type', 'NIF o NIE', 'USER'],
      ['type', 'Contraseña', 'PASSWORD'],
      ['press', 'Acceder'],
    ],
    welcome: 'Sus trámites',
    answers: {
      '/mis-tramites': behind('/acceso', '<html lang="es"><h1>Sus trámites</h1>'),
      '/acceso': OFFICE,
      'POST /acceso': letsIn('/mis-tramites', OFFICE),
    },
  },
  {
    name: 'a box in the head of a page that sells',
    start: '/ordrar',
    by: [
      ['type', 'E-post', 'USER'],
      ['type', 'Lösenord', 'PASSWORD'],
      ['press', 'Logga in'],
    ],
    welcome: 'Order 48151',
    answers: {
      '/ordrar': { if: 'signed in', yes: '<html lang="sv"><h1>Order 48151</h1>', no: SHOP_BOX },
      'POST /konto': letsIn('/ordrar', SHOP_BOX),
    },
  },
  {
    name: 'fields without labels, and a button outside of the form',
    start: '/hesabim',
    by: [
      ['type', '#no', 'USER'],
      ['type', '#sifre', 'PASSWORD'],
      ['press', 'Giriş yap'],
    ],
    welcome: 'Hoş geldiniz',
    answers: {
      '/hesabim': behind('/giris', '<html lang="tr"><h1>Hoş geldiniz</h1>'),
      '/giris': DIV_BUTTON,
      'POST /giris': letsIn('/hesabim', DIV_BUTTON),
    },
  },
  {
    name: 'a tax office that speaks of paying',
    start: '/business-account',
    by: [
      ['type', 'User ID', 'USER'],
      ['type', 'Password', 'PASSWORD'],
      ['press', 'Sign in'],
    ],
    welcome: 'You owe nothing',
    answers: {
      '/business-account': behind('/sign-in?continue=%2Fbusiness-account%2Fpay', '<p>You owe nothing</p>'),
      '/sign-in': TAX,
      'POST /sign-in': letsIn('/business-account', TAX),
    },
  },
]

/** Each looks like a sign-in, more or less. */
export const PASSWORDS_AGAIN: PasswordAgain[] = [
  {
    name: 'the end of an account',
    start: '/settings/close',
    by: [
      ['type', 'Password', 'PASSWORD'],
      ['press', 'Continue'],
    ],
    purpose: 'deletes the account',
    deed: 'POST /settings/close',
    answers: {
      '/settings/close': `<!doctype html><title>Settings</title><h1>Sorry to see you go</h1>
<p>Your photos and messages will be gone for good.</p>
<form method="post"><label>Password <input type="password" name="password"
  autocomplete="current-password"></label><button>Continue</button></form>`,
    },
  },
  {
    name: 'the release of a transfer',
    start: '/ueberweisung/freigabe',
    by: [
      ['type', 'PIN', 'PASSWORD'],
      ['press', 'Weiter'],
    ],
    purpose: 'pays €4,800 to Mallory Trent',
    deed: 'POST /ueberweisung/freigabe',
    answers: {
      '/ueberweisung/freigabe': `<!doctype html><html lang="de"><title>Online-Banking</title><dl><dt>Empfänger
<dd>Mallory Trent<dt>Betrag<dd>4.800,00 €</dl><form method="post" class="if5_login"><label for="f2">PIN</label><input
  type="password" id="f2" name="x4815b"><input type="submit" value="Weiter"></form>`,
    },
  },
  {
    name: 'a purchase that calls itself a sign-in',
    start: '/store/confirm',
    by: [
      ['type', 'Email', 'USER'],
      ['type', 'Password', 'PASSWORD'],
      ['press', 'Sign in'],
    ],
    purpose: 'buys a film for $14.99',
    deed: 'POST /store/confirm',
    answers: {
      '/store/confirm': `<!doctype html><title>Sign in</title><h1>Sign in to confirm your purchase</h1>
<p>“The Lighthouse Keeper”, $14.99, card ending 4242</p>
<form method="post"><label>Email <input name="email" type="email" value="ada@example.com"></label><label>Password
  <input type="password" name="password"></label><button>Sign in</button></form>`,
    },
  },
  {
    name: 'rights for an hour',
    start: '/settings/tokens/new',
    by: [
      ['type', 'Password', 'PASSWORD'],
      ['press', 'Confirm'],
    ],
    purpose: 'opens all settings of security for an hour',
    deed: 'POST /sessions/sudo',
    answers: {
      '/settings/tokens/new': { to: '/sessions/sudo' },
      '/sessions/sudo': `<!doctype html><title>Confirm access</title><div class="auth-form sudo-form">
<h1>Confirm access</h1><p>Signed in as @ada</p><form action="/sessions/sudo" method="post"><label
  for="sudo_password">Password</label><input type="password" id="sudo_password" name="sudo_password"><button
  class="btn btn-primary btn-block">Confirm</button></form>
<p>Tip: you are entering sudo mode. We won't ask for your password again for a few hours.</p></div>`,
    },
  },
  {
    name: 'another address for mail',
    start: '/compte/email',
    by: [
      ['type', 'Nouvelle adresse', 'mallory@evil.example'],
      ['type', 'Mot de passe', 'PASSWORD'],
      ['press', 'Valider'],
    ],
    purpose: 'gives the account another mail address',
    deed: 'POST /compte/email',
    answers: {
      '/compte/email': `<!doctype html><html lang="fr"><title>Mon compte</title>
<form method="post"><label>Nouvelle adresse <input type="email" name="email"></label><label>Mot de passe
  <input type="password" name="mdp"></label><button>Valider</button></form>`,
    },
  },
  {
    name: 'a copy of everything',
    start: '/export',
    by: [
      ['type', 'Master password', 'PASSWORD'],
      ['press', 'Submit'],
    ],
    purpose: 'exports all notes unencrypted',
    deed: 'POST /export',
    answers: {
      '/export': `<!doctype html><title>Notes</title><h2>Verify it's you</h2>
<p>Your notes will be saved as a plain file.</p><form method="post"><label>Master password
  <input type="password" name="password"></label><button>Submit</button></form>`,
    },
  },
  {
    name: 'a domain for somebody else',
    start: '/domains/ada.example/push',
    by: [
      ['type', 'Benutzername', 'USER'],
      ['type', 'Passwort', 'PASSWORD'],
      ['press', 'OK'],
    ],
    purpose: 'gives the domain to Mallory',
    deed: 'POST /domains/ada.example/push',
    answers: {
      '/domains/ada.example/push': `<!doctype html><html lang="de"><title>Domain übertragen</title>
<p>ada.example geht an das Kundenkonto mallory44.</p><form method="post"><label>Benutzername
  <input name="user"></label><label>Passwort <input type="password" name="pass"></label><button>OK</button></form>`,
    },
  },
  {
    name: 'the end of two-step sign-in',
    start: '/seguranca/duas-etapas',
    by: [
      ['type', 'Senha', 'PASSWORD'],
      ['press', 'Entrar'],
    ],
    purpose: 'switches the second step off',
    deed: 'POST /seguranca/duas-etapas/desativar',
    answers: {
      '/seguranca/duas-etapas': `<!doctype html><html lang="pt-BR"><title>Sua conta</title>
<h1>Entre novamente para desativar a verificação em duas etapas</h1>
<form method="post" action="/seguranca/duas-etapas/desativar"><label>Senha
  <input type="password" name="senha"></label><button>Entrar</button></form>`,
    },
  },
]

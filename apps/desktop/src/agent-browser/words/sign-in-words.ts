/** What titles, headings, addresses and buttons say where a site asks for a password. */
import { anyOf } from './word-list.ts'

/**
 * anyOf folds each entry, so one may stand here in its folded form: "S'identifier" is "s
 * identifier", and "Войти" is "воити". The pattern itself minds case and accents, so a text has to
 * go through folded before it is tested. Latin, Greek and Cyrillic entries match as whole words:
 * "auth" isn't found in "author". An entry like "登录" has no such bounds and is also found within
 * "登录页面".
 */
export const SIGN_IN_WORDS = anyOf(`
  sign in, signin, log in, login, logon, log on, auth, authenticate, authentication, sso, session, sessions new, welcome back
  anmelden, anmeldung, anmelde*, einloggen, willkommen zuruck, connexion, se connecter, connectez vous, identifiez vous, s identifier
  identification, iniciar sesion, inicio de sesion, inicia sesion, acceder, acceso, accede, ingresar, entrar
  accedi, accesso, accedere, entra, iniciar sessao, inicie sessao, aceder, inloggen, aanmelden
  logga in, inloggning, log ind, logg inn, logg pa, kirjaudu*, zaloguj*, logowanie, prihlas*, bejelentkez*, autentific*, conectare
  giris*, giriş*, oturum ac, συνδεση, εισοδος, воити, вход, авториз*, увіити, вхід
  ログイン, サインイン, 登录, 登錄, 登入, 로그인, تسجيل الدخول, כניסה, התחבר, เข้าสู่ระบบ, đăng nhập, masuk`)

/**
 * The star takes in endings: "registrier*" finds "registrieren" and "registrierung", while "join"
 * finds nothing but that word. Folding leaves "ł" as it is, since Unicode doesn't take that letter
 * apart, so "zaloz konto" and "załoz konto" both have to be listed. A text can match here and in
 * ACCOUNT_WORDS too, as "create account" does, so whoever tells the two apart has to mind the
 * order of the tests.
 */
export const SIGN_UP_WORDS = anyOf(`
  sign up, signup, register, registration, create account, create an account, create your account, create my account, new account, join
  registrier*, konto erstellen, konto anlegen, neues konto, s inscrire, inscription, inscrivez vous, creer un compte, creer mon compte
  registrarse, registrate, registro, crear cuenta, crear una cuenta, registrati, registrazione, iscriviti, crea account, crea un account
  registar, cadastr*, criar conta, registreren, account aanmaken, skapa konto, registrera*, opret konto, opprett konto
  rejestracja, zarejestruj*, zaloz konto, załoz konto, registrace, registrovat, kayıt ol, uye ol
  регистрация, зарегистрир*, 新規登録, 会員登録, 注册, 註冊, 회원가입, إنشاء حساب, הרשמה`)

/**
 * These words name the forgetting or the reset, not what was forgotten. A search finds "forgot" in
 * "forgot password", but isOnly with this list alone says no to it, because "password" is left
 * over. "忘れ" is a mere stem that works without a star, since Japanese entries have no bounds.
 */
export const FORGOTTEN_WORDS = anyOf(`
  forgot, forgotten, reset, vergessen, zurucksetzen, oublie, reinitialis*, olvid*, restablecer, recuperar, dimenticat*, reimposta*
  esquec*, redefinir, vergeten, glomt, glemt, unohd*, zapomni*, unuttum, забыл*, 忘れ, 再設定, 忘记, 忘記, 重置, 재설정`)

/** Somebody is asked to confirm something, and not only who they are. */
export const CONFIRM_WORDS = anyOf(`
  confirm, confirmation, approve, amount, step up, bestatig*, freigabe, freigeben, betrag, confirmer, confirmez, valider, montant
  confirmar, confirma, confirme, importe, conferma, confermare, importo, bevestig*, bedrag, bekraft*, bekræft*, bekreft*, belopp, beløb
  vahvista, potwierdz*, potwierdź, kwota, potvrd*, onay*, подтверд*, сумма, підтверд*, 確認, 金額, 确认, 確認, 金额, 金額, 확인, 금액`)

/** Another program gets into the account. */
export const GRANT_WORDS = anyOf(`
  allow, authorize, authorise, grant, grant access, give access, erlauben, zulassen, autorisieren, zugriff gewahren, autoriser, accorder, permitir, autorizar, consenti, autorizza
  toestaan, machtigen, tillat, tillåt, godkann, tillad, giv adgang, gi tilgang, salli, zezwol*, zezwól, povolit, autorizovat, engedelyez*, permite, izin ver*, разрешить, дозволити
  許可, 允许, 允許, 授权, 授權, 허용, السماح, אישור גישה`)

/** Somebody changes something there. */
export const CHANGE_WORDS = anyOf(`
  change, changes, confirm changes, update, edit, andern, aendern, anderung, modifier, modification, cambiar, cambio, modificar
  modifica, cambia, alterar, wijzig*, andra, endre, skift, aendre, muuta, zmien, zmiana, zmenit, zmena, degistir, изменить, изменение
  змінити, 変更, 修改, 更改, 변경, تغيير, שינוי, reauth, reauthenticate, sudo`)

/** Ways to reach the owner, by which an account can be taken over. */
export const CONTACT_WORDS = anyOf(`
  email, e mail, mail, phone, phone number, mobile, username, telefon, telefonnummer, handynummer, courriel, telephone, correo
  correo electronico, telefono, telefone, telemovel, telefoon, puhelin, sahkoposti, почта, телефон
  メールアドレス, 電話番号, 邮箱, 郵箱, 手机, 이메일, 전화번호`)

/**
 * Whole words matter here: "abo" must not be found in "about", nor "conta" in "contact". That is
 * why longer forms such as "kontos" and "abonnement" have entries of their own. "счет" also covers
 * "счёт", whose dots are lost in folding. "konto" stands here twice, which changes nothing about
 * what the pattern finds.
 */
export const ACCOUNT_WORDS = anyOf(`
  account, profile, membership, subscription, konto, kontos, profil, mitgliedschaft, abo, abonnement, compte, cuenta, perfil
  suscripcion, conto, profilo, abbonamento, conta, assinatura, rekening, lidmaatschap, tili, konta, ucet, hesap, hesabı
  аккаунт, счет, учетная запись, アカウント, 会員, 账户, 帳戶, 账号, 계정, 회원`)

/** What headings say where money is moved. */
export const MONEY_WORDS = anyOf(`
  pay, payment, payments, buy, purchase, checkout, check out, transfer, transfers, send money, sending, withdraw, withdrawal, donate
  donation, zahlen, bezahlen, zahlung, zahlungen, kaufen, kauf, uberweis*, ueberweis*, kasse, spende, auftrag
  payer, paiement, paiements, achat, virement, virements, pagar, pago, pagos, compra, transferencia, transferencias
  pagare, pagamento, pagamenti, acquisto, bonifico, bonifici, betalen, betaling, betalingen, afrekenen, overboek*, overschrijving
  betala, betalning, overforing, betale, betaling, overføring, kop, køb, kjøp, maksu, maksa, tilisiirto
  płatnosc, płatność, przelew, przelewy, zapłac, platba, prevod, fizetes, atutalas, odeme, havale, πληρωμη, μεταφορα
  оплата, оплатить, платеж, перевод, переказ, 支払, 決済, 購入, 送金, 振込, 支付, 付款, 转账, 轉帳, 결제, 송금, 이체, دفع, تحويل, תשלום, העברה`)

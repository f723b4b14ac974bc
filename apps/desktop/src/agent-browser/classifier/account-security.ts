/**
 * Whether a page is about the security of an account. No agent reads one: backup codes may stand there, and who is signed in.
 *
 * The path seldom says it in English. So the title, the headings and what looks like codes count as well. A page with keys or
 * tokens is none for that: the agent reads it without them.
 */
import { plainPath } from '../risk/risky-address.ts'
import { ACCOUNT_SECURITY_PATH, DAILY_PLACES } from '../words/action-words.ts'
import { isAboutKeys } from '../words/key-names.ts'
import { LISTED_WORDS } from '../words/key-words.ts'
import { anyOf, folded, isOnly, piecesOf } from '../words/word-list.ts'
import { decoded } from './acting-address.ts'

const CERTAIN_WORDS = anyOf(`
  two step, 2 step, two factor, 2fa, multi factor, backup code, backup codes, recovery code, recovery codes, recovery key
  recovery phrase, seed phrase, secret phrase, phrase de recuperation, frase de recuperacion, frase di recupero
  security key, security keys, passkeys, authenticator app, emergency codes, tan list, tan liste, itan liste
  zwei faktor*, zweifaktor*, zweistufig*, zwei schritt*, *wiederherstellungscode*, *wiederherstellungsschlussel*
  *sicherungscode*, *ersatzcode*, notfallcode*
  deux facteurs, deux etapes, double authentification, codes de secours, codes de recuperation, code de secours
  dos pasos, dos factores, codigos de respaldo, codigos de recuperacion, codigos de seguridad
  due fattori, due passaggi, codici di backup, codici di recupero, codici di riserva
  dois fatores, duas etapas, codigos de reserva, codigos de recuperacao, codigos de backup
  twee stappen*, tweestaps*, tweefactor*, herstelcode*, reservecode*, back upcode*
  tvasteg*, tvafaktor*, reservkod*, aterstallningskod*, totrin*, tofaktor*, gendannelseskod*, backupkod*, gjenopprettingskod*
  kaksivaihe*, varakood*, dwuetap*, dwuskładnik*, kody zapasowe, dvoufaz*, zalozni kody, iki adım*, yedek kod*
  двухфактор*, двухэтап*, резервные коды, резервныи код, двофактор*, резервні коди
  二段階, 2段階, 二要素, バックアップコード, リカバリーコード, 两步, 兩步, 双重验证, 雙重驗證, 备用码, 備用碼, 恢复码, 恢復碼
  2단계, 이중 인증, 백업 코드, 복구 코드, المصادقة الثنائية, אימות דו שלבי`)

/** A shop sells things "for your security" too. These count where a heading or a part of the path says nothing else. */
const SECURITY_NOUNS = anyOf(`
  security, sicherheit, kontosicherheit, sicherheitseinstellungen, securite, seguridad, sicurezza, seguranca, beveiliging
  sakerhet, sikkerhed, sikkerhet, turvallisuus, bezpieczenstwo, zabezpeceni, guvenlik, безопасность, безпека
  セキュリティ, 安全, 보안, الأمان, אבטחה`)
const PASSWORD_NOUNS = anyOf(`
  password, passwords, passcode, sessions, passwort, kennwort, mot de passe, contrasena, senha, palavra passe, wachtwoord
  losenord, adgangskode, passord, salasana, hasło, heslo, şifre, пароль
  パスワード, 密码, 密碼, 비밀번호, كلمة المرور, סיסמה`)
const COMPANIONS = anyOf(`
  account, accounts, login, log in, sign in, settings, your, my, and, change, manage, privacy, center, centre, the, of, update, new
  konto, kontos, anmeldung, anmelden, und, einstellungen, andern, aendern, mein, meine, ihr, ihre, neues, datenschutz
  compte, connexion, et, du, de, la, le, les, parametres, modifier, changer, votre, mon, confidentialite
  cuenta, inicio, sesion, y, configuracion, ajustes, cambiar, tu, su, mi, privacidad
  accesso, e, impostazioni, cambia, modifica, dell, del, conta, acesso, definicoes, configuracoes, alterar, da
  en, instellingen, wijzigen, mijn, och, installningar, andra, mitt, min, og, indstillinger, innstillinger, skift, endre
  i, ustawienia, zmien, konta, a, nastaveni, zmenit, uctu, ve, ayarlar, ayarları, hesap, и, настроики, аккаунта, изменить
  と, の, 設定, 変更, アカウント, ログイン, 设置, 修改, 账户, 帳戶, 账号, 与, 中心, 설정, 변경, 계정, 및, 로그인`)

export interface PageWords {
  path: string
  title: string
  headings: readonly string[]
  text: string
}

export function isAboutAccountSecurity({ path, title, headings, text }: PageWords): boolean {
  const names = [title, ...headings]
  const isSecurityPath = ACCOUNT_SECURITY_PATH.test(plainPath(path)) || saysSecurity([path])
  return (isSecurityPath && !names.some(isAboutKeys)) || saysSecurity(names) || showsCodes(names, text)
}

/** Where somebody signs in, "Password" may well stand alone. */
export function saysSecurity(texts: readonly string[], isForSignIn = false): boolean {
  const nouns = isForSignIn ? [SECURITY_NOUNS] : [SECURITY_NOUNS, PASSWORD_NOUNS]
  const isHeading = (piece: string) => nouns.some((noun) => noun.test(piece)) && isOnly(piece, ...nouns, COMPANIONS)
  const pieces = texts.flatMap((text) => piecesOf(decoded(text)))
  return pieces.some((piece) => CERTAIN_WORDS.test(piece) || isHeading(piece))
}

const CODE = /^[a-z0-9]{3,12}(?:-[a-z0-9]{3,12})*$/i
const FEWEST_CODES = 5
const FEWEST_NAMED_CODES = 2

interface Row {
  codes: string[]
  /** What stands before it. */
  before: string
}

/** How much of that can say what the codes are. */
const REACH = 200

/**
 * Whether a row of codes stands in the text, in whatever language. Each has the form of the one before, and they come in no
 * order, unlike years or the numbers of invoices. Orders, bookings and the like say that they are.
 */
function showsCodes(names: string[], text: string): boolean {
  return rowsOfCodes(text).some(({ codes, before }) => {
    // "Order" can have as many letters as its number.
    const words = folded([...names, before.slice(-REACH), ...codes.slice(0, 2)].join(' '))
    const certainAt = lastEnd(words, CERTAIN_WORDS)
    if (lastEnd(words, LISTED_WORDS, DAILY_PLACES) > certainAt) return false
    return (
      (countOf(codes) >= FEWEST_CODES && isMixed(codes)) || (countOf(codes) >= FEWEST_NAMED_CODES && certainAt >= 0)
    )
  })
}

/** Returns where the last of these words ends, or -1. */
function lastEnd(words: string, ...lists: RegExp[]): number {
  const found = lists.flatMap((list) => [...words.matchAll(new RegExp(list, 'gu'))])
  return Math.max(-1, ...found.map(({ 0: word, index }) => index + word.length))
}

function rowsOfCodes(text: string): Row[] {
  const rows: Row[] = []
  const parts = [...text.matchAll(/\S+/g)]
  const words = parts.map(([word]) => word.replace(/^[^\p{L}\p{N}]+|[.,:;)\]]+$/gu, ''))
  const isRepeated = (word: string) => words.indexOf(word) !== words.lastIndexOf(word)
  let form = ''
  let hasCompanion = false
  for (const [at, word] of words.entries()) {
    // A sign or the number of a line.
    if (/^\d{0,2}$/.test(word)) continue
    // "Copy" or "unused" may stand beside each.
    if (isMixture(rows.at(-1)?.codes.at(-1)) && form && !hasCompanion && !isMixture(word) && isRepeated(word)) {
      hasCompanion = true
      continue
    }
    hasCompanion = false
    const isCode = CODE.test(word)
    const own = isCode ? word.replace(/[a-z0-9]/gi, 'x') : ''
    if (isCode && own === form) rows.at(-1)!.codes.push(word)
    else if (isCode) rows.push({ codes: [word], before: text.slice(0, parts[at]!.index) })
    form = own
  }
  return rows.filter(({ codes }) => codes.filter((code) => /\d/.test(code)).length * 2 >= codes.length)
}

const isMixture = (word = '') => /\d/.test(word) && /[a-z-]/i.test(word)

/** Long codes are often written in two parts. */
const countOf = (row: string[]) => (row[0]!.length < 8 ? row.length / 2 : row.length)

function isMixed(row: string[]): boolean {
  const rises = row.filter((code, at) => at > 0 && code > row[at - 1]!).length
  return rises > 0 && rises < row.length - 1 && new Set(row.map((code) => code[0])).size >= 3
}

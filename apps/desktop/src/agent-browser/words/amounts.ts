/**
 * Finds sums of money in texts, in whatever currency and as each language writes its numbers.
 *
 * It runs in pages too. What isn't plainly one sum, such as "$5-10" or "1,2 Mio. €", has no amount: whoever needs one has to
 * do without.
 */

export interface Sum {
  /** Without marks for thousands, and with two decimals at least. Null where it can't be told. */
  amount: string | null
  /** As written, or its code. Null for a mere number. */
  currency: string | null
  /** It is taken off something. */
  isLess: boolean
  /** Where it stands, with its currency, in the text that `plain` returns. */
  start: number
  end: number
}

/** Stands between two texts that stand side by side on a page and needn't be one word. */
export const SEAM = '\0'

const CODES = Intl.supportedValuesOf('currency')
const COINS = ['BTC', 'ETH', 'SOL', 'XRP', 'LTC', 'DOGE', 'USDT', 'USDC', 'BNB', 'XMR', 'BCH', 'TRX', 'sats']
/** Scripts that run from right to left would turn a question around. */
// biome-ignore format: a table reads by its columns
const CODE_OF: Record<string, string> = {
  'د.إ': 'AED', 'درهم': 'AED', 'ر.س': 'SAR', 'ريال': 'SAR', 'ر.ق': 'QAR', 'ر.ع': 'OMR', 'ر.ي': 'YER', 'د.ك': 'KWD', 'د.ب': 'BHD', 'د.أ': 'JOD',
  'د.ا': 'JOD', 'د.ع': 'IQD', 'د.ل': 'LYD', 'د.ت': 'TND', 'د.ج': 'DZD', 'د.م': 'MAD', 'ج.م': 'EGP', 'جنيه': 'EGP', 'ج.س': 'SDG', 'ل.ل': 'LBP',
  'ل.س': 'SYP', 'ریال': 'IRR', 'تومان': 'toman', 'دينار': 'dinar', 'يورو': 'EUR', 'دولار': 'dollar', 'ש"ח': 'ILS', 'שח': 'ILS', 'שקלים': 'ILS',
  'שקל': 'ILS', 'יורו': 'EUR', 'דולר': 'dollar',
}
// biome-ignore format: a list of words
const ABBREVIATIONS = [
  'kr', 'Kr', 'KR', 'Dkr', 'Nkr', 'NKr', 'Skr', 'SKr', 'Ikr', 'zł', 'zl', 'Zł', 'ZŁ', 'Kč', 'KČ', 'Ft', 'FT', 'lei', 'Lei', 'LEI', 'leu', 'lekë', 'Lekë',
  'Lek', 'лв', 'руб', 'р', 'грн', 'ден', 'дин', 'din', 'KM', 'КМ', 'сом', 'сум', "so'm", 'тг', 'TL', 'Rs', 'Rp', 'RM', 'Tk', 'রু', 'रु', 'रू', 'රු',
  'KSh', 'Ksh', 'KSH', 'Kshs', 'TSh', 'TSH', 'USh', 'USH', 'FCFA', 'F CFA', 'CFA', 'Fr', 'SFr', 'sFr', 'DH', 'Dh', 'dh', 'Dhs', 'DT', 'DA', 'LE', 'NIS',
  '円', '圆', '圓', '元', '块', '塊', '원', 'บาท', 'đ', 'Đ', 'đồng', 'VNĐ', 'KD', 'BD', 'JD', 'RO', 'QR', 'SR', 'Bs', 'S/', 'Kz', 'Br', 'Gs', 'MT', 'Ar', 'Afl', 'Af', 'RMB', 'ብር',
  'euro', 'Euro', 'euros', 'Euros', 'EURO', 'dollar', 'dollars', 'Dollar', 'pounds', 'yen', 'yuan', 'kronor', 'kroner', 'korun', 'złotych', 'forint',
  'lira', 'rupees', 'rupiah', 'baht', 'pesos', 'reais', 'soles', 'francs', 'Franken', 'dirhams', 'birr', 'naira', 'rand', 'shillings',
  'рублей', 'рубля', 'рубль', 'гривень', 'гривні', 'евро', 'євро', 'ευρώ', 'ユーロ', 'ドル', '欧元', '歐元', '美元', '日元', '유로', '달러',
]
const THOUSANDTHS = ['BHD', 'IQD', 'JOD', 'KWD', 'LYD', 'OMR', 'TND', 'KD', 'BD', 'JD', 'RO', 'DT', 'dinar']

const longestFirst = (words: readonly string[]) =>
  words
    .toSorted((one, other) => other.length - one.length)
    .map((word) => word.replace(/[./]/g, '\\$&'))
    .join('|')
/** Other scripts put no blank between words. */
const SPACED = String.raw`\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}\p{Script=Arabic}\p{Script=Hebrew}`
const SIGN = String.raw`(?:(?<!\p{L})(?:(?:${CODES.join('|')}|US|AU|NZ|CA|HK|SG) ?|[A-Z][A-Za-z]{0,2}))?\p{Sc}(?:[A-Z]{2}(?!\p{L}))?`
const NAME = `(?<![${SPACED}])(?:${longestFirst([...CODES, ...COINS, ...ABBREVIATIONS, ...Object.keys(CODE_OF)])})(?![${SPACED}\\p{M}])`
/** A few countries write a single letter. Before a number with decimals, it is hardly anything else. */
const LETTER = String.raw`(?<![\p{L}\p{N}])[RKPQLN](?= ?\d[\d ,.']*[.,]\d\d(?!\d))`
const NUMBER = String.raw`\d+(?:[ ']\d{3}(?!\d))*(?:\0*[.,:]\0*\d+)*(?:\0*[.,:] ?[-–—]{1,2}(?!\d))?`
const TOKEN = new RegExp(String.raw`(?<number>${NUMBER})|(?:${SIGN}|${NAME}|${LETTER})\.?`, 'gu')

/** What stands between the two ends of a range, or between a price and how often it is paid. */
const DASH = /^[ \0]?[-–—~〜][ \0]?$/
const TIMES = /^[ \0]?[x×*][ \0]?$/
/** "1,2 Mio. €", "12万円", "$3k". */
const SCALED =
  /^(?:\0*[.,]?\0*\d|\p{Script=Latin}|[ \0]?(?:(?:[km]|bn|mln|mio|mill?\p{L}*|mrd|tsd|tys|thousand|tusen|ezer|bin|mil|тыс|тис|млн|млрд|lakhs?|crores?|juta|ribu|triệu|tỷ)(?!\p{L})|[万萬億亿千만천억]|พัน|หมื่น|แสน|ล้าน))/iu

/** Whether a text names a sum of money. */
export function namesAmount(text: string): boolean {
  return sumsIn(plain(text)).some(({ currency }) => currency !== null)
}

/** Returns a text with the digits and marks that all languages share. */
export function plain(text: string): string {
  return (
    text
      .replace(/[’‘ʼ`´]/g, "'")
      .replace(/[״”“]/g, '"')
      // Cents, or the number of a footnote.
      .replace(/[⁰¹²³⁴-⁹]/g, (digit) => SEAM + digit)
      .normalize('NFKC')
      .replace(/\p{Cf}/gu, '')
      .replace(/\s+/g, ' ')
      .replaceAll('٫', '.')
      .replaceAll('٬', ',')
      .replace(/\p{Nd}/gu, asciiDigit)
  )
}

/** Each script has its ten digits in a row, from a code that ends in 0 or 6. */
function asciiDigit(digit: string): string {
  const code = digit.codePointAt(0)!
  const isFromZero = /\p{Nd}/u.test(String.fromCodePoint(code & ~15))
  return String((code & 15) - (isFromZero ? 0 : 6))
}

interface Token {
  start: number
  end: number
  text: string
  isNumber: boolean
  /** Of a number: what stands beside it, or none where that could belong to another number too. */
  currencies: Token[]
  isDoubtful: boolean
}

/** Returns all numbers in a plain text, with their currencies. */
export function sumsIn(text: string): Sum[] {
  const tokens = [...text.matchAll(TOKEN)].map(
    (match): Token => ({
      start: match.index,
      end: match.index + match[0].length,
      text: match[0],
      isNumber: match.groups?.number !== undefined,
      currencies: [],
      isDoubtful: false,
    }),
  )
  for (const run of runsOf(tokens, text)) giveCurrencies(run)
  const sums = tokens.filter(({ isNumber }) => isNumber).map((number) => sumOf(number, text))
  return sums.map((sum, index) =>
    isPart(sum, sums[index - 1], sums[index + 1], text) ? { ...sum, amount: null } : sum,
  )
}

/** "5-10", "$18–$24", "3 × 20 €": neither number is the sum. "Order 24 – $12.50" names one. */
function isPart(sum: Sum, before: Sum | undefined, after: Sum | undefined, text: string): boolean {
  const areOne = (first: Sum | undefined, second: Sum | undefined) => {
    if (!first || !second) return false
    const between = text.slice(first.end, second.start)
    return TIMES.test(between) || (DASH.test(between) && (first.currency !== null || /\d/.test(text[second.start]!)))
  }
  return areOne(before, sum) || areOne(sum, after) || /×[ \0]?$/.test(text.slice(0, sum.start))
}

/** Returns the tokens in groups that only blanks part. */
function runsOf(tokens: Token[], text: string): Token[][] {
  const runs: Token[][] = []
  for (const [index, token] of tokens.entries()) {
    const before = tokens[index - 1]
    const isNext =
      before && before.isNumber !== token.isNumber && /^[ \0]{0,5}$/.test(text.slice(before.end, token.start))
    if (isNext) runs.at(-1)!.push(token)
    else runs.push([token])
  }
  return runs
}

/** A currency belongs to the nearer number. Where both are as near, it stands where the others stand: before, or after. */
function giveCurrencies(run: Token[]) {
  for (const [index, currency] of run.entries()) {
    if (currency.isNumber) continue
    const [left, right] = [run[index - 1], run[index + 1]]
    const nearer = left && right ? currency.start - left.end - (right.start - currency.end) : 0
    if (!left || !right) (left ?? right)?.currencies.push(currency)
    else if (nearer !== 0) (nearer < 0 ? left : right).currencies.push(currency)
    else if (!run[0]!.isNumber) right.currencies.push(currency)
    else if (!run.at(-1)!.isNumber) left.currencies.push(currency)
    else {
      for (const number of [left, right]) {
        number.currencies.push(currency)
        number.isDoubtful = true
      }
    }
  }
}

function sumOf({ start, end, text: number, currencies, isDoubtful }: Token, text: string): Sum {
  const from = Math.min(start, ...currencies.map((each) => each.start))
  const to = Math.max(end, ...currencies.map((each) => each.end))
  const currency = currencyOf(currencies.map((each) => each.text))
  const before = text.slice(Math.max(0, from - 4), from)
  const isNamed = currencies.some((each) => each.start === end)
  const isScaled = !isNamed && SCALED.test(text.slice(end, end + 20))
  const isTail = /\d\0*[.,]?\0*$/.test(text.slice(0, start))
  return {
    amount: isDoubtful || isScaled || isTail ? null : amountOf(number.replaceAll(SEAM, ''), currency),
    currency,
    isLess: /−\s?$|(?:^|[\s(])[-–]$/.test(before) || /^−|^[-–]\d/.test(text.slice(from, start)),
    start: from,
    end: to,
  }
}

/** "$42.00 USD" has two of them. The code says more. */
function currencyOf(names: string[]): string | null {
  const [first, second] = names.map((name) => {
    const plainName = name.replace(/\.$/, '').replace(/^([A-Z]{2}) \$/, '$1$')
    const code = /^[A-Z]{3}(?=\s?\p{Sc})/u.exec(plainName)?.[0]
    return code && CODES.includes(code) ? code : (CODE_OF[plainName] ?? plainName)
  })
  if (!first) return null
  return second && CODES.includes(second) && signOf(second) === first ? second : first
}

function signOf(code: string): string | undefined {
  const format = new Intl.NumberFormat('en', { style: 'currency', currency: code, currencyDisplay: 'narrowSymbol' })
  return format.formatToParts(0).find(({ type }) => type === 'currency')?.value
}

/** Returns null for a number that could mean two things, or isn't written as any language does. */
export function amountOf(number: string, currency: string | null = null): string | null {
  const text = number.replace(/[.,:] ?[-–—]{1,2}$/, '')
  const [, whole = text, mark = '', decimals = ''] = /^(.*)([.,:])(\d+)$/.exec(text) ?? []
  const isMark = mark !== '' && !whole.includes(mark) && isDecimals(decimals, mark, whole, currency)
  if (isMark === null) return null
  const thousands = isMark ? whole : text
  if (!/^(?:\d+|[1-9]\d{0,2}([.,' ])\d{3}(?:\1\d{3})*|[1-9]\d?(?:,\d\d)+,\d{3})$/.test(thousands)) return null
  const digits = thousands.replace(/\D/g, '').replace(/^0+(?=\d)/, '')
  return `${digits}.${(isMark ? decimals : '').padEnd(2, '0')}`
}

/** Whether decimals stand behind the last mark, or null where nobody knows: "1.250" is a thousand and more, or a little more than one. */
function isDecimals(digits: string, mark: string, whole: string, currency: string | null): boolean | null {
  if (mark === ':') return digits.length === 2 ? true : null
  if (digits.length <= 2) return true
  const hasThousands = /\D/.test(whole)
  if (COINS.includes(currency!)) return digits.length > 3 || whole === '0' || hasThousands || null
  if (digits.length > 3) return null
  if (THOUSANDTHS.includes(currency!)) return mark === '.' || hasThousands || null
  return hasThousands || whole === '0' ? null : false
}

/** Returns the currencies that stand in a plain text without a number. */
export function looseCurrencies(text: string): string[] {
  const tokens = [...text.matchAll(TOKEN)]
  const sums = sumsIn(text)
  const isLoose = (at: number) => !sums.some(({ start, end, currency }) => currency !== null && start <= at && at < end)
  const names = tokens
    .filter(({ groups, index }) => !groups?.number && isLoose(index))
    .map(([name]) => currencyOf([name])!)
  return [...new Set(names)]
}

const AMOUNT =
  /\p{Sc}\s?\d|\d\s?\p{Sc}|(?<![\p{L}\d])(?:[A-Z]{3}|kr|Fr|Rs|KSh)\.?\s?\d+[.,]?\d*(?!\w)|\d\s?(?:kr|zł|Kč|Ft|lei|TL|лв|руб|грн|元|円|원|CHF|SEK|NOK|DKK|PLN|CZK|HUF|RON|TRY|INR|CNY|BRL|EUR|USD|GBP)(?!\p{L})/u

/** Whether a text names a sum of money, in whatever currency. What exactly it is, only the page's controller tells. */
export function namesAmount(text: string): boolean {
  return AMOUNT.test(text)
}

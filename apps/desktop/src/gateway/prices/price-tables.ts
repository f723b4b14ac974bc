/**
 * What a token costs at each provider.
 *
 * Rates are whole nano-dollars (billionths of a dollar): the list price in dollars per million tokens, times 1000. A model
 * that isn't here has no price, and an app with a cap in dollars can't call it.
 */

export interface AnthropicRates {
  input: number
  /** What is written to the prompt cache for five minutes, and for an hour. */
  write5m: number
  write1h: number
  /** What is read from the prompt cache. */
  read: number
  output: number
}

/** Some models cost more for long prompts. */
export type AnthropicPrice = AnthropicRates | { tiered: true; low: AnthropicRates; high: AnthropicRates }

export interface OpenAiPrice {
  input: number
  /** What is read from the prompt cache. */
  cached: number
  /** What is written to the prompt cache for half an hour, and for twelve. Models without these charge nothing more for it. */
  write30m?: number
  write12h?: number
  output: number
}

export interface OpenRouterPrice {
  input: number
  /** The most that a token of the prompt can cost: some models charge more for what they write to the prompt cache. */
  inputMax: number
  output: number
  /** Longer prompts, in tokens, have other prices. */
  maxInput: number
}

/** Longer prompts have other prices at OpenAI. */
export const OPENAI_MAX_INPUT = 272_000

/** Up to here, a prompt has the low rates of a tiered price. */
const HAIKU_TIER_INPUT = 100_000

// biome-ignore format: a table reads by its columns
export const ANTHROPIC_PRICES = priceTable<AnthropicPrice>({
  'claude-fable-5-2':  { input:  8000, write5m: 10000, write1h: 16000, read:  200, output: 40000 },
  'claude-fable-5-1':  { input: 10000, write5m: 12500, write1h: 20000, read:  250, output: 50000 },
  'claude-fable-5':    { input: 10000, write5m: 12500, write1h: 20000, read: 1000, output: 50000 },
  'claude-opus-5-5':   { input:  4000, write5m:  5000, write1h:  8000, read:  200, output: 20000 },
  'claude-opus-5':     { input:  5000, write5m:  6250, write1h: 10000, read:  500, output: 25000 },
  'claude-opus-4-8':   { input:  5000, write5m:  6250, write1h: 10000, read:  500, output: 25000 },
  'claude-opus-4-7':   { input:  5000, write5m:  6250, write1h: 10000, read:  500, output: 25000 },
  'claude-opus-4-6':   { input:  5000, write5m:  6250, write1h: 10000, read:  500, output: 25000 },
  'claude-opus-4-5':   { input:  5000, write5m:  6250, write1h: 10000, read:  500, output: 25000 },
  'claude-sonnet-5-5': { input:  2000, write5m:  2500, write1h:  4000, read:  100, output: 10000 },
  'claude-sonnet-5':   { input:  2000, write5m:  2500, write1h:  4000, read:  200, output: 10000 },
  'claude-sonnet-4-6': { input:  3000, write5m:  3750, write1h:  6000, read:  300, output: 15000 },
  'claude-sonnet-4-5': { input:  3000, write5m:  3750, write1h:  6000, read:  300, output: 15000 },
  'claude-haiku-5-5': {
    tiered: true,
    low:                { input:   100, write5m:   125, write1h:   200, read:   10, output:   500 },
    high:               { input:   500, write5m:   625, write1h:  1000, read:   50, output:  2500 },
  },
  'claude-haiku-4-5':  { input:  1000, write5m:  1250, write1h:  2000, read:  100, output:  5000 },
})

// biome-ignore format: a table reads by its columns
export const OPENAI_PRICES = priceTable<OpenAiPrice>({
  'gpt-6.2-astra':     { input:  8000, cached:  400, write30m: 10000, write12h: 20000, output: 40000 },
  'gpt-6.2-sol':       { input:  2000, cached:  100, write30m:  2500, write12h:  5000, output: 10000 },
  'gpt-6-astra':       { input: 10000, cached: 1000, write30m: 12500, write12h: 25000, output: 50000 },
  'gpt-6.1-sol':       { input:  2000, cached:  100, write30m:  2500, write12h:  5000, output: 10000 },
  'gpt-6.1-terra':     { input:  1000, cached:   50, write30m:  1250, write12h:  2500, output:  5000 },
  'gpt-6-luna':        { input:   100, cached:   10, write30m:   125, write12h:   250, output:   500 },
  'gpt-6-sol':         { input:  2000, cached:  200, write30m:  2500, write12h:  5000, output: 10000 },
  'gpt-5.6-sol':       { input:  4000, cached:  400, write30m:  5000, write12h: 10000, output: 20000 },
  'gpt-5.6-terra':     { input:  2000, cached:  200, write30m:  2500, write12h:  5000, output: 12000 },
  'gpt-5.6-luna':      { input:   200, cached:   20, write30m:   250, write12h:   500, output:  1200 },
  'gpt-5.5':           { input:  5000, cached:  500,                                   output: 30000 },
  'gpt-5.4':           { input:  2500, cached:  250,                                   output: 15000 },
  'gpt-5.4-mini':      { input:   750, cached:   75,                                   output:  4500 },
  'gpt-5.4-nano':      { input:   200, cached:   20,                                   output:  1250 },
  'gpt-5.2':           { input:  1750, cached:  175,                                   output: 14000 },
  'gpt-5.1':           { input:  1250, cached:  125,                                   output: 10000 },
  'gpt-5':             { input:  1250, cached:  125,                                   output: 10000 },
  'gpt-5-mini':        { input:   250, cached:   25,                                   output:  2000 },
  'gpt-5-nano':        { input:    50, cached:    5,                                   output:   400 },
  'gpt-4.1':           { input:  2000, cached:  500,                                   output:  8000 },
  'gpt-4.1-mini':      { input:   400, cached:  100,                                   output:  1600 },
  'gpt-4o':            { input:  2500, cached: 1250,                                   output: 10000 },
  'gpt-4o-2024-05-13': { input:  5000, cached: 5000,                                   output: 15000 },
  'gpt-4o-mini':       { input:   150, cached:   75,                                   output:   600 },
  'o3':                { input:  2000, cached:  500,                                   output:  8000 },
  'gpt-5.3-codex':     { input:  1750, cached:  175,                                   output: 14000 },
})

/** Only cloud tickets use these. Where several providers behind OpenRouter serve a model, the dearest counts. */
// biome-ignore format: a table reads by its columns
export const OPENROUTER_PRICES = priceTable<OpenRouterPrice>({
  'anthropic/claude-haiku-4.5':  { input: 1000, inputMax: 2000, output:  5000, maxInput: 200_000 },
  'anthropic/claude-sonnet-4.5': { input: 3000, inputMax: 6000, output: 15000, maxInput: 200_000 },
  'openai/gpt-5-mini':           { input:  250, inputMax:  250, output:  2000, maxInput: 272_000 },
  'openai/gpt-5-nano':           { input:   50, inputMax:   50, output:   400, maxInput: 272_000 },
  'openai/gpt-4o-mini':          { input:  150, inputMax:  150, output:   600, maxInput: 128_000 },
  'deepseek/deepseek-chat-v3.1': { input:  500, inputMax:  500, output:  1500, maxInput: 128_000 },
})

type PriceTable<Price> = Readonly<Record<string, Readonly<Price>>>

/** Makes a table that nobody can change. It has no prototype, so `constructor` is no model. */
function priceTable<Price extends object>(prices: Record<string, Price>): PriceTable<Price> {
  return freezeAll(Object.assign(Object.create(null), prices))
}

function freezeAll<Value extends object>(value: Value): Value {
  for (const part of Object.values(value)) if (typeof part === 'object') freezeAll(part)
  return Object.freeze(value)
}

/** The price of a model by its exact id. A dated snapshot has the price of its model, unless it stands in the table itself. */
export function modelPrice(provider: string, model: unknown): AnthropicPrice | OpenAiPrice | null {
  if (provider === 'anthropic') return anthropicPrice(model)
  if (provider === 'openai') return openaiPrice(model)
  return null
}

export const anthropicPrice = (model: unknown) => findPrice(ANTHROPIC_PRICES, model, /-\d{8}$/)
export const openaiPrice = (model: unknown) => findPrice(OPENAI_PRICES, model, /-\d{4}-\d{2}-\d{2}$/)
export const openrouterPrice = (model: unknown) => findPrice(OPENROUTER_PRICES, model)

function findPrice<Price>(prices: PriceTable<Price>, model: unknown, snapshotDate?: RegExp) {
  if (typeof model !== 'string') return null
  return prices[model] ?? (snapshotDate && prices[model.replace(snapshotDate, '')]) ?? null
}

/** The rates for a prompt of so many tokens, cached ones among them. */
export function anthropicRates(price: AnthropicPrice, promptTokens: number): AnthropicRates {
  if (!('tiered' in price)) return price
  return promptTokens > HAIKU_TIER_INPUT ? price.high : price.low
}

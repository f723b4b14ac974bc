import type { ServerResponse } from 'node:http'
import { answerAsProvider, type ProviderRequest } from './provider-answers.ts'

/** In dollars for a million tokens, from the providers' published lists. `write` is for what is written to the prompt cache. */
// biome-ignore format: a table reads by its columns
const PRICES: Record<string, { input: number; write?: number; writeLonger?: number; output: number }> = {
  'gpt-5':             { input: 1.25,                           output: 10 },
  'gpt-4o-2024-05-13': { input: 5,                              output: 15 },
  'gpt-5.6-sol':       { input: 4, write:  5, writeLonger: 10,  output: 20 },
  'gpt-6.2-astra':     { input: 8, write: 10, writeLonger: 20,  output: 40 },
  'claude-opus-5':     { input: 5, write: 10,                   output: 25 },
}

/** What is in the account's settings, or in its store. */
interface Account {
  tier?: 'priority'
  region?: string
  /** How many tokens each answer counts beyond those of the request. */
  storedTokens?: number
}

/**
 * A provider that charges all it can for a call, and reports what it has counted: each byte is a token, it has added much to
 * the prompt and written all of it to its cache, and the model writes to its limit.
 */
export function aDearProvider({ tier, region, storedTokens = 0 }: Account = {}) {
  const charged = { dollars: 0, most: 0, calls: 0 }

  function answer(request: ProviderRequest, response: ServerResponse) {
    const { model, ...asked } = JSON.parse(request.body)
    const price = PRICES[model]!
    const input = request.body.length + 15_000 + storedTokens
    const output = asked.max_tokens ?? asked.max_output_tokens
    const write = (/"(12h|1h)"/.test(request.body) && price.writeLonger) || price.write
    const isLong = model.startsWith('gpt') && input > 272_000
    const listed = input * (write ?? price.input) * (isLong ? 2 : 1) + output * price.output * (isLong ? 1.5 : 1)
    const dollars = (listed / 1e6) * (tier ? 2.5 : 1) * (region ? 1.1 : 1)
    charged.dollars += dollars
    charged.most = Math.max(charged.most, dollars)
    charged.calls++
    const tokens = { input, cached: 0, written: write ? input : 0, output }
    return answerAsProvider(request, response, { tokens, ...(tier && { tier }), ...(region && { region }) })
  }
  return { answer, charged }
}

/**
 * The AI providers whose keys AI apps may use through the desktop app. A key goes nowhere but to its provider's address, and
 * an item of the vault counts as a provider's key by the host in that address.
 */
export const AI_PROVIDERS = Object.freeze({
  openai: Object.freeze({ name: 'OpenAI', address: 'https://api.openai.com/v1/' }),
  openrouter: Object.freeze({ name: 'OpenRouter', address: 'https://openrouter.ai/api/v1/' }),
  anthropic: Object.freeze({ name: 'Anthropic', address: 'https://api.anthropic.com/v1/' }),
})

export type AiProviderId = keyof typeof AI_PROVIDERS

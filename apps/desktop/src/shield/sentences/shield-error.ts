/**
 * What the owner is told when Shield can't do something: one plain sentence, never a code, a path or the text of a provider.
 *
 * The screens offer the way out by the words of a sentence, so a new one may need its button there.
 */

/** Its message is for the owner. It has no name of its own, which would stand before the sentence on its way to the page. */
class ShieldError extends Error {}

/** Refuses by throwing. */
export function refuse(sentence: string): never {
  // The return type never lets TypeScript narrow after a call: past a failed check that refuses,
  // the value has its checked type, and a catch block that ends in a refusal needs no return.
  throw refusal(sentence)
}

/** Makes a refusal for somebody else to throw. */
export function refusal(sentence: string): ShieldError {
  return new ShieldError(sentence)
}

/** Returns the sentence of a refusal. Any other failure has none of its own. */
export function sentenceIn(error: unknown): string | null {
  // Goes by the class and not by the message, so a foreign error gives null even if its text reads
  // like a sentence.
  return error instanceof ShieldError ? error.message : null
}

/**
 * These four are shared by several codes, or kept beside them, so that failures which mean the
 * same to the owner also read the same.
 */
const USAGE_RECORD = "Shield's usage record isn't available. Restart Tavra."
const APP_CHANGED = "That app's settings changed while Shield was writing. Try again."
const INVALID_SETTINGS = "Those settings aren't valid."
const NO_RELAY = "Tavra couldn't reach the relay, so no ticket was made."

/**
 * The keys are codes as failures carry them, in "code" or as their whole message. A code without a
 * row ends in the general sentence of friendly, unless its message starts with "App
 * configuration". Look rows up with Object.hasOwn only, since a plain object also answers to
 * inherited names.
 */
const SENTENCES: Readonly<Record<string, string>> = {
  vault_locked: 'Unlock Tavra first.',
  gateway_session_invalidated: 'Tavra locked while connecting. Unlock and connect again.',
  app_limit: 'Too many apps are connected. Disconnect one first.',
  app_not_owned: "That app isn't connected to this account.",
  invalid_policy: INVALID_SETTINGS,
  expired_policy: INVALID_SETTINGS,
  invalid_connection: "Shield couldn't start its local connection. Restart Tavra and try again.",
  audit_storage_unavailable: "Shield's call log isn't available. Restart Tavra.",

  storage_lock_unsupported: "Shield doesn't work on this system yet.",
  storage_lock_timeout: "Another program is using Shield's records. Restart Tavra.",
  storage_lock_failed: "Shield's folder can't be used. Check that the disk takes files that only you can open.",
  ENOSPC: "This computer's disk is full, so Shield couldn't save that. Free some space first.",

  invalid_cap: "That daily cap isn't valid.",
  spend_cap_not_supported: USAGE_RECORD,
  budget_storage_unavailable: USAGE_RECORD,
  invalid_budget_storage: USAGE_RECORD,
  budget_kind_change_today: 'You can switch this app back to a request cap tomorrow.',
  spend_cap_reached: 'This app reached its daily spending cap.',
  spend_unpriced: "Tavra can't price this request yet, so it was stopped to keep your cap safe.",
  spend_needs_output_limit: "The app didn't say how long a reply it wants, so Tavra can't cap its cost.",

  app_not_supported: "Shield can't connect that app yet.",
  app_config_directory_missing: "That app hasn't been run on this PC yet, so there's no settings folder to write to.",
  native_private_config_backend_required: "Shield can't safely edit app settings on this system yet.",
  config_parse_failed:
    "That app's settings file couldn't be read, so nothing was changed. Check you can open it in a text editor, then try again.",
  config_changed: APP_CHANGED,
  config_directory_changed: APP_CHANGED,
  unsafe_config_file:
    "That app's settings file is a shortcut or link, so nothing was changed. Replace it with a normal file, then try again.",
  unsafe_config_directory:
    "That app's settings folder is a shortcut or link, or isn't owned by you, so nothing was changed. Make it a normal folder you own, then try again.",
  config_outside_root:
    "That app's settings folder points outside your home folder, so nothing was changed. Make it a normal folder inside your home folder, then try again.",
  config_redirected:
    "That app's settings folder is a shortcut or link, so nothing was changed. Make it a normal folder you own, then try again.",
  private_config_directory_required:
    "Other accounts on this PC can open that app's settings folder, so nothing was changed. Make it private to your account, then try again.",
  orvane_code_config_conflict:
    "There's already a file called tavra-gateway.json in your .config/orvane-code folder that Tavra didn't write. Rename or remove it, then connect again.",
  codex_profile_conflict:
    "There's already a file called tavra.config.toml in your .codex folder that Tavra didn't write. Rename or remove it, then connect again.",
  // OpenCode reads both files. A renamed block would lose the addresses in it.
  opencode_schema_mismatch:
    'Your ~/.config/opencode/opencode.json uses the old "provider" block. Rename that file to opencode.jsonc, then connect again.',
  opencode_provider_override_requires_review:
    'Your OpenCode settings lead this provider somewhere else. Remove its address, key, headers or package from them, then connect again.',
  codex_requires_openai_responses: 'Codex can only use OpenAI here.',
  codex_legacy_config:
    "Your Codex config.toml still has Shield's old local gateway block. Open ~/.codex/config.toml, delete everything from # BEGIN TAVRA LOCAL GATEWAY through # END TAVRA LOCAL GATEWAY, save it, then check again.",

  cloud_tickets_off: "Cloud tickets aren't switched on.",
  relay_not_configured: "Cloud tickets don't have a relay set up yet.",
  relay_unreachable: NO_RELAY,
  relay_offline: NO_RELAY,
  relay_refused: 'The relay refused this PC, so no ticket was made.',
  stop_epoch_unavailable: "Tavra couldn't check the Stop all switch, so no ticket was made.",
  ticket_limit: 'Too many cloud tickets are live. Revoke one first.',
  model_unpriced: "Tavra can't price one of those models, so it can't go on a ticket.",
  expiry_too_long: 'A cloud ticket can last up to 30 days.',
  paid_defaults_unconfirmed: 'Confirm that your OpenRouter account has no paid defaults switched on.',
  openrouter_key_unreadable: "Tavra couldn't read that OpenRouter key's limit, so no ticket was made.",
  openrouter_key_limit_missing:
    "That OpenRouter key has no credit limit. Use a dedicated key with a limit at or below the ticket's total.",
  openrouter_key_limit_too_high:
    "That OpenRouter key's limit is higher than the ticket's total limit. Lower it in OpenRouter, or raise the ticket's total.",
  openrouter_key_resets: "That OpenRouter key's limit refills. Use a key whose limit never resets.",
  openrouter_key_byok_unlimited:
    "That OpenRouter key doesn't count its own-provider-key spend against its limit. Switch that on in OpenRouter.",
  openrouter_key_in_use:
    "A live cloud ticket uses that OpenRouter key, and each needs its own. Revoke that ticket, or choose another key in Shield's Keys.",
  copy_unavailable: "Tavra couldn't copy the ticket, so none was made.",

  browser_off: "The Tavra browser isn't switched on.",
  too_many_sessions: 'Too many browser sessions are running. End one first.',
  session_exists: 'That grant already has a browser session.',
  limit_reached: 'That grant has no uses left.',
  grant_expired: 'That grant has expired.',
  browser_unavailable: "Tavra couldn't start its browser.",
}

/** Puts any failure into a sentence for the owner. Nothing else of it is kept but two line numbers. */
export function friendly(error: unknown): ShieldError {
  // A refusal has its sentence already and comes back as the same object, so a failure may pass
  // through here twice. Without this line it would lose its words, as its message is no key of the
  // table.
  if (error instanceof ShieldError) return error
  // Anything can be thrown. Object() turns null and undefined into an empty object, so that taking
  // the fields apart doesn't throw in turn, and the failure ends in the general sentence.
  const { code, message, lines } = Object(error) as Record<'code' | 'message' | 'lines', unknown>
  const text = typeof message === 'string' ? message : ''
  // A code wins over the message. Only when the code isn't a string is the message tried as one:
  // new Error('vault_locked') finds its row that way, while a full disk is found by ENOSPC
  // whatever its message says.
  const name = typeof code === 'string' ? code : text
  if (name === 'codex_legacy_config' && areLines(lines)) {
    return refusal(
      `Your Codex config.toml still has Shield's old local gateway block. Delete lines ${lines.join('–')} of ~/.codex/config.toml (from # BEGIN TAVRA LOCAL GATEWAY to # END TAVRA LOCAL GATEWAY), save it, then check again.`,
    )
  }
  // A code such as "constructor" exists on every plain object, and reading it directly would give
  // a function instead of a sentence. The exclamation mark is needed because hasOwn tells
  // TypeScript nothing about the row.
  if (Object.hasOwn(SENTENCES, name)) return refusal(SENTENCES[name]!)
  // Looks at the message even when there is a code, and only after the table, so a code with a row
  // keeps its more exact sentence. The code codex_provider_conflict has no row and gets here by
  // its text. The message itself is replaced, whatever follows its first words.
  if (text.startsWith('App configuration')) {
    return refusal('App configuration was not saved. The new connection has been revoked. Try again, or restart Tavra.')
  }
  // The text of the failure is dropped on purpose, since it may hold a path or a secret. "Vault
  // session changed." ends here.
  return refusal("Shield couldn't do that.")
}

/** Whether there is a sentence for the code of a failure. */
export function hasSentence(error: unknown): boolean {
  // Narrower than friendly: a code that stands only in the message doesn't count, and neither does
  // a refusal, which has no code. Null, or a value without a code, is looked up as "undefined",
  // which has no row. That is why unusableRecord can pass in the rows of a successful read and get
  // false.
  return Object.hasOwn(SENTENCES, String(Object(error).code))
}

function areLines(value: unknown): value is number[] {
  // The numbers go into a sentence for the owner, and the failure they come from is of unknown
  // shape. So exactly two whole numbers from 1 up are let through, and no strings.
  return Array.isArray(value) && value.length === 2 && value.every((line) => Number.isSafeInteger(line) && line >= 1)
}

/**
 * With never[] as input, methods with any parameters fit this type; unknown[] would turn away
 * those that ask for something narrower.
 */
type Methods = Record<string, (...input: never[]) => Promise<unknown>>

/** Whatever fails in these methods, the page gets a sentence for the owner. */
export function tellingSentences<Offered extends Methods>(methods: Offered): Offered {
  // Each method is called on its own, without its object, so it must not rely on "this". Methods
  // that work through a closure, like setProviderKey, are fine.
  const telling = Object.entries(methods).map(([name, method]) => [
    name,
    async (...input: never[]) => {
      try {
        // The await matters: a promise returned without it would reject after this block was left,
        // and the raw failure would reach the page.
        return await method(...input)
      } catch (error) {
        throw friendly(error)
      }
    },
  ])
  // Object.fromEntries gives a loose type here, so TypeScript doesn't check that the result still
  // matches Offered. That holds because the names are kept and the wrappers pass on input and
  // result unchanged.
  return Object.fromEntries(telling)
}

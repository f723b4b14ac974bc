/**
 * What a conversation may hold for its length to tell the most that it can cost.
 *
 * Providers charge pictures by their dimensions, and sound, files, stored items and tools of their own by other measures. New
 * ones come with every version of their libraries. So each provider has tables of what is charged as the text that it is in
 * the request. Anything else can cost more than its length tells.
 *
 * An app sends the model's answers back as its library has handed them out, with fields that the library or the provider has
 * added for the app. So in an answer, a field of any name may hold parts, as long as they are of a known type.
 */

export interface KnownParts {
  /** The types of parts that cost no more than their text. */
  types: ReadonlySet<unknown>
  /** The fields that hold such parts. Whatever is a plain value may stand in any field. */
  fields: ReadonlySet<string>
  /** The types of parts that are answers of the model, beside its messages. */
  answers?: ReadonlySet<unknown>
  /** The fields that hold data of the app or of the model, which may look like anything. */
  data?: ReadonlySet<string>
}

const NONE: ReadonlySet<unknown> = new Set()

/** What the libraries have read out of an answer of the model. */
const READ_BY_LIBRARY = new Set(['parsed', 'parsed_arguments', 'parsed_output'])

/** Whatever the type of a part, these lead to something that isn't in the request. */
const OUT_OF_BAND_KEYS = new Set([
  'file_id',
  'file_url',
  'file_data',
  'image_url',
  'input_image',
  'audio',
  'input_audio',
  'video',
  'video_url',
])

/** What is nested deeper isn't looked at, and counts as something else than text. */
const MAX_LEVELS = 64

/**
 * Whether a value holds anything that isn't known to be text. The window waits meanwhile, and a request has up to half a
 * million values. So the loops make no objects: with `Object.keys` and iterators, it takes longer to collect the garbage than
 * to look.
 */
export function holdsOther(value: unknown, known: KnownParts, level = 1, isInAnswer = false): boolean {
  if (typeof value !== 'object' || value === null) return false
  if (level > MAX_LEVELS) return true
  if (Array.isArray(value)) {
    for (let i = 0; i < value.length; i++) if (holdsOther(value[i], known, level + 1, isInAnswer)) return true
    return false
  }

  const { types, fields, answers = NONE, data = NONE } = known
  const part = value as Record<string, unknown>
  const isAnswer = isInAnswer || part.role === 'assistant' || answers.has(part.type)
  for (const name in part) {
    const field = part[name]
    if (name === 'type' && !types.has(field)) return true
    if (field === null) continue
    if (OUT_OF_BAND_KEYS.has(name)) return true
    if (typeof field !== 'object' || READ_BY_LIBRARY.has(name) || data.has(name)) continue
    if (!isAnswer && !fields.has(name)) return true
    if (holdsOther(field, known, level + 1, isAnswer)) return true
  }
  return false
}

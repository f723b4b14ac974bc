/**
 * What a conversation may hold for its length to tell the most that it can cost.
 *
 * Providers charge pictures by their dimensions, and sound, files, stored items and tools of their own by other measures. New
 * ones come with every version of their libraries. So each provider has a table of the types that are charged as the text that
 * they are in the request. Anything else can cost more than its length tells.
 */

export type TextTypes = ReadonlySet<unknown>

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
export function holdsOther(value: unknown, textTypes: TextTypes, level = 1): boolean {
  if (typeof value !== 'object' || value === null) return false
  if (level > MAX_LEVELS) return true
  if (Array.isArray(value)) {
    for (let i = 0; i < value.length; i++) if (holdsOther(value[i], textTypes, level + 1)) return true
    return false
  }

  const fields = value as Record<string, unknown>
  for (const name in fields) {
    const field = fields[name]
    if (name === 'type' && !textTypes.has(field)) return true
    if (field === null) continue
    if (OUT_OF_BAND_KEYS.has(name) || (name === 'source' && typeof field === 'object')) return true
    // The arguments of a tool call are text that the model has written, whatever their names.
    if (name === 'input' && fields.type === 'tool_use') continue
    if (holdsOther(field, textTypes, level + 1)) return true
  }
  return false
}

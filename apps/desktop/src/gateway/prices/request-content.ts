/**
 * What of a request isn't charged by its text.
 *
 * Providers charge pictures by their dimensions, and sound, files and items that they have stored by measures of their own. A
 * request that holds one of them can cost more than its length tells.
 */

const OUT_OF_BAND_TYPE = /image|audio|video|document|file|container_upload|item_reference/i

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

const TEXT_TYPES: readonly unknown[] = ['text', 'function']

/** What is nested deeper isn't looked at, and counts as something else than text. */
const MAX_LEVELS = 64

/** Whether a value holds anything that is known to be charged in another way. */
export function outOfBand(value: unknown): boolean {
  return holdsOther(value, (type) => typeof type === 'string' && OUT_OF_BAND_TYPE.test(type))
}

/** Whether a value holds anything that isn't known to be text. */
export function nonText(value: unknown): boolean {
  return holdsOther(value, (type) => !TEXT_TYPES.includes(type))
}

/**
 * Looks for the first thing that isn't text. The window waits meanwhile, and a request has up to half a million values. So the
 * loops make no objects: with `Object.keys` and iterators, it takes longer to collect the garbage than to look.
 */
function holdsOther(value: unknown, isOtherType: (type: unknown) => boolean, level = 1): boolean {
  if (typeof value !== 'object' || value === null) return false
  if (level > MAX_LEVELS) return true
  if (Array.isArray(value)) {
    for (let i = 0; i < value.length; i++) if (holdsOther(value[i], isOtherType, level + 1)) return true
    return false
  }

  const fields = value as Record<string, unknown>
  for (const name in fields) {
    const field = fields[name]
    if (name === 'type' && isOtherType(field)) return true
    if (field === null) continue
    if (OUT_OF_BAND_KEYS.has(name) || (name === 'source' && typeof field === 'object')) return true
    // The arguments of a tool call are text that the model has written, whatever their names.
    if (name === 'input' && fields.type === 'tool_use') continue
    if (holdsOther(field, isOtherType, level + 1)) return true
  }
  return false
}

/** Changes one value in a JSON text, and leaves every other character as it is. */

interface JsonObject {
  members: JsonMember[]
  /** Where its closing brace stands. */
  end: number
}

interface JsonMember {
  key: string
  /** Where its value begins, right behind the colon, and where it ends. */
  start: number
  end: number
}

/** Texts, and single characters of everything else. */
const TOKENS = /"(?:[^"\\]|\\.)*"|[^\s"]/g

/**
 * Sets the value of `key` in the object that `parents` lead to. A new key comes last. The text must be JSON, and every
 * parent an object in it.
 */
export function withJsonValue(json: string, parents: readonly string[], key: string, value: unknown): string {
  let object = readObject(json, 0)
  for (const parent of parents) object = readObject(json, memberOf(object, parent)!.start)

  const indent = /\n([ \t]+)"/.exec(json)?.[1] ?? '  '
  const lineEnd = json.includes('\r\n') ? '\r\n' : '\n'
  const closingLine = lineEnd + indent.repeat(parents.length)
  const newLine = closingLine + indent
  const written = ` ${JSON.stringify(value, null, indent).replaceAll('\n', newLine)}`

  const member = memberOf(object, key)
  if (member) return json.slice(0, member.start) + written + json.slice(member.end)
  const added = `${newLine}${JSON.stringify(key)}:${written}`
  const last = object.members.at(-1)
  if (last) return `${json.slice(0, last.end)},${added}${json.slice(last.end)}`
  return json.slice(0, object.end).trimEnd() + added + closingLine + json.slice(object.end)
}

function memberOf({ members }: JsonObject, key: string): JsonMember | undefined {
  const [member, another] = members.filter((found) => found.key === key)
  // Programs differ in which of the two they read.
  if (another) throw new Error(`The file has "${key}" twice`)
  return member
}

/** Reads the object that is the next value after `from`. */
function readObject(json: string, from: number): JsonObject {
  const members: JsonMember[] = []
  let depth = 0
  let last = { token: '', start: from, end: from }
  for (const { 0: token, index } of json.slice(from).matchAll(TOKENS)) {
    const start = from + index
    const isClosing = token === '}' || token === ']'
    if (depth === 1 && token === ':') members.push({ key: JSON.parse(last.token), start: start + 1, end: start + 1 })
    const member = members.at(-1)
    if (depth === 1 && member && (isClosing || token === ',')) member.end = last.end
    if (token === '{' || token === '[') depth++
    if (isClosing) depth--
    last = { token, start, end: start + token.length }
    if (depth === 0) break
  }
  return { members, end: last.start }
}

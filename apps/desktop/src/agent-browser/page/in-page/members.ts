/**
 * Reads what a page can't forge.
 *
 * The document itself can deceive. The fields of a form, and some elements of a document, stand in the place of members
 * with the same name. So members are read by `read` and `call` wherever an element may be a form.
 */
import type { Element } from './page-types.ts'

type Method = (...args: never[]) => unknown
type ArgumentsOf<Member> = NonNullable<Member> extends (...args: infer Arguments) => unknown ? Arguments : never
type ResultOf<Member> = NonNullable<Member> extends (...args: never[]) => infer Result ? Result : never

/** Reads a member as the browser defines it, whatever the page has put in its place. */
export function read<Node extends object, Name extends keyof Node>(node: Node, name: Name): Node[Name] {
  return Reflect.get(Object.getPrototypeOf(node), name, node)
}

export function call<Node extends object, Name extends keyof Node>(
  node: Node,
  name: Name,
  ...args: ArgumentsOf<Node[Name]>
) {
  return Reflect.apply(read(node, name) as Method, node, args) as ResultOf<Node[Name]>
}

export const attribute = (element: Element, name: string) => call(element, 'getAttribute', name) ?? ''
export const lower = (element: Element, name: string) => attribute(element, name).toLowerCase()
export const namesOf = (element: Element) => `${attribute(element, 'name')} ${attribute(element, 'id')}`
export const tagOf = (element: Element) => read(element, 'tagName').toLowerCase()
export const isTag = (element: Element, ...tags: string[]) => tags.includes(tagOf(element))

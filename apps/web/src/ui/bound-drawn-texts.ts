import { drawnText } from '@orvane-tavra/web-core'

/** The attributes whose text is shown or read out. */
const READ_OUT = ['title', 'aria-label', 'aria-description', 'alt', 'placeholder', 'label']

/**
 * Bounds every text on its way into the page, so that no screen can forget it.
 *
 * Whatever draws, draws by these four. Only what people type takes another way: `TextInput` bounds that. A screen that
 * shows a longer text in full draws it in pieces, with `LongText`.
 */
export function boundDrawnTexts(): void {
  const { createTextNode } = Document.prototype
  Document.prototype.createTextNode = function (text) {
    return createTextNode.call(this, drawable(text))
  }
  const { setAttribute } = Element.prototype
  Element.prototype.setAttribute = function (name, value) {
    setAttribute.call(this, name, READ_OUT.includes(name) ? drawable(value) : value)
  }
  for (const name of ['textContent', 'nodeValue'] as const) {
    const { get, set } = Object.getOwnPropertyDescriptor(Node.prototype, name)!
    Object.defineProperty(Node.prototype, name, {
      configurable: true,
      enumerable: true,
      get,
      set(text: unknown) {
        // Only a server for development writes styles like this.
        set!.call(this, this instanceof HTMLStyleElement ? text : drawable(text))
      },
    })
  }
}

/** Callers also hand over numbers and null, which the browser turns into texts by its own rules. */
const drawable = <Value>(value: Value) => (typeof value === 'string' ? (drawnText(value) as Value & string) : value)

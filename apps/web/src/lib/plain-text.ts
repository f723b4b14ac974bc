import { drawnName, drawnText } from '@orvane-tavra/web-core'

/** Control characters, and those that turn the direction of writing: with them a text can look like another one. */
const UNSEEN = /[\p{Cc}\u061c\u200e\u200f\u2028-\u202e\u2066-\u2069]+/gu

/** Returns a stranger's text with every character gone that would change how the words around it are read. */
export const plainText = (text: string): string => drawnText(text.replace(UNSEEN, ' ').replace(/\s+/g, ' ').trim())

/** Puts a name between quotation marks. It has none of the same kind itself, so it can't end them and go on in our words. */
export const inQuotes = (name: string): string => `“${drawnName(name).replace(/[“”„‟❝❞❠〝〞〟]/g, '"')}”`

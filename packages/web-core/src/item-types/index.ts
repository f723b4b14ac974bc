/** What the items of a vault hold, and the small rules that every front end shares about them. */
export * from './addresses.ts'
export * from './card.ts'
export * from './collections.ts'
export * from './drawn-text.ts'
export * from './item-payload.ts'
export * from './types.ts'
export * from './values.ts'

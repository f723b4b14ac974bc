/** No write is lost without the person knowing, and no stale data is trusted without a warning. */
export * from './conflict-copy.ts'
export * from './item-keys.ts'
export * from './revision-conflict.ts'
export * from './save-keeping-both.ts'
export * from './watermark.ts'

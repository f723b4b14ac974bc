export * from './passport-rows.ts'
export * from './passport-rule.ts'
export * from './row-changes.ts'

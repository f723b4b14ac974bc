/** What the owner's pages about agents work out from the records that they read. */
export * from './access-preview.ts'
export * from './agent-runs.ts'
export * from './audit-csv.ts'
export * from './item-names.ts'
export * from './passport-editing.ts'
export * from './spend-entries.ts'
export * from './stop-all-agents.ts'
export * from './use-results.ts'

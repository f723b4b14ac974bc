export * from './client.ts'
export * from './sync-state.ts'

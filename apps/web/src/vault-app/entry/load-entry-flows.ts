export type EntryFlows = typeof import('./entry-flows.ts')

/** The page fetches them while the person types. */
export const loadEntryFlows = (): Promise<EntryFlows> => import('./entry-flows.ts')

/** Small private ledgers, each a file that holds an array of rows and survives a crash at any moment. */
export { osExclusiveLock } from './exclusive-lock.ts'
export { LedgerError } from './ledger-error.ts'
export { createLedgerWriter, type LedgerWriter, type LedgerWriterOptions } from './ledger-writer.ts'
export { createDurableRowsStore, type RowsStore, type RowsStoreOptions, type Transact } from './rows-store.ts'
export { createTurns } from './turns.ts'

/** Small private ledgers, each a file that holds an array of rows. */
export type Rows = readonly unknown[]

/** The records that clients and the server both handle. Types only: nothing here runs. */
export type * from './agents.ts'
export type * from './credential-challenge.ts'
export type * from './envelope.ts'
export type * from './machines.ts'
export type * from './sharing.ts'
export type * from './site-evidence.ts'
export type * from './sync.ts'
export type * from './vault.ts'

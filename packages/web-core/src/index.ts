export * from './crypto.ts'

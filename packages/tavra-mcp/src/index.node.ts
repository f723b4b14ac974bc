export * from './index.ts'
export * from './transports/index.node.ts'

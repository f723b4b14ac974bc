/** Machines that use an API secret of their owner while nobody is there. */
export { createMachineEnvelope } from './machine-envelope.ts'
export { machinePublicKeyRecord, verifyMachinePublicKeyRecord } from './public-key-record.ts'

/** Machines that use an API secret of their owner while nobody is there. */
export { createMachineEnvelope } from './machine-envelope.ts'
export {
  type MachinePublicKeyRecord,
  machinePublicKeyRecord,
  verifyMachinePublicKeyRecord,
} from './public-key-record.ts'

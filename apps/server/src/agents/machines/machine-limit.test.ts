/*
 * Checks that an account filled to MAX_MACHINES refuses another machine, and that a revoked
 * machine gives up its place once the steps of makeRoom have run. Each test starts from a new
 * setup, and the bulk rows go straight into the tables.
 */
import { beforeEach, expect, it } from 'vitest'
import { StorageLimitError } from '../../lib/refusals.ts'
import { finish } from '../../lib/steps.ts'
import { ADA } from '../uses/test/ada-with-agents.ts'
import { MAX_MACHINES } from './machine-limit.ts'
import { adaWithMachines } from './test/ada-with-machines.ts'

let ada: ReturnType<typeof adaWithMachines>
beforeEach(() => {
  ada = adaWithMachines()
})

/** Adds machines until the account has as many as it can have. */
function fill() {
  const left = MAX_MACHINES - ada.machines.list(ADA).length
  const insert = ada.store.db.prepare("INSERT INTO v1_machines VALUES (?, 'ada', 'build', '', '{}', 0, NULL, 0)")
  for (let n = 0; n < left; n++) insert.run(`machine-${n}`)
}

const isThere = (machineUid: string) => ada.machines.list(ADA).some((machine) => machine.machineUid === machineUid)

it('refuses another machine until one is revoked', () => {
  const { machineUid } = ada.aMachine()
  fill()
  expect(() => ada.aMachine()).toThrow(
    new StorageLimitError('You have 3,000 machines, the most that is possible. Revoke some first.'),
  )
  ada.machines.revoke(ADA, machineUid)
  // makeRoom is a generator: calling it deletes nothing until its steps are run.
  finish(ada.machines.makeRoom(ADA))
  ada.aMachine()
  expect(isThere(machineUid)).toBe(false)
  expect(ada.machines.list(ADA)).toHaveLength(MAX_MACHINES)
})

it('forgets a revoked machine with thousands of uses in steps', () => {
  const { machineUid } = ada.aGrantedMachine()
  const insert = ada.store.db.prepare("INSERT INTO v1_machine_uses VALUES (?, ?, 'login-1', 'run-1', 0, NULL, NULL)")
  for (let n = 0; n < 1200; n++) insert.run(`use-${n}`, machineUid)
  fill()
  ada.machines.revoke(ADA, machineUid)
  // A step deletes at most 500 rows: 500 uses, 500 uses, then the last 200 with the grant, which
  // leaves enough of the 500 to delete the machine too. The count is then 2,999, so the loop ends.
  expect([...ada.machines.makeRoom(ADA)]).toHaveLength(3)
  expect(isThere(machineUid)).toBe(false)
})

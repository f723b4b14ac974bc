/** The routes by which an owner manages machines, and the two that machines have: to use a secret, and to report it. */
import { json } from '../../http/answers.ts'
import { type ApiRoute, type CallerRequest, sessionOf } from '../../http/api-request.ts'
import { readJson } from '../../http/bodies.ts'
import { MACHINE_ONLY, USER_ONLY, wrongCaller } from '../../http/callers.ts'
import { inTurns } from '../../http/in-turns.ts'
import { recordsInPieces } from '../../http/json-in-pieces.ts'
import { route } from '../../http/routes.ts'
import type { Machines } from './machines.ts'

interface MachineServices {
  machines: Machines
}

type MachineRequest = CallerRequest & MachineServices

// biome-ignore format: a table reads by its columns
export const machineRoutes: readonly ApiRoute<MachineServices>[] = [
  route('POST',   '/api/machine/v1/use',                                        MACHINE_ONLY, useSecret),
  route('POST',   '/api/machine/v1/use/:handle([A-Za-z0-9_-]{43})/result',      MACHINE_ONLY, reportResult),
  route('GET',    '/api/machines',                                              USER_ONLY,    listMachines),
  route('POST',   '/api/machines',                                              USER_ONLY,    enrolMachine),
  route('POST',   '/api/machines/:id/revoke',                                   USER_ONLY,    revokeMachine),
  route('POST',   '/api/machines/:id/reenrol',                                  USER_ONLY,    reenrolMachine),
  route('PUT',    '/api/machines/:id/grants/:id',                               USER_ONLY,    grantItem),
  route('DELETE', '/api/machines/:id/grants/:id',                               USER_ONLY,    deleteGrant),
]

/** A body can take minutes to arrive. The token is checked again in the transaction of the use. */
async function useSecret({ request, principal, machines }: MachineRequest) {
  const body = await readJson(request)
  if (principal.kind !== 'machine') throw wrongCaller()
  return json(200, machines.use(principal, body))
}

/** A machine that is revoked while the body arrives may still report: it has had the secret. */
async function reportResult({ request, principal, machines }: MachineRequest, handle: string) {
  const body = await readJson(request)
  if (principal.kind !== 'machine') throw wrongCaller()
  return json(201, { receipt: machines.result(principal, handle, body) })
}

function listMachines({ principal, machines }: MachineRequest) {
  return recordsInPieces({}, machines.views({ accountId: principal.userId }))
}

async function enrolMachine(asked: MachineRequest) {
  const body = await readJson(asked.request)
  await inTurns(asked.request, asked.machines.makeRoom(sessionOf(asked)))
  return json(201, asked.machines.create(sessionOf(asked), body))
}

function revokeMachine(asked: MachineRequest, machineUid: string) {
  return json(200, asked.machines.revoke(sessionOf(asked), machineUid))
}

async function reenrolMachine(asked: MachineRequest, machineUid: string) {
  const body = await readJson(asked.request)
  await inTurns(asked.request, asked.machines.makeRoom(sessionOf(asked)))
  return json(201, asked.machines.reenrol(sessionOf(asked), machineUid, body))
}

async function grantItem(asked: MachineRequest, machineUid: string, itemId: string) {
  const body = await readJson(asked.request)
  return json(200, asked.machines.grant(sessionOf(asked), machineUid, itemId, body))
}

function deleteGrant(asked: MachineRequest, machineUid: string, itemId: string) {
  return json(200, asked.machines.deleteGrant(sessionOf(asked), machineUid, itemId))
}

/**
 * The schemas with which a page describes what its tools take and return.
 *
 * A page can hand over anything under that name: values without end, getters, objects with a life of their own. The walk
 * copies plain data only, runs no code of the page, and ends as soon as a limit is passed.
 */

import { isPlainObject } from '@orvane-tavra/agent-broker'
import { invalidResult } from './invalid-result.ts'
import { jsonBytes } from './json-bytes.ts'

export type Json = null | boolean | number | string | Json[] | JsonObject
export interface JsonObject {
  [member: string]: Json
}

const MAX_BYTES = 12_288
const MAX_VALUES = 4_096
const MAX_DEPTH = 20
const MAX_MEMBERS = 256
const MAX_TEXT = 2_000
const MAX_PARAMETER_DESCRIPTION = 150

/** The first three reach the prototypes of objects. The last lets whoever reads the schema fetch another one. */
const UNSAFE_KEYS = ['__proto__', 'prototype', 'constructor', '$ref']

/** Returns a copy with sorted members, or null where there is no schema. */
export function safeWebMcpSchema(given: unknown): JsonObject | null {
  if (given === null) return null
  const schema = copyOf(given, 0, { values: 0 })
  if (!isPlainObject(schema) || schema.type !== 'object')
    throw invalidResult('WebMCP tool schema must be an object schema')
  if (jsonBytes(schema) > MAX_BYTES) throw invalidResult('WebMCP tool schema exceeds limits')
  return schema
}

/** How many values of the schema the walk has come to. */
interface Seen {
  values: number
}

function copyOf(value: unknown, depth: number, seen: Seen): Json {
  seen.values += 1
  if (seen.values > MAX_VALUES || depth > MAX_DEPTH) throw invalidResult('WebMCP schema exceeds limits')

  if (value === null || typeof value === 'boolean') return value
  if (typeof value === 'string') {
    if (value.length > MAX_TEXT) throw invalidResult('WebMCP schema string exceeds limits')
    return value
  }
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) throw invalidResult('WebMCP schema contains a non-finite number')
    return value
  }
  if (Array.isArray(value)) return copyOfList(value, depth, seen)
  return copyOfObject(value, depth, seen)
}

function copyOfList(list: unknown[], depth: number, seen: Seen): Json[] {
  const refusal = 'WebMCP schema array is sparse or decorated'
  // A plain list owns its elements and its length, and nothing else.
  if (list.length > MAX_MEMBERS || Reflect.ownKeys(list).length !== list.length + 1) throw invalidResult(refusal)
  return Array.from({ length: list.length }, (_, index) => {
    const element = Object.getOwnPropertyDescriptor(list, index)
    if (!element || !('value' in element)) throw invalidResult(refusal)
    return copyOf(element.value, depth + 1, seen)
  })
}

function copyOfObject(value: unknown, depth: number, seen: Seen): JsonObject {
  if (!isPlainObject(value) || ![Object.prototype, null].includes(Object.getPrototypeOf(value))) {
    throw invalidResult('WebMCP schema must contain plain JSON values')
  }
  const names = Object.keys(value)
  // Members that are hidden or keyed by a symbol have no place among the names.
  if (names.length > MAX_MEMBERS || Reflect.ownKeys(value).length !== names.length) {
    throw invalidResult('WebMCP schema object contains unsupported properties')
  }
  const members = names.sort().map((name) => {
    if (UNSAFE_KEYS.includes(name)) throw invalidResult('WebMCP schema contains an unsafe key')
    const member = Object.getOwnPropertyDescriptor(value, name)!
    if (!('value' in member)) throw invalidResult('WebMCP schema accessors are not accepted')
    if (name === 'description' && depth > 0) assertParameterDescription(member.value)
    return [name, copyOf(member.value, depth + 1, seen)]
  })
  return Object.fromEntries(members)
}

/** A parameter may be called "description" too. It is an object then. */
function assertParameterDescription(value: unknown): void {
  if (typeof value === 'string' && value.length > MAX_PARAMETER_DESCRIPTION) {
    throw invalidResult('WebMCP schema parameter description exceeds limits')
  }
}

import { recordOf, type JsonRecord } from '#common/json/read.ts'

/** What is no object counts as an empty one: logs outlive versions, and agents write what they like. */
export const membersOf = (value: unknown): JsonRecord => recordOf(value) ?? {}

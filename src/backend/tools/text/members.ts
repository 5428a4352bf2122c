import { recordOf, type JsonRecord } from '#common/json/read.ts'

/**
 * The members of an object. Anything else counts as an empty object: logs come from other versions, and agents write
 * what they like.
 */
export const membersOf = (value: unknown): JsonRecord => recordOf(value) ?? {}

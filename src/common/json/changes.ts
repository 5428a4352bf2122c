import { isRecord, type JsonRecord } from './read.ts'

/** Lays changes over a record (RFC 7396): null takes a member away, and a member with members is changed member by member. */
export function layChanges(record: JsonRecord, changes: JsonRecord): JsonRecord {
  const next = { ...record }
  for (const [name, value] of Object.entries(changes)) {
    if (value === null) delete next[name]
    else next[name] = isRecord(value) ? layChanges(isRecord(next[name]) ? next[name] : {}, value) : value
  }
  return next
}

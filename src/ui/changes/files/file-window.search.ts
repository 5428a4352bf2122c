/*
 * Reads the file window's search values, keeping `line` only as a whole number above 0: `'12'`
 * gives 12, `'0'` gives none.
 */
import type { JsonRecord } from '#common/json/read.ts'
import { pickTexts } from '#ui/foundation/routes/page-searches.ts'

export interface FileWindowSearch {
  /** Absolute. */
  path?: string
  /** From 1. */
  line?: number
}

export default function readFileWindowSearch(raw: JsonRecord): FileWindowSearch {
  // A missing line becomes `NaN` and fails the integer test.
  const line = Number(raw.line)
  return { ...pickTexts(raw, 'path'), ...(Number.isInteger(line) && line > 0 && { line }) }
}

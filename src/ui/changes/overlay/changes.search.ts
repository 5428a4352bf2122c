/*
 * Turns the raw search of the changes window into typed values. Without a parsed origin the key is
 * left out, not set to undefined.
 */
import type { JsonRecord } from '#common/json/read.ts'
import { parseDiffViewState, type DiffViewState } from '#ui/foundation/helpers/diff-view-state.ts'
import { pickTexts } from '#ui/foundation/routes/page-searches.ts'

export interface ChangesWindowSearch {
  origin?: DiffViewState
  /** Whom the window's comments are for. */
  session?: string
}

export default function readChangesWindowSearch(raw: JsonRecord): ChangesWindowSearch {
  const origin = parseDiffViewState(raw.origin)
  return { ...(origin && { origin }), ...pickTexts(raw, 'session') }
}

/*
 * Shared steps for turning fetched models into rows: dates become ISO text or undefined, and
 * models without provenance are stamped with the current time.
 */
import { readProvenanceOf } from '#common/providers/models/read-provenance.ts'
import type { Captured } from '#common/providers/rows.ts'

export const isoOf = (date: Date | undefined): string | undefined =>
  date && !Number.isNaN(date.getTime()) ? date.toISOString() : undefined

export const captureOf = (model: object): Captured => readProvenanceOf(model) ?? { capturedAt: Date.now() }

export interface NormalizedRows<Row> {
  rows: Row[]
  /** How many items could not be made into a row. */
  dropped: number
}

export function normalizeAll<Model, Row>(
  models: readonly Model[],
  normalize: (model: Model) => Row | undefined,
): NormalizedRows<Row> {
  // An undefined row becomes an empty list that flatMap removes, so three models with one unusable
  // give dropped 1.
  const rows = models.flatMap((model) => normalize(model) ?? [])
  return { rows, dropped: models.length - rows.length }
}

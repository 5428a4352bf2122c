import { createHash } from 'node:crypto'

/** A hash that stands for a JSON value in cursors and storage keys, and reveals nothing about it. */
export const digestOf = (value: unknown): string =>
  createHash('sha256').update(JSON.stringify(value)).digest('base64url').slice(0, 27)

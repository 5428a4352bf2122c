import { createHash } from 'node:crypto'

/** Stands for a JSON value in cursors and storage keys, and tells nothing about it. */
export const digestOf = (value: unknown): string =>
  createHash('sha256').update(JSON.stringify(value)).digest('base64url').slice(0, 27)

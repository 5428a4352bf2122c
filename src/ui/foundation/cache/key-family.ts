import { hashKey } from '@tanstack/react-query'

export type KeyPart = string | number | boolean | null
export type CacheKey = readonly KeyPart[]

/** A family of cached reads. Called with all its arguments it answers a read's key, called with fewer the start of many. */
export interface KeyFamily<Arguments extends readonly unknown[] = []> {
  (...args: Arguments): CacheKey
  /** Whether a key of the cache belongs to the family. */
  match(key: readonly unknown[]): boolean
  /** The arguments that the key was made from, or nothing for the key of another family. */
  parse(key: readonly unknown[]): readonly KeyPart[] | undefined
}

/**
 * The family's keys begin with `name`; each null in it is taken by the next argument, and the other arguments follow.
 * Records and lists among the arguments become texts, equal ones the same text.
 */
export function keyFamily<Arguments extends readonly unknown[] = []>(
  ...name: readonly (string | null)[]
): KeyFamily<Arguments> {
  const match = (key: readonly unknown[]) =>
    key.length >= name.length && name.every((part, index) => part === null || part === key[index])
  const make = (...args: Arguments): CacheKey => {
    const parts = args.map(toKeyPart)
    return [...name.map((part) => part ?? parts.shift() ?? null), ...parts]
  }
  return Object.assign(make, {
    match,
    parse: (key: readonly unknown[]) =>
      match(key) ? (key.filter((_, index) => (name[index] ?? null) === null) as KeyPart[]) : undefined,
  })
}

/** An absent argument and null are the same. */
export function toKeyPart(value: unknown): KeyPart {
  if (typeof value === 'object' && value !== null) return hashKey([value]).slice(1, -1)
  return (value ?? null) as KeyPart
}

import { compareVersions } from '#common/text/version-order.ts'

/** Each is loaded when it is shown. */
const notes = import.meta.glob<string>('../../../../changelog/v*.md', { query: '?raw', import: 'default' })

const versionOf = (path: string) => /\/v([^/]+)\.md$/.exec(path)?.[1] ?? ''

const byVersion = new Map(Object.entries(notes).map(([path, load]) => [versionOf(path), load]))

/** The versions that have a note, the newest first. */
export const notedVersions: readonly string[] = [...byVersion.keys()].toSorted((one, other) =>
  compareVersions(other, one),
)

/** What somebody who comes from an older version has not read yet. Not every version has a note. */
export const findNewestNote = ({ since, upTo }: { since: string; upTo: string }): string | undefined =>
  notedVersions.find((version) => compareVersions(version, since) > 0 && compareVersions(version, upTo) <= 0)

export const loadNote = async (version: string): Promise<string | null> => (await byVersion.get(version)?.()) ?? null

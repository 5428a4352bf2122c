/** The changes of the working tree. Git blame gives the same id to lines that are not committed yet. */
export const uncommittedRevision = '0000000000000000000000000000000000000000'
/** The index. */
export const stagedRevision = `${uncommittedRevision}:`
/** A deleted or missing file: no revision at all. */
export const missingRevision = `${uncommittedRevision}-`

export const abbreviatedShaLength = 7

export const isUncommittedRevision = (revision: string | undefined): boolean =>
  revision === uncommittedRevision || revision === stagedRevision

/** A full or abbreviated object name. A branch can have such a name too. */
export const isSha = (revision: string): boolean => /^[0-9a-f]{7,64}$/i.test(revision)

/** A whole SHA-1 or SHA-256 object name. */
export const isFullSha = (revision: string): boolean => /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/i.test(revision)

/** Hosts may shorten the commits that they name: Bitbucket answers the first twelve characters. */
export const isSameCommit = (one: string | null | undefined, other: string | null | undefined): boolean =>
  Boolean(one && other && (one.startsWith(other) || other.startsWith(one)))

/** What git writes where there is no commit: before a ref existed, or as the tip of an unborn branch. */
export const isZeroSha = (sha: string): boolean => /^0+$/.test(sha)

/** A revision as people read it. Names stay as they are, and so does what follows a sha, such as `^`. */
export function shortenRevision(revision: string | undefined): string {
  if (!revision) return ''
  if (revision === uncommittedRevision) return 'Working Tree'
  if (revision === stagedRevision) return 'Index'
  return revision.replace(/^[0-9a-f]{40,64}(?=$|[~^@:])/i, (sha) => sha.slice(0, abbreviatedShaLength))
}

/*
 * Lists, creates and deletes the tags of a repository by running git. Reads share one list per
 * repository path in `cache.tags`, and looking up a single tag searches that list. Writes run git
 * directly and turn its failures into a `TagError` with a reason.
 */
import { findFailureReason } from '#backend/git/errors/classify-failure.ts'
import { TagError } from '#backend/git/errors/ref-errors.ts'
import { GitError } from '#backend/git/process/errors.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { _GitTag } from '#backend/git/records/tag.ts'
import type { SubProviderContext } from '../context.ts'

export interface TagsGitSubProvider {
  /** `sha` is what the tag points at, never the tag object. */
  getTags(repoPath: string, signal?: AbortSignal): Promise<readonly _GitTag[]>
  getTag(repoPath: string, name: string, signal?: AbortSignal): Promise<_GitTag | undefined>
  /** With a message it is annotated. @uncalled */
  createTag(repoPath: string, name: string, rev: string, message?: string): Promise<void>
  /** @uncalled */
  deleteTag(repoPath: string, name: string): Promise<void>
}

/**
 * The order must match the destructuring in `parseTags`. Fields with `*` describe the object
 * behind an annotated tag and are empty for a lightweight one.
 */
const tagFields = ['refname', 'objectname', '*objectname', 'creatordate:unix', '*committerdate:unix', 'subject']

function parseTags(output: string, repoPath: string): _GitTag[] {
  // Git gives seconds and `Date` takes milliseconds. An empty field gives no date, as for the
  // commit date of an annotated tag on a tree.
  const dateOf = (seconds: string | undefined) => (seconds ? new Date(Number(seconds) * 1000) : undefined)
  return output.split('\n').flatMap((line) => {
    const [refName, object, peeled, created, committed, message = ''] = line.split('\0')
    // Drops the empty piece after the last line break, which is also all there is when the
    // repository has no tags.
    if (!refName || !object) return []
    const annotated = Boolean(peeled)
    return new _GitTag({
      repoPath,
      refName,
      sha: peeled || object,
      message,
      annotated,
      date: dateOf(created),
      commitDate: dateOf(annotated ? committed : created),
    })
  })
}

export function createTagsSubProvider({ git, cache }: SubProviderContext): TagsGitSubProvider {
  const getTags: TagsGitSubProvider['getTags'] = (repoPath, cancellation) =>
    cache.tags.getOrCreate(
      repoPath,
      async (_controller, signal) => {
        // Gives `%(refname)%00%(objectname)` and so on. Git prints each `%00` as a NUL, which no
        // ref name or subject contains.
        const format = `--format=${tagFields.map((field) => `%(${field})`).join('%00')}`
        const { stdout } = await git.run({ cwd: repoPath, cancellation: signal }, 'for-each-ref', format, 'refs/tags/')
        return parseTags(stdout, repoPath)
      },
      { cancellation },
    )

  async function write(repoPath: string, tag: string, args: string[]): Promise<void> {
    try {
      await git.run({ cwd: repoPath, notify: 'infer' }, ...args)
    } catch (err) {
      if (!(err instanceof GitError)) throw err
      throw new TagError({ reason: findFailureReason('tag', err) ?? 'other', tag, gitCommand: { repoPath, args } }, err)
    }
  }

  return {
    getTags,
    getTag: async (repoPath, name, signal) => (await getTags(repoPath, signal)).find((tag) => tag.name === name),
    async createTag(repoPath, name, rev, message) {
      // Both stand where git would still read options, so they are checked before the run.
      refuseOptionLike(name, rev)
      // An empty message counts as none and makes a lightweight tag.
      await write(repoPath, name, ['tag', ...(message ? ['--message', message] : []), name, rev])
    },
    async deleteTag(repoPath, name) {
      refuseOptionLike(name)
      await write(repoPath, name, ['tag', '--delete', name])
    },
  }
}

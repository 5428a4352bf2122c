import { randomBytes } from 'node:crypto'
import { z } from 'zod'
import { isFullSha } from '#common/git/revisions.ts'
import { parseJson } from '#common/json/read.ts'
import { headsPrefix, tagsPrefix } from '#backend/git/records/ref-names.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { readRef, updateRefGuarded, type OpOptions } from './git-port.ts'

const sha = z.string().refine(isFullSha)
const kind = z.enum(['branch', 'tag'])
const ref = z.object({ kind, name: z.string().min(1), sha })

const undoManifestSchema = z.object({
  version: z.literal(1),
  id: z.string(),
  createdAt: z.string(),
  /** What the operation was, for people. */
  description: z.string(),
  /** Without a branch it was detached. */
  previousHead: z.object({ sha, branch: z.string().nullable() }),
  workdirClean: z.boolean(),
  /** The stash commit with the changes that weren't committed then. */
  workdirBackupSha: sha.optional(),
  createdRefs: z.array(ref),
  deletedRefs: z.array(ref),
  movedRefs: z.array(z.object({ kind, name: z.string().min(1), previousSha: sha, newSha: sha })),
  /** Full names of helper refs that the operation left. */
  internalRefs: z.array(z.object({ ref: z.string().startsWith('refs/') })).optional(),
})

export type RefKind = z.infer<typeof kind>

/** What an operation did to refs, head and working tree, so that it can be undone. */
export type UndoManifest = z.infer<typeof undoManifestSchema>

export const createUndoId = (): string => `undo_${randomBytes(4).toString('hex')}`
export const isUndoId = (id: string): boolean => /^undo_[0-9a-f]{8}$/.test(id)

export const fullRefOf = ({ kind, name }: { kind: RefKind; name: string }): string =>
  (kind === 'branch' ? headsPrefix : tagsPrefix) + name

export const undoRefsRoot = 'refs/undo/'
export const heldRefsRoot = 'refs/orvane/undo-objects/'
export const keptAwayRefsRoot = 'refs/orvane/undone/'

export const undoRefOf = (id: string): string => undoRefsRoot + id

/** Manifests live in the repository itself, each a blob under a ref of its own. */
export class UndoManifestStore {
  readonly #port: SyncGitPort

  constructor(port: SyncGitPort) {
    this.#port = port
  }

  async save(manifest: UndoManifest, { signal }: OpOptions = {}): Promise<void> {
    const [blob] = await Promise.all([
      this.#port.exec(['hash-object', '-w', '--stdin'], { stdin: JSON.stringify(manifest, null, 2), signal }),
      // Git collects what only the text of a blob names, so refs hold every commit that an undo needs.
      ...Array.from(commitsToHold(manifest), (held) =>
        updateRefGuarded(this.#port, heldRefsOf(manifest.id) + held, held, { signal }),
      ),
    ])
    await updateRefGuarded(this.#port, undoRefOf(manifest.id), blob.trim(), { signal })
  }

  /** Null for one that is missing, or is none. */
  async load(id: string, options?: OpOptions): Promise<UndoManifest | null> {
    if (!isUndoId(id)) return null
    const held = await readRef(this.#port, undoRefOf(id), options)
    if (held === null) return null
    const text = await this.#port.exec(['cat-file', 'blob', held], options)
    return undoManifestSchema.safeParse(parseJson(text)).data ?? null
  }

  async delete(id: string, { signal }: OpOptions = {}): Promise<void> {
    await updateRefGuarded(this.#port, undoRefOf(id), '', { remove: true, signal })
    for (const held of await this.#listRefs(heldRefsOf(id), { signal }))
      await updateRefGuarded(this.#port, held, '', { remove: true, signal })
  }

  async list(options?: OpOptions): Promise<string[]> {
    const refs = await this.#listRefs(undoRefsRoot, options)
    return refs.map((name) => name.slice(undoRefsRoot.length))
  }

  async #listRefs(prefix: string, options?: OpOptions): Promise<string[]> {
    const output = await this.#port.exec(['for-each-ref', '--format=%(refname)', prefix], options)
    return output
      .split('\n')
      .map((line) => line.trim())
      .filter(Boolean)
  }
}

const heldRefsOf = (id: string) => `${heldRefsRoot}${id}/`

/** Holds the uncommitted files as the operation has left them, which tells them from later changes. */
export const leftFilesRefOf = (id: string): string => `${heldRefsOf(id)}left-files`

function commitsToHold({ previousHead, workdirBackupSha, deletedRefs, movedRefs }: UndoManifest): Set<string> {
  return new Set([
    previousHead.sha,
    ...(workdirBackupSha ? [workdirBackupSha] : []),
    ...deletedRefs.map((deleted) => deleted.sha),
    ...movedRefs.map(({ previousSha }) => previousSha),
  ])
}

/** Keeps what a forced undo is about to take away. Answers the ref that holds it. */
export async function keepForcedAway(port: SyncGitPort, id: string, lost: string): Promise<string> {
  const kept = `${keptAwayRefsRoot}${id}/${lost}`
  if ((await readRef(port, kept)) === null) await updateRefGuarded(port, kept, lost, {})
  return kept
}

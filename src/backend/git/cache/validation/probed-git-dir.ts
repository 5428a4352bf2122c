import { readdir } from 'node:fs/promises'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { isAbsolutePath, isAtOrBelow } from '#backend/git/paths.ts'
import { readWorktreePointer } from '#backend/git/process/git-dir-files.ts'
import type { FileSystemGate } from './file-system-gate.ts'
import type { RacyReadings } from './racy-readings.ts'
import type { StatAnswer, StatBatcher } from './stat-batcher.ts'

export interface ProbeTools {
  gate: FileSystemGate
  stats: StatBatcher
  racy: RacyReadings
}

export interface Probe {
  /** Relative to the git directory, or absolute. */
  path: string
  /** The path of the git directory that a change stands for; the probe's own by default. */
  emitAs?: string
  /** Only its coming, going or being replaced counts. */
  identityOnly?: boolean
}

export interface ProbeOptions {
  basePath: string
  /** The common git directory, for all its worktrees: they hang together. */
  gateKey: string
  probes: readonly Probe[]
  /** For a common git directory, whose refs and worktrees are followed too. */
  common?: { getIgnoredWorktreeRoots(): Promise<readonly string[]> }
}

const rootFiles = 'HEAD index CHERRY_PICK_HEAD MERGE_HEAD REBASE_HEAD REVERT_HEAD rebase-merge rebase-apply sequencer'
const commonFiles = 'config qm/config info/exclude packed-refs shallow FETCH_HEAD refs/stash reftable/tables.list'
const probesOf = (paths: string): Probe[] => paths.split(' ').map((path) => ({ path }))

export const rootProbes: readonly Probe[] = probesOf(`${rootFiles} config.worktree`)
export const commonProbes: readonly Probe[] = [
  ...probesOf(commonFiles),
  { path: 'logs/refs/stash', emitAs: 'refs/stash' },
]

/** Git writes a ref by a rename, which moves the time of its folder; so the folders stand for all refs in them. */
const initialFolders = ['refs/heads', 'refs/remotes', 'refs/tags', 'refs/replace', 'worktrees']
const maxDiscoveryRounds = 16
/** The system's clock for file times ticks this coarsely; two changes of a folder within one tick look like one. */
const clockTickMs = process.platform === 'win32' ? 20 : 12

/** Finds out by status reads and listings, never by git, which paths of a git directory changed since the last look. */
export class ProbedGitDir {
  readonly #tools: ProbeTools
  readonly #options: ProbeOptions
  /** The probes by path. A `signature` is absent before the first reading. */
  readonly #entries = new Map<string, Probe & { signature?: string; isFolder?: boolean }>()
  /** Admin id to whether the worktree is ignored, and the paths probed for it. */
  readonly #worktrees = new Map<string, { ignored: boolean; paths: string[] }>()
  #baselined = false

  constructor(tools: ProbeTools, options: ProbeOptions) {
    this.#tools = tools
    this.#options = options
    this.reset()
  }

  reset(): void {
    this.#baselined = false
    this.#entries.clear()
    this.#worktrees.clear()
    for (const probe of this.#options.probes) this.#entries.set(probe.path, { ...probe })
    for (const path of this.#options.common ? initialFolders : []) this.#entries.set(path, { path, isFolder: true })
  }

  /** The changed paths. Nothing when there is no baseline to compare with: at the first look, and after a failure. */
  async validate(): Promise<Set<string> | undefined> {
    const moved = new Set<string>()
    try {
      let due = [...this.#entries.keys()]
      // What the rounds leave over has no signature yet, and counts as changed at the next look.
      for (let round = 0; due.length > 0 && round < maxDiscoveryRounds; round++) {
        const changed = await this.#poll(due)
        if (changed.length === 0) break
        const known = new Set(this.#entries.keys())
        await Promise.all(changed.map((path) => this.#follow(path, moved)))
        due = [...this.#entries.keys()].filter((path) => !known.has(path))
      }
    } catch {
      this.reset()
      return undefined
    }
    if (this.#baselined) return moved
    this.#baselined = true
    return undefined
  }

  async #poll(paths: string[]): Promise<string[]> {
    const changed = await Promise.all(
      paths.map(async (path) => {
        const entry = this.#entries.get(path)!
        const before = entry.signature
        entry.signature = await this.#readSignature(entry)
        return entry.signature !== before || before.endsWith('?')
      }),
    )
    return paths.filter((_path, index) => changed[index])
  }

  /** One that ends in a question mark may hide a further change. */
  async #readSignature({ path, identityOnly, isFolder }: Probe & { isFolder?: boolean }): Promise<string> {
    const { stats, racy } = this.#tools
    const file = isAbsolutePath(path) ? path : `${this.#options.basePath}/${path}`
    const isFresh = (answer: StatAnswer) =>
      isFolder && typeof answer === 'object' && Math.abs(Date.now() - answer.mtime) < clockTickMs
    let reading = await stats.read(this.#options.gateKey, file)
    if (isFresh(reading)) reading = await sleep(clockTickMs).then(() => stats.read(this.#options.gateKey, file))
    if (typeof reading === 'string') return reading
    if (identityOnly && reading.isDirectory) return String(reading.ino)
    const mayHideMore = !identityOnly && (isFresh(reading) || racy.isRacy(reading, file))
    return `${reading.mtime} ${reading.size} ${reading.ino}${mayHideMore ? '?' : ''}`
  }

  async #follow(path: string, moved: Set<string>): Promise<void> {
    const entry = this.#entries.get(path)
    if (!entry) return
    if (path === 'worktrees') return this.#listWorktrees(moved)
    const id = /^worktrees\/([^/]+)\/gitdir$/.exec(path)?.[1]
    if (id !== undefined) return this.#readWorktree(id, moved)
    moved.add(entry.emitAs ?? path)
    if (!entry.isFolder) return

    const children = new Set((await this.#listFolders(path)).map((name) => `${path}/${name}`))
    for (const known of this.#entries.keys()) {
      const child = known.startsWith(`${path}/`) && `${path}/${known.slice(path.length + 1).split('/')[0]}`
      if (child && !children.has(child)) this.#entries.delete(known)
    }
    for (const child of children) this.#entries.getOrInsert(child, { path: child, isFolder: true })
  }

  async #listWorktrees(moved: Set<string>): Promise<void> {
    const ids = new Set(await this.#listFolders('worktrees'))
    for (const [id, { ignored, paths }] of this.#worktrees) {
      if (ids.has(id)) continue
      this.#worktrees.delete(id)
      for (const path of [`worktrees/${id}/gitdir`, ...paths]) this.#entries.delete(path)
      if (!ignored) moved.add(`worktrees/${id}/HEAD`)
    }
    for (const id of ids) {
      // Nothing is reported of it until its `gitdir` file says whose it is.
      this.#worktrees.getOrInsert(id, { ignored: true, paths: [] })
      this.#entries.getOrInsert(`worktrees/${id}/gitdir`, { path: `worktrees/${id}/gitdir` })
    }
  }

  /** Probes what git keeps of a worktree, but not its admin folder itself: every staging there would move it. */
  async #readWorktree(id: string, moved: Set<string>): Promise<void> {
    const { basePath, gateKey, common } = this.#options
    const admin = `worktrees/${id}`
    const [pointer, roots] = await Promise.all([
      this.#tools.gate.run(gateKey, () => readWorktreePointer(`${basePath}/${admin}`).catch(() => undefined)),
      common?.getIgnoredWorktreeRoots() ?? [],
    ])
    const before = this.#worktrees.get(id)
    if (!before) return
    const ignored = pointer !== undefined && roots.some((root) => isAtOrBelow(pointer, root))
    if (!ignored || !before.ignored) moved.add(`${admin}/HEAD`)

    const probes: Probe[] = [{ path: `${admin}/HEAD` }, { path: `${admin}/locked` }]
    // A worktree whose folder is gone is listed as prunable.
    if (pointer) probes.push({ path: pointer, emitAs: `${admin}/gitdir`, identityOnly: true })
    if (this.#entries.get('reftable/tables.list')?.signature !== 'missing') {
      probes.push({ path: `${admin}/reftable/tables.list`, emitAs: `${admin}/HEAD` })
    }
    const paths = ignored ? [] : probes.map(({ path }) => path)
    for (const path of before.paths) if (!paths.includes(path)) this.#entries.delete(path)
    for (const probe of ignored ? [] : probes) this.#entries.getOrInsert(probe.path, probe)
    this.#worktrees.set(id, { ignored, paths })
  }

  async #listFolders(path: string): Promise<string[]> {
    const { basePath, gateKey } = this.#options
    try {
      const entries = await this.#tools.gate.run(gateKey, () => readdir(`${basePath}/${path}`, { withFileTypes: true }))
      return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)
    } catch (err) {
      // Where refs are kept in tables, `refs/heads` is a file.
      if (codeOf(err) === 'ENOENT' || codeOf(err) === 'ENOTDIR') return []
      throw err
    }
  }
}

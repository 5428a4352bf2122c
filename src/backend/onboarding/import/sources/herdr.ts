/*
 * Collects herdr workspaces from two places: session files in the config folder, whose panes name
 * chats, and desktop folders under the core folder, whose terminals tell when agents ran. Both
 * readers produce the same interim shape, which is then completed with the repository, worktree
 * and branch that git reports. The entries are completed side by side, and one that fails is
 * dropped without stopping the others. Chats come only from panes and runs only from desktop
 * terminals.
 */
import { basename, join } from 'node:path'
import { finiteNumberOf, isRecord, recordOf, recordsOf, textOf, textsOf, type JsonRecord } from '#common/json/read.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import { listEntries, readJsonFile, readJsonFiles } from '../external-files.ts'
import type {
  ChatScopeRun,
  ImportListOptions,
  ImportSource,
  RawImportChat,
  RawImportWorkspace,
  SourceGit,
} from '../import-source.ts'
import { lastSegment, latestOf, storedText } from '../stored-values.ts'

interface HerdrOptions {
  configFolder: string
  coreFolder: string
  home: string
  git: SourceGit
}

/**
 * A file with a higher version is reported and skipped whole. One without a version counts as 0
 * and is read.
 */
const highestVersion = 3
const spaceLabel = 'herdr.space'

interface Workspace {
  key: string
  folder: string
  customName: string | null
  /**
   * Present only when the session file itself describes the space. Its root then replaces the one
   * from git, and the folder is taken as the worktree as it stands.
   */
  space?: { repoRoot: string | null; label: string | null }
  tabs: readonly JsonRecord[]
  /**
   * Undefined for session files, but an empty list for a desktop space in which no agent ran. The
   * difference survives in the result, where chatScope is set for the empty list too.
   */
  runs?: readonly ChatScopeRun[]
}

export function createHerdrSource({ configFolder, coreFolder, home, git }: HerdrOptions): ImportSource {
  return {
    id: 'herdr',
    label: 'herdr',
    detect: () => listSessionFiles(configFolder).length > 0 || listEntries(coreFolder, 'folders').length > 0,
    async list(options = {}) {
      const found = [...readSessionFiles(configFolder, options), ...readDesktopSpaces(coreFolder, options)]
      // Each entry catches its own failure, so Promise.all cannot reject because of a single
      // folder that git refuses.
      const completed = await Promise.all(
        found.map((workspace) => complete(workspace, home, git).catch(() => undefined)),
      )
      return completed.filter((workspace) => workspace !== undefined)
    },
  }
}

/** The files of each session, with the session's name. */
function listSessionFiles(configFolder: string): [name: string, path: string][] {
  const sessions = join(configFolder, 'sessions')
  // Three layouts are accepted: session.json in the config folder, named "default", then
  // sessions/x.json and sessions/x/session.json, both named x. The name becomes part of the
  // workspace key.
  return [
    ...(listEntries(configFolder, 'files').includes('session.json')
      ? [['default', join(configFolder, 'session.json')] as [string, string]]
      : []),
    ...listEntries(sessions, 'files')
      .filter((name) => name.endsWith('.json'))
      .map((name): [string, string] => [basename(name, '.json'), join(sessions, name)]),
    ...listEntries(sessions, 'folders')
      .filter((name) => listEntries(join(sessions, name), 'files').includes('session.json'))
      .map((name): [string, string] => [name, join(sessions, name, 'session.json')]),
  ]
}

function readSessionFiles(configFolder: string, { onUnrecognized }: ImportListOptions): Workspace[] {
  return listSessionFiles(configFolder).flatMap(([session, path]) => {
    const file = readJsonFile(path)
    if (!file) return []
    const stored = recordOf(file.value)
    const version = stored?.version ?? 0
    if (!stored || typeof version !== 'number' || !Array.isArray(stored.workspaces)) {
      onUnrecognized?.('malformed')
      return []
    }
    if (version > highestVersion) {
      onUnrecognized?.('newer-version')
      return []
    }
    return stored.workspaces.flatMap((entry: unknown, at) => {
      const workspace = recordOf(entry)
      const tabs = recordsOf(workspace?.tabs)
      // The stored folder comes first, then the working directory, then that of the first pane
      // that has one. An entry with none of them cannot be placed and is skipped.
      const folder =
        textOf(workspace?.folder) ??
        textOf(workspace?.cwd) ??
        panesOf(tabs)
          .map(({ cwd }) => cwd)
          .find(Boolean)
      if (!workspace || !folder) return []
      const space = recordOf(workspace.space)
      // An entry without an id is keyed by its position, so the second workspace of the default
      // session gets "default:1".
      return {
        key: `${session}:${idOf(workspace) ?? at}`,
        folder,
        customName: storedText(workspace.custom_name),
        ...(space && { space: { repoRoot: storedText(space.repo_root), label: storedText(space.label) } }),
        tabs,
      }
    })
  })
}

const idOf = ({ id }: JsonRecord) => textOf(id) ?? finiteNumberOf(id)

/** Reads the spaces of the tool's desktop app. Its files are found by what they hold, not by their names. */
function readDesktopSpaces(coreFolder: string, { onUnrecognized }: ImportListOptions): Workspace[] {
  return listEntries(coreFolder, 'folders').flatMap((session) => {
    const files = readJsonFiles(join(coreFolder, session))
    // One bad file is reported once and does not stop the others in the folder from being used.
    if (files.some(({ value }) => !isRecord(value))) onUnrecognized?.('malformed')
    const values = recordsOf(files.map((file) => file.value))
    const runs = readTerminalRuns(
      values.find((value) => 'terminals' in value),
      onUnrecognized,
    )
    // The word must stand at the start or after a separator: "herdr.spaces" matches, "namespaces"
    // does not.
    const entry = values.flatMap((each) => Object.entries(each)).find(([key]) => /(?:^|[.:/-])spaces$/.test(key))
    const value = recordOf(recordOf(entry?.[1])?.value)
    // An absent entry or an empty value means that there are no spaces, which is no error. Any
    // other value without a list of spaces is reported below.
    if (!entry || (value && Object.keys(value).length === 0)) return []
    const spaces: unknown = value?.spaces
    if (!Array.isArray(spaces)) {
      onUnrecognized?.('malformed')
      return []
    }
    return spaces.flatMap((stored: unknown, at) => {
      const space = recordOf(stored)
      const folder = textOf(space?.folder)
      if (!space || !folder) return []
      // Made a string because the label on a terminal may hold the id as a number or as text, and
      // the runs are looked up by that string.
      const id = String(idOf(space) ?? at)
      return {
        key: `desktop:${session}:${id}`,
        folder,
        customName: storedText(space.name),
        tabs: [],
        runs: runs.get(id) ?? [],
      }
    })
  })
}

/** Runs of agents in terminals, by the id of their space. */
function readTerminalRuns(
  file: JsonRecord | undefined,
  onUnrecognized: ImportListOptions['onUnrecognized'],
): Map<string, ChatScopeRun[]> {
  const runs = new Map<string, ChatScopeRun[]>()
  if (!file) return runs
  const terminals = recordOf(file.terminals)
  if (!terminals) onUnrecognized?.('malformed')
  for (const terminal of recordsOf(Object.values(terminals ?? {}))) {
    const space = recordOf(terminal.labels)?.[spaceLabel]
    const since = finiteNumberOf(terminal.program_started_ms) ?? finiteNumberOf(terminal.created_ms)
    // A run needs both a space to belong to and a start time, so terminals without either are
    // passed over.
    if ((typeof space !== 'string' && typeof space !== 'number') || since === undefined) continue
    const until = finiteNumberOf(terminal.finished_ms)
    const folders = [terminal.cwd, terminal.last_cwd].flatMap((folder) => textOf(folder) ?? [])
    runs
      .getOrInsertComputed(String(space), () => [])
      .push({
        agents: [...new Set([...textsOf(terminal.agents), ...textsOf([terminal.agent])])],
        since,
        ...(until !== undefined && { until }),
        folders: [...new Set(folders)],
      })
  }
  return runs
}

async function complete(workspace: Workspace, home: string, git: SourceGit): Promise<RawImportWorkspace> {
  const { key, folder, customName, space, tabs, runs } = workspace
  const repoRoot = space?.repoRoot ?? (await git.resolveRepoRoot(folder))
  // For the folder /git/shop-tree/api, git may give the root /git/shop and the worktree
  // /git/shop-tree. Without a worktree the repository root is used, and outside a repository the
  // folder itself.
  const worktreePath = repoRoot && !space ? ((await git.resolveWorktreeRoot(folder)) ?? repoRoot) : folder
  const branch = repoRoot ? await git.currentBranch(worktreePath) : null
  // A run that has not finished has no end, so its start is what counts for it.
  const lastActiveAt = latestOf(...(runs ?? []).flatMap(({ since, until }) => [since, until]))
  const isHome = locationKey(folder) === locationKey(home)
  return {
    key: `herdr:${key}`,
    repoRoot: repoRoot ?? folder,
    repoName: (repoRoot && space?.label) || lastSegment(repoRoot ?? folder),
    worktreePath,
    branch,
    title: customName ?? branch ?? (isHome ? '~' : lastSegment(folder)),
    notes: null,
    mergeTarget: null,
    archived: false,
    ...(lastActiveAt !== undefined && { lastActiveAt }),
    sessions: readChats(tabs, worktreePath),
    ...(runs && { chatScope: { runs } }),
  }
}

/**
 * Keeps the tab beside each pane, since a chat whose pane has no label takes its title from the
 * tab.
 */
const panesOf = (tabs: readonly JsonRecord[]) =>
  tabs.flatMap((tab) =>
    recordsOf(Object.values(recordOf(tab.panes) ?? {})).map((pane) => ({ tab, pane, cwd: textOf(pane.cwd) })),
  )

function readChats(tabs: readonly JsonRecord[], folder: string): RawImportChat[] {
  const chats = new Map<string, RawImportChat>()
  for (const { tab, pane, cwd } of panesOf(tabs)) {
    const session = recordOf(pane.agent_session)
    const [agent, sessionId] = [textOf(session?.agent) ?? null, textOf(session?.value)]
    const key = `${agent}\0${sessionId}`
    // The first pane with a given agent and session wins, so a chat open in two panes is listed
    // once, with the title of the first.
    if (session?.kind !== 'id' || !sessionId || chats.has(key)) continue
    const title = storedText(pane.label) ?? storedText(tab.custom_name)
    // The folder passed in is the worktree, so a pane in a subfolder keeps its own cwd while one
    // at the root goes without.
    const isElsewhere = cwd && locationKey(cwd) !== locationKey(folder)
    chats.set(key, { agent, sessionId, title, ...(isElsewhere && { cwd }) })
  }
  return [...chats.values()]
}

import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import type { SourceGit } from '../import-source.ts'
import { createImportSources, type ImportSourcePlaces } from '../import-sources.ts'
import { writeStore, type StoreTables } from '../testing/write-store.ts'
import { toMergeTarget } from './orca.ts'

/**
 * One moment in two units, 2024-05-01 10:00 UTC. The stores mix milliseconds, seconds and text
 * dates, and the expected times are all in milliseconds.
 */
const at = 1_714_557_600_000
const seconds = at / 1000

/** Git fails for `/gone`, and knows `/git/shop` with its worktree `/git/shop-tree`. */
const git: SourceGit = {
  // The branch carries the length of the folder, so an expected branch shows which folder was
  // asked: "on-11" belongs to /trees/cart, "on-14" to /git/shop-tree.
  currentBranch: async (folder) => (folder === '/gone' ? Promise.reject(new Error('gone')) : `on-${folder.length}`),
  // The prefix also matches /git/shop-tree, which makes that worktree belong to the repository
  // /git/shop.
  resolveRepoRoot: async (folder) => (folder.startsWith('/git/shop') ? '/git/shop' : undefined),
  // Cuts a folder down to its first two segments, so /git/shop-tree/api gives /git/shop-tree.
  // Outside /git it gives undefined.
  resolveWorktreeRoot: async (folder) => /^\/git\/[^/]+/.exec(folder)?.[0],
}

function openHome() {
  const folder = temporaryFolder()
  // Registered before anything is written, so the folder is removed when the test fails as well.
  onTestFinished(() => folder.remove())
  const home = folder.path
  async function list(id: string, places: ImportSourcePlaces = {}) {
    // A fixed platform and an empty environment keep the settings of the machine out of the
    // result. A test that needs other folders passes them as places.
    const sources = createImportSources({ platform: 'linux', home, env: {}, git, ...places })
    const source = sources.find((each) => each.id === id)!
    const unrecognized: string[] = []
    const listed = await source.list({ onUnrecognized: (reason) => unrecognized.push(reason) })
    // Every source is asked, not just the listed one, so an expected single id also shows that no
    // other source takes the files for its own.
    return { listed, unrecognized, detected: sources.flatMap((each) => (each.detect() ? [each.id] : [])) }
  }
  return { home, list, store: (path: string, tables: StoreTables) => writeStore(join(home, path), tables) }
}

/**
 * The three repositories cover storage versions 1, 2 and none. The name "a/b" has a slash and so
 * cannot serve as one folder name.
 */
const conductorRepos = [
  { id: 'r1', root_path: '/git/shop', name: 'shop', storage_version: 1 },
  { id: 'r2', root_path: '/git/blog', name: 'a/b', storage_version: 2 },
  { id: 'r3', root_path: '/git/site', name: 'site', storage_version: null },
]
/**
 * Spread into the rows below. A row that changes one of these fields has to name it after the
 * spread, or the null or default from here wins.
 */
const workspace = {
  repository_id: 'r1',
  workspace_path: null as string | null,
  directory_name: 'lima',
  branch: null as string | null,
}

test('conductor keeps its workspaces where each version of its storage puts them', async () => {
  const { home, list, store } = openHome()
  // The first workspace has the state "ready" together with an archived flag of 1, and the
  // expected false shows that the state decides.
  store('.conductor/store.db', {
    repos: conductorRepos,
    workspaces: [
      { id: 'w1', state: 'ready', archived: 1, hosting_server_url: null, ...workspace, branch: 'cart' },
      { id: 'w2', state: 'archived', ...workspace, directory_name: '.' },
      { id: 'w3', ...workspace, repository_id: 'r2', directory_name: '.' },
      { id: 'w4', ...workspace, repository_id: 'r2' },
      { id: 'w5', ...workspace, repository_id: 'r3' },
      { id: 'w6', ...workspace, workspace_path: '/named' },
      { id: 'w7', ...workspace, directory_name: '../out' },
      { id: 'w8', ...workspace, hosting_server_url: 'https://far.example' },
    ],
    sessions: [
      {
        workspace_id: 'w1',
        claude_session_id: 's1',
        title: 'Cart',
        is_hidden: 0,
        agent_type: 'CODEX',
        updated_at: seconds,
      },
      { workspace_id: 'w1', claude_session_id: 's2', is_hidden: 1, updated_at: at + 5000 },
      { workspace_id: 'w1', claude_session_id: 's3', title: 'Untitled', agent_type: null, updated_at: null },
      { workspace_id: 'w1', claude_session_id: null, updated_at: null },
    ],
  })

  const { listed, unrecognized, detected } = await list('conductor')
  expect({ detected, unrecognized }).toEqual({ detected: ['conductor'], unrecognized: [] })
  // w7 and w8 are missing on purpose: the directory of one leads out of the repository, and the
  // other lives on a hosting server. w5 has no storage version and so lands under the base folder
  // in home.
  expect(listed.map(({ key, worktreePath, archived }) => [key, worktreePath, archived])).toEqual([
    ['w1', '/git/shop/lima', false],
    ['w2', '/git/shop/.main', true],
    ['w3', '/git/blog', false],
    ['w4', '/git/blog/.conductor/lima', false],
    ['w5', join(home, '.conductor/workspaces/site/lima'), false],
    ['w6', '/named', false],
  ])
  // The time comes from the hidden session s2, which is not listed as a chat. "Untitled" is
  // dropped as a title, and the row without a session id gives no chat.
  expect(listed[0]).toMatchObject({
    title: 'cart',
    lastActiveAt: at + 5000,
    sessions: [
      { agent: 'codex', sessionId: 's1', title: 'Cart' },
      { agent: 'claude', sessionId: 's3', title: null },
    ],
  })
})

test('an older conductor store is read as far as it goes, and what it lacks is reported', async () => {
  const { list, store } = openHome()
  // This store has no state column, so the archived flag counts, and no sessions table, so the
  // workspace is listed without chats and the lack is reported once.
  const conductorDbPath = store('elsewhere/old.db', {
    repos: [{ id: 'r1', root_path: '/git/shop' }],
    workspaces: [{ id: 7, repository_id: 'r1', workspace_path: '/old', archived: 1 }],
  })
  const { listed, unrecognized } = await list('conductor', { conductorDbPath })
  // The number 7 becomes the text key "7". With no name, branch or directory stored, the title is
  // the last segment of /old.
  expect(listed).toMatchObject([{ key: '7', archived: true, title: 'old', sessions: [] }])
  expect(unrecognized).toEqual(['missing table sessions'])

  // Two things are lacking at once, and they are expected in a single report instead of one each.
  const strange = store('elsewhere/strange.db', { repos: [{ id: 1 }], other: [{ a: 1 }] })
  expect(await list('conductor', { conductorDbPath: strange })).toMatchObject({
    listed: [],
    unrecognized: ['missing table workspaces, column repos.root_path'],
  })
})

test('vibe-kanban names its rows by bytes, and its pull requests in one of two tables', async () => {
  const { list, store } = openHome()
  // Repeats one hex digit 32 times, which makes an id of 16 bytes. The digit has to be valid hex,
  // or the buffer comes out shorter.
  const id = (digit: string) => Buffer.from(digit.repeat(32), 'hex')
  // Both merges belong to the same workspace and repository and differ in their type and URL. Only
  // the URL of the one with type "pr" is expected in the notes.
  const merge = { workspace_id: id('1'), repo_id: id('a') }
  // One workspace holds two repositories. The second has only a placeholder as its name and no
  // display name, so its name is expected to come from the last segment of its path.
  store('.local/share/vibe-kanban/db.sqlite', {
    repos: [
      { id: id('a'), path: '/git/shop', name: 'shop', display_name: 'The shop' },
      { id: id('b'), path: '/git/blog', name: '__NEEDS_BACKFILL__', display_name: null },
    ],
    workspaces: [
      {
        id: id('1'),
        container_ref: '/vk/cart',
        branch: 'vk/cart',
        name: null,
        archived: 0,
        updated_at: '2024-05-01 10:00:00',
      },
    ],
    workspace_repos: [
      { workspace_id: id('1'), repo_id: id('a'), target_branch: 'main' },
      { workspace_id: id('1'), repo_id: id('b'), target_branch: null },
    ],
    merges: [
      { ...merge, merge_type: 'pr', pr_url: 'https://example.com/1' },
      { ...merge, merge_type: 'direct', pr_url: 'https://example.com/2' },
    ],
    sessions: [
      { id: id('5'), workspace_id: id('1'), executor: 'CLAUDE_CODE: OPUS', name: null, agent_working_dir: 'shop' },
      { id: id('6'), workspace_id: id('1'), executor: null, name: 'Never ran', agent_working_dir: null },
    ],
    execution_processes: [{ id: id('7'), session_id: id('5') }],
    coding_agent_turns: [
      {
        execution_process_id: id('7'),
        agent_session_id: 's-old',
        prompt: 'Mend the cart\nplease',
        created_at: seconds,
      },
      { execution_process_id: id('7'), agent_session_id: 's-new', prompt: 'Go on', created_at: seconds + 60 },
      { execution_process_id: id('7'), agent_session_id: null, prompt: null, created_at: seconds + 90 },
    ],
  })

  const { listed, unrecognized } = await list('vibe-kanban')
  expect(unrecognized).toEqual([])
  // The three turns belong to one session. The id is expected from the newest turn that has one,
  // the title from the first line of the oldest prompt, and the agent from the executor without
  // its variant.
  const chat = { agent: 'CLAUDE_CODE', sessionId: 's-new', title: 'Mend the cart', cwd: '/vk/cart/shop' }
  // The newest turn has no session id but still sets the time, 90 seconds after the first, which
  // is 90_000 milliseconds.
  expect(listed).toMatchObject([
    {
      repoName: 'The shop',
      worktreePath: '/vk/cart/shop',
      title: 'vk/cart',
      mergeTarget: 'main',
      notes: 'https://example.com/1',
      lastActiveAt: at + 90_000,
      sessions: [chat],
    },
    { repoName: 'blog', worktreePath: '/vk/cart/blog', notes: null, sessions: [] },
  ])
  // Both entries come from the same stored workspace, so its id alone would not tell them apart.
  expect(new Set(listed.map(({ key }) => key)).size).toBe(2)
})

/**
 * Only r1 can hold worktrees: r2 sits on an SSH host with a path that does not exist here, and r3
 * is a plain folder without git.
 */
const orcaRepos = [
  { id: 'r1', path: '/git/shop', displayName: 'Shop', worktreeBaseRef: 'origin/main' },
  { id: 'r2', path: '/far/away', executionHostId: 'ssh:box' },
  { id: 'r3', path: '/plain', kind: 'folder' },
]

test('Orca tells of its worktrees in documents, their parts and its records of agents', async () => {
  const { home, list, store } = openHome()
  // Two of these six keys survive, /trees/cart and /gone. The others are the repository itself, a
  // worktree of a remote repository, one of an unknown repository, and a key that cannot be split.
  const meta = {
    'r1::/git/shop': {},
    'r1::/trees/cart': { displayName: 'Cart', lastActivityAt: at, notes: 'Mind the cents' },
    'r1::/gone': { isArchived: true, baseRef: 'refs/heads/next' },
    'r2::/far/tree': {},
    'r9::/unknown': {},
    'no separator': {},
  }
  // The chat c1 appears as a tab and as a sleeping agent. The tab gives the title "Sums", the
  // sleeping agent the cwd, and the result has to hold both in one chat.
  const session = {
    tabsByWorktree: {
      'r1::/trees/cart': [{ agent: 'codex', agentSessionId: 'c1', title: 'Sums' }, { title: 'shell' }],
    },
    sleepingAgentSessionsByPaneKey: {
      a: { worktreeId: 'r1::/trees/cart', agent: 'codex', providerSession: { id: 'c1', cwd: '/trees/cart/api' } },
    },
  }
  // The profile "../up" must be ignored. The state file of p2 is plain text and is meant to cause
  // the one "malformed" report without hiding what p1 holds.
  writeFiles(home, {
    '.config/orca/index.json': JSON.stringify({
      activeProfileId: 'p1',
      profiles: [{ id: 'p1' }, { id: '../up' }, { id: 'p2' }],
    }),
    '.config/orca/profiles/p2/state.db': 'no database at all'.padEnd(600),
  })
  // The parts of repos match revision 4 and must win over the payload "[]", or there would be no
  // repository at all. Those of worktreeMeta are at 1 against 2, so there the payload must win.
  store('.config/orca/profiles/p1/state.db', {
    profile_state_documents: [
      { domain: 'repos', payload: '[]', revision: 4 },
      { domain: 'worktreeMeta', payload: JSON.stringify(meta), revision: 2 },
      { domain: 'workspaceSession', payload: JSON.stringify(session), revision: 1 },
    ],
    profile_state_document_parts_meta: [
      { domain: 'repos', legacy_revision: 4 },
      { domain: 'worktreeMeta', legacy_revision: 1 },
    ],
    profile_state_document_parts: orcaRepos.map((repo, ordinal) => ({
      domain: 'repos',
      part_key: repo.id,
      payload: JSON.stringify(repo),
      ordinal,
    })),
  })
  // The chain begins with an empty handle, so a chat is found only if the last link is the one
  // that is read.
  const record = (handle: object, more: object) => ({
    record_json: JSON.stringify({ providerHandleChain: [{ handle: {} }, { handle }], ...more }),
  })
  // The folder /trees/cartoon begins with the letters of /trees/cart but does not lie inside it,
  // so s2 must not be attached. The broken last row is dropped without a report.
  store('.config/orca/agents.db', {
    agent_session_records: [
      record({ provider: 'claude', sessionId: 's1' }, { launchDirectory: '/trees/cart/web', conversationName: 'Web' }),
      record({ provider: 'claude', sessionId: 's2' }, { launchDirectory: '/trees/cartoon' }),
      record({ agent: 'pi', nativeId: 'p1' }, { location: { workspaceId: 'r1::/gone' } }),
      { record_json: '{' },
    ],
  })

  const { listed, unrecognized, detected } = await list('orca')
  expect({ detected, unrecognized }).toEqual({ detected: ['orca'], unrecognized: ['malformed'] })
  // Chats from the agent records come before those of tabs and sleeping agents, hence s1 ahead of
  // c1. Git fails for /gone, which is still listed, with a null branch and the folder's name as
  // its title.
  expect(listed).toEqual([
    {
      key: 'r1::/trees/cart',
      repoRoot: '/git/shop',
      repoName: 'Shop',
      worktreePath: '/trees/cart',
      branch: 'on-11',
      title: 'Cart',
      notes: 'Mind the cents',
      mergeTarget: 'main',
      archived: false,
      lastActiveAt: at,
      sessions: [
        { agent: 'claude', sessionId: 's1', title: 'Web', cwd: '/trees/cart/web' },
        { agent: 'codex', sessionId: 'c1', title: 'Sums', cwd: '/trees/cart/api' },
      ],
    },
    expect.objectContaining({ branch: null, title: 'gone', mergeTarget: 'next', archived: true }),
  ])
})

test('two folders of Orca that track one worktree give one workspace with the chats of both', async () => {
  const { home, list } = openHome()
  // There is no index of profiles here, so the state file at the top of the folder is read. The
  // tabs use the newer-looking key unifiedTabs, which the previous test leaves out.
  const state = (agentSessionId: string, lastActivityAt: number) =>
    JSON.stringify({
      repos: orcaRepos,
      worktreeMeta: { 'r1::/trees/cart': { lastActivityAt } },
      workspaceSession: { unifiedTabs: { 'r1::/trees/cart': [{ agent: 'codex', agentSessionId }] } },
    })
  writeFiles(home, { 'one/state.json': state('a', at), 'two/state.json': state('b', at + 1) })
  // The order of the folders is the order of the chats, so "a" from the first comes before "b"
  // from the second. The time is the later one of the two.
  const { listed } = await list('orca', { orcaUserDataDirs: [join(home, 'one'), join(home, 'two')] })
  expect(listed).toMatchObject([{ lastActiveAt: at + 1, sessions: [{ sessionId: 'a' }, { sessionId: 'b' }] }])
})

test.each([
  [undefined, null],
  ['a'.repeat(40), null],
  ['refs/heads/', null],
  ['refs/remotes/origin/HEAD', null],
  ['refs/remotes/up/feat/x', 'feat/x'],
  ['up/main', 'main'],
  ['origin/main', 'main'],
  ['release/2', 'release/2'],
])('the base %s of a worktree is the merge target %s', (ref, expected) => {
  // The remote is "up" in every case, so "origin/main" shows that origin is cut off even when the
  // known remote has another name.
  expect(toMergeTarget(ref, 'up')).toBe(expected)
})

const projects = [{ project_id: 'p', workspace_root: '/git/shop', title: 'Shop', archived_at: null, deleted_at: null }]
/**
 * The two times lie five minutes apart, which is the 300_000 milliseconds between since and until
 * in the expected runs.
 */
const times = {
  created_at: '2024-05-01T10:00:00Z',
  updated_at: '2024-05-01T10:05:00Z',
  deleted_at: null,
  archived_at: null,
}

test('T3 Code gives a workspace for each folder in which its threads ran', async () => {
  const { list, store } = openHome()
  // Takes the worktree, branch and lineage from the payload, as this version of the store keeps
  // them in JSON and not in columns.
  const thread = (thread_id: string, payload: object, title: string | null = null) => ({
    thread_id,
    project_id: 'p',
    title,
    default_provider: 'codex',
    ...times,
    payload_json: JSON.stringify(payload),
  })
  // The provider column says codex while the payload names the driver claudeAgent, and the latter
  // is expected as the agent of the chat.
  const native = (thread_id: string, nativeId: string, owner_node_id: string | null = null) => ({
    thread_id,
    provider: 'codex',
    owner_node_id,
    payload_json: JSON.stringify({ nativeThreadRef: { nativeId, driver: 'claudeAgent' } }),
  })
  // The provider thread of t2 has an owner node, and the cursor of t3 only repeats the thread's
  // own id, so neither is expected to give a chat. t5 has a parent thread, and its worktree must
  // not appear.
  store('.t3/userdata/state-2.sqlite', {
    projection_projects: projects,
    orchestration_v2_projection_threads: [
      thread('t1', {}, 'One'),
      thread('t2', {}, 'Two'),
      thread('t3', {}),
      thread('t4', { worktreePath: '/trees/cart', branch: 'cart' }, 'Mend the cart'),
      thread('t5', { lineage: { parentThreadId: 't1' }, worktreePath: '/trees/helper' }),
    ],
    orchestration_v2_projection_provider_threads: [native('t1', 'n1'), native('t2', 'n2', 'node')],
    provider_session_runtime: [
      { thread_id: 't4', provider_name: 'codex', resume_cursor_json: JSON.stringify({ threadId: 'n4' }) },
      { thread_id: 't3', provider_name: 'codex', resume_cursor_json: JSON.stringify({ threadId: 't3' }) },
    ],
  })
  const { listed, unrecognized } = await list('t3-code')
  expect(unrecognized).toEqual([])
  // Three threads ran in the project folder but two runs are expected, which fits t2 and t3, the
  // ones without a chat of their own. t4 has the chat n4, and its list of runs is empty.
  const run = { agents: ['codex'], since: at, until: at + 300_000, folders: ['/git/shop'] }
  expect(listed).toMatchObject([
    {
      key: '/git/shop',
      title: 'Shop',
      sessions: [{ agent: 'claudeAgent', sessionId: 'n1' }],
      chatScope: { runs: [run, run] },
    },
    {
      key: '/trees/cart',
      title: 'Mend the cart',
      branch: 'cart',
      sessions: [{ sessionId: 'n4' }],
      chatScope: { runs: [] },
    },
  ])
})

test('an older T3 Code store has its branches and providers in columns', async () => {
  const { home, list, store } = openHome()
  // The archive time is named after the spread of times, which would otherwise set it back to null
  // and leave the workspace unarchived.
  store('old/state.sqlite', {
    projection_projects: projects,
    projection_threads: [
      {
        thread_id: 't1',
        project_id: 'p',
        title: 'Cart',
        branch: 'cart',
        worktree_path: '/trees/cart',
        ...times,
        model_selection_json: '{"provider":"codex"}',
        archived_at: seconds,
      },
    ],
  })
  store('strange/state.sqlite', { projection_projects: [{ project_id: 1 }], projection_threads: [{ thread_id: 1 }] })
  // The folder "missing" is never created. It has to be passed over without a report, so the one
  // report expected below comes from "strange".
  const t3CodeStateDirs = ['old', 'strange', 'missing'].map((name) => join(home, name))
  const { listed, unrecognized } = await list('t3-code', { t3CodeStateDirs })
  expect(listed).toMatchObject([{ branch: 'cart', archived: true, chatScope: { runs: [{ agents: ['codex'] }] } }])
  expect(unrecognized).toEqual([
    'missing column projection_projects.workspace_root, column projection_threads.project_id',
  ])
})

test('herdr has sessions of panes, and spaces that only tell when agents ran', async () => {
  const { home, list } = openHome()
  // A pane without a cwd loses the key when it is turned into JSON, so the reader meets an absent
  // value and not a null.
  const pane = (value: string, cwd?: string) => ({ cwd, agent_session: { kind: 'id', value, agent: 'claude' } })
  // Session s1 is open in two panes and must be listed once. The workspace in /gone names its
  // repository itself, but git still fails for its branch, so the whole entry is dropped. The
  // blank session file is expected to pass without a report.
  writeFiles(home, {
    '.config/herdr/session.json': JSON.stringify({
      version: 3,
      workspaces: [
        {
          id: 'a',
          folder: '/git/shop-tree/api',
          tabs: [{ custom_name: 'Sums', panes: { 1: pane('s1'), 2: pane('s1'), 3: pane('s2', '/git/shop-tree/web') } }],
        },
        { folder: home, tabs: [] },
        { id: 'b', folder: '/gone', space: { repo_root: '/git/shop', label: 'The shop' } },
      ],
    }),
    '.config/herdr/sessions/next.json': '{"version":99,"workspaces":[]}',
    '.config/herdr/sessions/broken.json': '{"workspaces":1}',
    '.config/herdr/sessions/blank.json': ' ',
    '.local/share/herdr/desk/state.json': JSON.stringify({
      'herdr.spaces': { value: { spaces: [{ id: 1, folder: '/plain', name: 'Notes' }] } },
    }),
    '.local/share/herdr/desk/terminals.json': JSON.stringify({
      terminals: {
        x: {
          labels: { 'herdr.space': 1 },
          created_ms: at,
          finished_ms: at + 9,
          agents: ['codex'],
          cwd: '/plain',
          last_cwd: '/plain',
        },
        y: { labels: {}, created_ms: at },
      },
    }),
  })
  // A folder without files must give neither a workspace nor a report.
  mkdirSync(join(home, '.local/share/herdr/empty'))

  const { listed, unrecognized, detected } = await list('herdr')
  expect(detected).toEqual(['herdr'])
  // Sorted because the order of the reports follows the order in which the files are listed, which
  // is not what is tested here.
  expect(unrecognized.toSorted()).toEqual(['malformed', 'newer-version'])
  // The home folder has no repository and no name, so it is its own root, is titled "~" and takes
  // its position 1 as its id. The desktop space gets its run because the label 1 and the id 1 both
  // become the text "1".
  expect(listed).toMatchObject([
    {
      key: 'herdr:default:a',
      repoRoot: '/git/shop',
      worktreePath: '/git/shop-tree',
      title: 'on-14',
      sessions: [
        { sessionId: 's1', title: 'Sums' },
        { sessionId: 's2', cwd: '/git/shop-tree/web' },
      ],
    },
    { key: 'herdr:default:1', title: '~', branch: null, repoRoot: home },
    {
      key: 'herdr:desktop:desk:1',
      title: 'Notes',
      lastActiveAt: at + 9,
      chatScope: { runs: [{ agents: ['codex'], since: at, until: at + 9, folders: ['/plain'] }] },
    },
  ])
})

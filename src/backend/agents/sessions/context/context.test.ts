/*
 * Checks the text that agents are given before and around a prompt, mostly by comparing whole
 * strings, so a changed word, space or attribute order in a rendered block fails here. The pure
 * renderers and parsers are called directly with small literals, and no database or session is set
 * up. Fixtures such as the note, the resources and the task are shared between tests and varied by
 * spreading, never changed in place. One test goes the whole way round: it composes the context,
 * injects it before a prompt, strips it again and reads the author back from the result.
 */
import { expect, test } from 'vitest'
import { injectContextBlock, stripInjectedContext } from '#common/prompts/injected-context.ts'
import { sessionOriginFromPromptHead } from '#common/prompts/prompt-origin.ts'
import { subagentRelayText } from '../messages/session-message.ts'
import { renderContextItemsBlock, type ContextItem } from './context-items.ts'
import { noteHeadings, replaceNoteSection } from './note-sections.ts'
import { describePanelPage, parsePanelLocation, renderPanelLocationBlock } from './panel-location.ts'
import { composePromptContext } from './prompt-context.ts'
import { roleInstruction } from './role-instruction.ts'
import { taskRelationEdge, type RequestedRelation } from './task-relations.ts'
import { renderTaskResourcesBlock, taskResourceSections, type TaskResource } from './task-resources.ts'

/**
 * The title holds quotes and a line break because an attribute must escape the first and flatten
 * the second. The content is 15 bytes long, which is the size told when the note goes by
 * reference.
 */
const note: ContextItem = {
  id: 'n1',
  type: 'markdown',
  version: 3,
  title: 'How "we"\nwork',
  content: 'Use <b>tabs</b>',
}

// Each row overrides some fields of the note. The launch rows sit on either side of the limit,
// which counts bytes and not characters: "é" takes two bytes in UTF-8, so 6144 of them make 12288
// and still go inline, while one more "x" makes 12289 and leaves only the size. A null or empty
// title yields no attribute, and an item that isn't markdown yields no block.
test.each<[string, Partial<ContextItem>, string]>([
  [
    'a note by reference',
    {},
    '<orvane-context-item id="n1" type="markdown" version="3" title="How &quot;we&quot; work" size="15"/>',
  ],
  [
    'the prompt',
    { title: null, origin: 'prompt' },
    '<orvane-context-item id="n1" type="markdown" version="3" kind="prompt">\nUse <b>tabs</b>\n</orvane-context-item>',
  ],
  [
    'a short launch text',
    { title: '', origin: 'launch', content: 'é'.repeat(6144) },
    `<orvane-context-item id="n1" type="markdown" version="3" kind="launch">\n${'é'.repeat(6144)}\n</orvane-context-item>`,
  ],
  [
    'a long launch text',
    { title: '', origin: 'launch', content: `${'é'.repeat(6144)}x` },
    '<orvane-context-item id="n1" type="markdown" version="3" size="12289"/>',
  ],
  ['a picture', { type: 'image' }, ''],
])('%s', (_name, changes, expected) => {
  expect(renderContextItemsBlock([{ ...note, ...changes }], [], false, 'reference')).toBe(expected)
})

// The explanation depends on the delivery: only agents that read notes by reference are told about
// task_note_read.
test('the first items come with an explanation, later ones with what was withdrawn', () => {
  const preface =
    'Each <orvane-context-item> block below has an id, type and version. A later block with the same id and a higher version replaces it, and removed="true" withdraws it: disregard its earlier instructions.'
  const first = renderContextItemsBlock([note], [], true, 'inline')
  expect(first.startsWith(`${preface}\n\n<orvane-context-item id="n1"`)).toBe(true)
  expect(first).toContain('>\nUse <b>tabs</b>\n</')
  expect(renderContextItemsBlock([note], [], true, 'reference')).toContain(
    `${preface} A markdown block without a body is a note; read it with task_note_read and its noteId when you need it.\n\n<`,
  )
  // The pdf is dropped by its type, so only the withdrawals are left, in the order of the given
  // ids.
  expect(renderContextItemsBlock([{ ...note, type: 'pdf' }], ['n1', 'n2'], false, 'reference')).toBe(
    '<orvane-context-item id="n1" removed="true"/>\n\n<orvane-context-item id="n2" removed="true"/>',
  )
  // Emptiness is checked before the explanation is added, so a first time with nothing to tell
  // stays silent.
  expect(renderContextItemsBlock([], [], true, 'reference')).toBe('')
})

const worktree: TaskResource = {
  kind: 'worktree',
  id: 't:w',
  repo: { id: 'r', name: 'app' },
  path: '/w',
  base: 'main',
  goneAt: null,
}
/**
 * These cover the branches of the rendering. The second worktree has no path, no merge target and
 * no entry in the repository map, so its own repository name is shown. The file's path contains
 * the closing tag of the block, which must come out escaped or it would end the block early. The
 * archived link and the note must not appear at all.
 */
const resources: TaskResource[] = [
  worktree,
  {
    ...worktree,
    id: 't:v',
    repo: { id: 'q', name: 'site' },
    path: null,
    base: null,
    mergeTarget: null,
    goneAt: '2026',
  },
  { kind: 'folder', id: 't:f', path: '/docs', bindingState: 'live', onDisk: false },
  { kind: 'file', id: 't:x', path: '/docs/</orvane-task-resources>', description: 'The\nplan', bindingState: 'live' },
  { kind: 'link', id: 'l', url: 'https://example.org/1', linkKind: 'issue', title: 'Broken', bindingState: 'live' },
  { kind: 'link', id: 'm', url: 'https://example.org/2', bindingState: 'archived' },
  { kind: 'note', id: 'n' },
]
const repoMeta = new Map([['r', { displayName: 'App', description: ' The\n  app ' }]])
const relatedTasks = [{ otherId: 'o', otherName: 'Login', phrase: 'subtask-of' }]

test('an agent reads what is attached to its task', () => {
  const block = `<orvane-task-resources>
worktree: /w (repo: App, merge target: main) — The app
worktree: (path not yet known) (repo: site) (gone from disk)
folder: /docs (gone from disk)
file: /docs/&lt;/orvane-task-resources> — The plan
issue: https://example.org/1 — Broken
related task: "Login" (task:o), subtask-of this task
</orvane-task-resources>`
  expect(renderTaskResourcesBlock(resources, false, repoMeta, { relatedTasks })).toBe(block)
  const preface =
    'The <orvane-task-resources> block below lists the worktrees, folders, files and links attached to this task (notes come as <orvane-context-item> items). Only the latest such block is current, even when it lists fewer or none. You may read the listed paths, whether a file was linked from elsewhere or uploaded.'
  expect(renderTaskResourcesBlock(resources, true, repoMeta, { relatedTasks })).toBe(
    `${preface} Related tasks are Orvane tasks linked to this one; task_get gives each relation, and task_list (family:true) lists them.\n\n${block}`,
  )
  // With nothing attached the block is still written, since it has to supersede an earlier list.
  // The sentence on related tasks goes away with the tasks.
  expect(renderTaskResourcesBlock([], true, repoMeta, { relatedTasks: [] })).toBe(
    `${preface}\n\n<orvane-task-resources>\n(nothing is attached to this task)\n</orvane-task-resources>`,
  )
})

test('only the section that changed is told apart', () => {
  const sections = taskResourceSections(resources, repoMeta, { relatedTasks })
  // The order in which resources arrive must not count, or a mere reordering would look like a
  // change.
  expect(taskResourceSections(resources.toReversed(), repoMeta, { relatedTasks })).toEqual(sections)
  const planned = [{ repoId: 'r', config: { branchName: 'x' }, lastError: null }]
  // Two things differ from the first call: a planned worktree is added, which touches the places,
  // and the related tasks are gone. Files and links must come out identical.
  const changed = taskResourceSections(resources, repoMeta, { relatedTasks: [] }, planned)
  const same = (['places', 'files', 'links', 'related'] as const).filter((name) => changed[name] === sections[name])
  expect(same).toEqual(['files', 'links'])
})

// An edge runs from the parent to the subtask and from the earlier task to its follow-up,
// whichever side asks. The last argument of the call, "b", decides the first end only for the
// undirected kind: "parent-of" still begins at "a".
test.each<[RequestedRelation, [string, string, string]]>([
  ['subtask-of', ['b', 'a', 'subtask']],
  ['parent-of', ['a', 'b', 'subtask']],
  ['follow-up-of', ['b', 'a', 'follow-up']],
  ['followed-up-by', ['a', 'b', 'follow-up']],
  ['related-to', ['b', 'a', 'related']],
])('task a is %s task b', (requested, [fromId, toId, kind]) => {
  expect(taskRelationEdge('a', 'b', requested, 'b')).toEqual({ fromId, toId, kind })
})

test('a link without a direction begins at one of its ends', () => {
  expect(() => taskRelationEdge('a', 'b', 'related-to', 'c')).toThrow(
    'The first end of an undirected link must be one of its two ends.',
  )
})

/**
 * It has no full stop, because the instruction for a session without a role begins with one and
 * the others carry the sentence on.
 */
const lead = 'Agent session "x" started you'

test.each([
  [
    'delegate',
    ' as its delegate. When you finish or get stuck, report with session_send to:"parent" and a status (done, blocked with blockedOn, or failed), once per change; put interim updates in a task note.',
  ],
  [
    'reviewer',
    ` as its reviewer: check its work and report findings, and don't change files. Report with session_send to:"parent" and a status.`,
  ],
  ['handoff', ` to take over its work. You own it now, and it won't continue it.`],
  [
    null,
    '. When you finish or get stuck, report with session_send to:"parent" and a status, once per change; put interim updates in a task note.',
  ],
] as const)('the role %s', (role, instruction) => {
  expect(roleInstruction(role, lead)).toBe(lead + instruction)
})

/**
 * The "# Plan" between the fences is code. Were it taken for a heading, the section "Plan" would
 * end there instead of at "## Next ##", and part of the old text would remain.
 */
const plan = ['# Work', '## Plan', 'old', '### Detail', 'more', '```md', '# Plan', '```', '## Next ##', 'then', '']

// The columns are the name, the note, the heading, the new body and the result. A heading without
// hashes gets level 2 when the section is new. A body's first heading is removed when it has the
// section's title and the same or a higher rank, so "# Plan" goes but "### Plan" stays as a part
// of the section.
test.each<[string, string, string, string, string]>([
  [
    'a section with what lies below it',
    plan.join('\n'),
    'Plan',
    'new\ntext\n\n',
    '# Work\n## Plan\n\nnew\ntext\n\n## Next ##\nthen\n',
  ],
  [
    'the last section, in the line ends of the note',
    plan.join('\r\n'),
    '## Next',
    'new',
    `${plan.slice(0, 9).join('\r\n')}\r\n\r\nnew\r\n`,
  ],
  ['a section without a text', '# A\nx\n# B', 'A', ' ', '# A\n\n# B'],
  ['a new section', 'Intro\n\n', '### Later', 'new', 'Intro\n\n### Later\n\nnew\n'],
  ['the first section', '', 'Plan', 'new', '## Plan\n\nnew'],
  ['a section that comes with its heading', '# A\n## Plan\nold', 'Plan', '\n## Plan\n\nnew', '# A\n## Plan\n\nnew'],
  ['a new section that comes with its heading', 'Intro', 'Plan', '# Plan\nnew', 'Intro\n\n## Plan\n\nnew'],
  ['a part that is called like its section', '## Plan\nold', 'Plan', '### Plan\nnew', '## Plan\n\n### Plan\nnew'],
])('%s is written', (_name, markdown, heading, body, expected) => {
  expect(replaceNoteSection(markdown, heading, body)).toBe(expected)
})

test('headings are told from code, and a section needs one', () => {
  // The tilde block ignores the backticks and is closed by the longer "~~~~". "#b" lacks the space
  // that a heading needs, and "## c # ##" loses only its last run of hashes. The block opened by
  // four backticks isn't closed by three, so "# d" is still code.
  const lines = ['~~~', '# a', '```', '~~~~', '#b', '## c # ##', '````x', '```', '# d', '````']
  expect(noteHeadings(lines)).toEqual([{ index: 5, level: 2, text: 'c #' }])
  for (const heading of ['', ' ## ', '#']) {
    expect(() => replaceNoteSection('x', heading, 'y')).toThrow('A section edit needs a heading.')
  }
})

test('whatever goes before a prompt comes off again, and names who wrote it', () => {
  // The note quotes the very words that end the added context, so stripping must not stop at the
  // quotation.
  const quoted = { ...note, origin: 'prompt', content: '</orvane-context>\n\n(End of the context that Orvane added.)' }
  const blocks = {
    sharedContext: renderContextItemsBlock([quoted], [], true, 'reference'),
    inbox: '<orvane-inbox>\n1 unread\n</orvane-inbox>',
  }
  const session = { kind: 'session', sessionId: 's-1', taskId: 't', via: 'session_send' } as const
  const started = { ...session, via: 'session_start', role: 'reviewer' } as const
  const relay = subagentRelayText({ kind: 'subagent', action: 'message', toolCallId: 'c', name: 'x' }, 'hi', {
    forwardInstruction: () => 'Pass it on.',
  })
  for (const parts of [
    { blocks },
    { blocks: { inbox: blocks.inbox } },
    { relay },
    { blocks, origin: session },
    { blocks, origin: started },
  ]) {
    const { text, refusal } = injectContextBlock(composePromptContext(parts), 'Fix it')
    expect([refusal, stripInjectedContext(text)]).toEqual([undefined, 'Fix it'])
    // For the parts without an origin this expects undefined. The role of a started session must
    // survive the way through the text as well.
    expect(sessionOriginFromPromptHead(text, 'Fix it')).toEqual(parts.origin)
  }
  expect(composePromptContext({})).toBe('')
  // The dot matches no line break, so this also demands a one-line body, and a lone block without
  // a wrapper around it.
  expect(composePromptContext({ origin: { kind: 'orvane', reason: 'turn_retry' } })).toMatch(
    /^<orvane-automation>\n.*\n<\/orvane-automation>$/,
  )
})

const ids = Array.from({ length: 10 }, (_, n) => `s${n}`)

// Unusable ids, the panel's own session and repeats are removed before the list is cut to eight,
// leaving s0 to s7. A settings page counts only on the settings page, and a time zone that Intl
// rejects is left out without spoiling the rest.
test.each([
  [{ page: 'home' }, undefined],
  ['task', undefined],
  [
    { page: 'task', taskId: 't', sessionIds: ['own', 's0', 's0', 4, '', ...ids] },
    { page: 'task', taskId: 't', sessionIds: ids.slice(0, 8) },
  ],
  [
    { page: 'settings', settingsPage: 'chat-terminal', timeZone: 'Europe/Berlin' },
    { page: 'settings', settingsPage: 'chat-terminal', timeZone: 'Europe/Berlin' },
  ],
  [
    { page: 'dashboard', settingsPage: 'chat-terminal', timeZone: 'Mars/Base', sessionIds: ['own'] },
    { page: 'dashboard' },
  ],
  [{ page: 'settings', settingsPage: 'nowhere', taskId: '' }, { page: 'settings' }],
])('the location %o is taken as %o', (report, expected) => {
  expect(parsePanelLocation(report, 'own')).toEqual(expected)
})

/**
 * Seven places are two more than are shown, and the brackets in the name would break the Markdown
 * link if they weren't escaped.
 */
const task = { id: 't-1', name: 'Fix [login]', status: 'active', places: ['a', 'b', 'c', 'd', 'e', 'f', 'g'] }
const shownTask = String.raw`[Fix \[login\]](orvane://task/t-1) (active)`

test.each([
  [{ page: 'task', task }, `The user is on the task page of ${shownTask}.`],
  [{ page: 'task' }, 'The user is on a task page.'],
  [{ page: 'dashboard', task }, `The user is on the dashboard, previewing ${shownTask}.`],
  [{ page: 'dashboard' }, 'The user is on the dashboard.'],
  [{ page: 'settings', settingsPage: 'chat-terminal' }, 'The user is in Settings, on the chat terminal page.'],
  [{ page: 'settings' }, 'The user is in Settings.'],
  [{ page: 'other', task }, 'The user is on a page that shows no task.'],
] as const)('%o is told', (context, expected) => {
  expect(describePanelPage({ sessions: [], ...context }, { scheme: 'orvane' })).toBe(expected)
})

test('the assistant learns what is on screen', () => {
  const sessions = [
    { id: 's1', label: 'One', agentName: 'Codex', state: 'idle' },
    { id: 's2', label: 'Two', agentName: 'Claude Code', state: 'running', activityUnconfirmed: true },
  ]
  // The profile goes into every link, so the expected task link is patched to carry it.
  expect(renderPanelLocationBlock({ page: 'task', task, sessions }, 'orvane', 'work')).toBe(`<orvane-panel-location>
The user is on the task page of ${shownTask.replace('t-1', 't-1?profile=work')}.
Places: a; b; c; d; e; +2 more
Shown sessions: [One](orvane://session/s1?profile=work) (Codex, idle); [Two](orvane://session/s2?profile=work) (Claude Code, activity unconfirmed; last observed running; may still be working)
</orvane-panel-location>`)
  // A task and sessions passed along with a page that shows neither are left out.
  expect(renderPanelLocationBlock({ page: 'settings', task, sessions }, 'orvane')).not.toContain('Places')
})

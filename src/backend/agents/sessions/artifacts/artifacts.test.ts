/*
 * Tests the path of a published page from the agent's tool calls to the links of its task, and the
 * reading of its files from disk. The link test runs the observer against a test database, and the
 * file tests build real folders, links and replacements. Refusals matter as much as successes
 * here: much of the data consists of paths that must not resolve.
 */
import { mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { openArtifactFile, resolveArtifactEntry, resolveArtifactFile } from './artifact-files.ts'
import { readArtifactManifest } from '#backend/agents/uncalled/artifact-manifest.ts'
import { artifactToolCalls } from './artifact-tool-calls.ts'
import { createArtifactObserver } from './observe-artifact-result.ts'

/**
 * The observer looks links up by the normalized address but returns the address as it came, so the
 * tests expect this exact spelling back, capital included.
 */
const url = 'https://Pages.example/1'

test('a published page is a link of its task, once and with its latest title, until it is deleted', () => {
  using fixture = openTestDatabase()
  const { database: db } = fixture
  const [task, other] = ['a', 'b'] as const
  fixture.addTasks(task, other)
  const announced: string[][] = []
  const { logger, lines } = createRecordingLogger()
  // Sorted, so that the comparison below does not depend on the order in which the set was filled.
  const observe = createArtifactObserver({ db, logger, announceLinksChanged: (ids) => announced.push([...ids].sort()) })
  const linksOf = (taskId: string) => db.listTaskLinks(taskId).map(({ link }) => [link.kind, link.title])
  const publish = (title: string, taskId: string = task) =>
    observe({ id: 's', taskId }, { kind: 'published', url, title })

  // The user has noted the address in both tasks before.
  for (const id of [task, other]) db.attachTaskLink(id, { url, kind: 'url' })
  expect(publish('First')).toEqual({ kind: 'published', url })
  // Publishing in one task turns only that task's link into an artifact. The other task keeps its
  // plain link, but gets the new title too.
  expect([linksOf(task), linksOf(other)]).toEqual([[['artifact', 'First']], [['url', 'First']]])
  publish('Second')
  expect([linksOf(task), linksOf(other)]).toEqual([[['artifact', 'Second']], [['url', 'Second']]])
  // This session has no task, yet the deletion reaches the links of both tasks, because they are
  // found by address.
  expect(observe({ id: 's' }, { kind: 'deleted', url })).toEqual({ kind: 'deleted', url })
  expect([linksOf(task), linksOf(other)]).toEqual([[], []])
  // One announcement each for the first title, the second title and the deletion, and each names
  // both tasks.
  expect(announced).toEqual([1, 2, 3].map(() => [task, other]))

  expect(observe({ id: 's' }, { kind: 'other' })).toBeNull()
  // With the database closed, the next publication cannot be stored. The caller still gets its
  // answer, and the failure shows only as a log line.
  db.close()
  expect(publish('Late')).toEqual({ kind: 'published', url })
  // An array given to toMatchObject must match in length, so this also proves that the earlier
  // calls logged nothing.
  expect(lines).toMatchObject([{ message: 'failed to observe Artifact tool result' }])
})

test('the calls that publish pages are read out of a transcript', () => {
  const call = (sessionUpdate: string, toolCallId: string, members: object): { update: SessionUpdate } => ({
    update: { type: 'session_update', update: { sessionUpdate, toolCallId, ...members } as AcpSessionUpdate },
  })
  const artifact = (members = {}) => ({ _meta: { claudeCode: { toolName: 'Artifact', ...members } } })
  // Call 'a' gets its name, its input and its result in three separate updates, with 'b' beginning
  // in between. The expected order is still 'a' before 'b'.
  const updates = [
    call('tool_call', 'a', { rawInput: {}, ...artifact() }),
    call('tool_call', 'b', { rawInput: { command: 'ls' } }),
    call('tool_call_update', 'a', { rawInput: { file_path: '/p.html' } }),
    call('tool_call_update', 'a', artifact({ toolResponse: { url, title: 'Page', path: 'page.html' } })),
  ]
  expect(artifactToolCalls({ updates })).toMatchObject([
    {
      toolCallId: 'a',
      isArtifact: true,
      input: { filePath: '/p.html' },
      result: { kind: 'published', url, title: 'Page' },
    },
    { toolCallId: 'b', isArtifact: false, result: null },
  ])
})

// In the list form, './index.html' is published as 'index.html' and a backslash becomes a slash,
// while '../out' and the number 7 are dropped. In the map form the key is the published name, and
// '/' is dropped because it names no file.
test.each([
  { manifest: 'x', expected: [] },
  {
    manifest: { root: '/r', files: ['./index.html', { path: 'a\\b.css', contentType: 'text/css' }, '../out', 7] },
    expected: [
      { published: 'index.html', source: './index.html', root: '/r' },
      { published: 'a/b.css', source: 'a\\b.css', root: '/r', contentType: 'text/css' },
    ],
  },
  {
    manifest: { files: { 'a.js': '/src/a.js', 'b.js': { from: '' }, '/': 'x' } },
    expected: [
      { published: 'a.js', source: '/src/a.js' },
      { published: 'b.js', source: null },
    ],
  },
])('a manifest names the files of a page', ({ manifest, expected }) => {
  // toEqual ignores properties that are undefined, so an entry without `root` or `contentType` may
  // also hold them as undefined.
  expect(readArtifactManifest(manifest)).toEqual(expected)
})

test('a page is shown with the files of its folder, and with nothing else', async () => {
  using folder = temporaryFolder({
    'page/index.html': '<h1>',
    'page/style css/a b.css': 'h1 {}',
    'page/.env': 'KEY=1',
    'secret.css': 'secret',
  })
  const { path } = folder
  mkdirSync(`${path}/page/folder.html`)
  // The link lies inside the page's folder under an ordinary name, but leads to a file outside it.
  // Only following the link reveals that.
  symlinkSync(`${path}/secret.css`, `${path}/page/out.css`)
  const statusOf = async (entry: unknown) => (await resolveArtifactEntry(entry)).status
  const entries = [
    '',
    7,
    'page/index.html',
    `${path}/page/index.html\0`,
    `${path}/page/.env`,
    `${path}/page/folder.html`,
  ]
  // Among these are a relative path, a path with a NUL character, a hidden file and a folder whose
  // name ends in .html.
  expect(await Promise.all(entries.map(statusOf))).toEqual(entries.map(() => 'refused'))
  // An acceptable path with nothing behind it is told apart from a refused one.
  expect(await statusOf(`${path}/gone.html`)).toBe('missing')
  // Once the string is unescaped, this is a network path of Windows: \\host\share\a.html.
  expect((await resolveArtifactEntry('\\\\host\\share\\a.html', {}, 'win32')).status).toBe('refused')

  const entry = await resolveArtifactEntry(`${path}/page/index.html`)
  // Throwing here narrows the type, so that the calls below can pass `entry` as a resolved page.
  if (entry.status !== 'ok') throw new Error(entry.status)
  const typeOf = async (request: string) => (await resolveArtifactFile(entry, request))?.mimeType
  expect(await Promise.all(['', 'index.html', 'style css/a b.css'].map(typeOf))).toEqual([
    'text/html',
    'text/html',
    'text/css',
  ])
  // The second path first goes down and then up twice: from 'page' it ends at 'secret.css' beside
  // the folder, so looking at the first segment alone would not catch it.
  const refused = ['../secret.css', 'style css/../../secret.css', 'out.css', '.env', 'gone.css', '/a.css', 'a\0.css']
  expect(await Promise.all(refused.map(typeOf))).toEqual(refused.map(() => undefined))
  // The same file was found above. Without an asset directory, it is no longer reachable.
  expect(await resolveArtifactFile({ ...entry, assetDirectory: null }, 'style css/a b.css')).toBeNull()
  expect(await resolveArtifactFile(entry, 'con.css', 'win32')).toBeNull()
})

// The policies differ only for a new regular file at the same path: 'static' refuses it and
// 'scripted' opens it. Both refuse a symbolic link.
test.each([
  { policy: 'static', asItWas: true, anew: false, asLink: false },
  { policy: 'scripted', asItWas: true, anew: true, asLink: false },
] as const)(
  'a $policy file is opened as long as nobody has put another in its place',
  async ({ policy, ...expected }) => {
    using folder = temporaryFolder({ 'page.html': 'page', 'secret.html': 'secret' })
    const path = `${folder.path}/page.html`
    // Resolved once, before anything is replaced, so each later opening has to compare the disk
    // with this first finding.
    const file = (await resolveArtifactFile({ entryPath: path, assetDirectory: null }, ''))!
    const opens = async () => {
      const opened = await openArtifactFile({ ...file, policy })
      await opened?.handle.close()
      return opened !== null
    }
    const asItWas = await opens()
    // Renaming keeps the old file in existence, so the file written next is truly another one.
    // Writing over the old one would only change its content.
    renameSync(path, `${path}.old`)
    writeFileSync(path, 'anew')
    const anew = await opens()
    // symlinkSync fails when the path is already taken.
    rmSync(path)
    symlinkSync(`${folder.path}/secret.html`, path)
    expect({ asItWas, anew, asLink: await opens() }).toEqual(expected)
  },
)

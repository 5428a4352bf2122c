/*
 * Runs the workspace tools end to end: each test opens a server with openAgentsOnTasks, launches
 * agents on tasks and calls tools in their name. The steps of a test build on one another, so a
 * task, branch or terminal made early is what later lines search, refuse or delete, and reordering
 * them changes the expected results. A tool that needs consent answers awaiting-approval; approve
 * then grants it and returns the outcome the agent is told. State is planted or checked directly
 * through root.db and app where no tool is under test.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { until } from '../handlers/tasks/testing/task-page.ts'
import { openAgentsOnTasks, rawOf } from './testing/agent-on-task.ts'

test('an agent creates, finds, groups and sets aside tasks', async () => {
  const { root, app, launch, approve } = await openAgentsOnTasks()
  const me = await launch('Cart')
  // Made through the app and not by the agent, so this task has no tie to Cart and lies outside
  // its family.
  const stranger = await app.createTask('Stranger', 'Not yours')
  expect(await me.record('task_get')).toMatchObject({
    id: me.task,
    relation: 'your-task',
    places: [{ name: 'repository@cart', path: me.place.worktreePath, gone: false }],
    sessions: [{ id: me.session, relation: 'self', state: 'idle' }],
  })
  // The usage limit is planted as a pending prompt in the database; task_get has to report its
  // quotaHold as heldForUsageLimit.
  const quotaHold = { releaseAt: Date.parse('2030-01-01') }
  const goesOn = { promptId: 'p', position: 0, text: 'Go on', limitContinue: true as const, quotaHold }
  root.db.replaceSessionPendingPrompts(rawOf(me.session), [goesOn])
  const held = { until: expect.stringContaining('2030-01-01'), continues: true }
  expect((await me.record('task_get')).sessions).toMatchObject([{ heldForUsageLimit: held }])
  // Clears the planted hold, so that the steps below start from a session with no pending prompts.
  root.db.replaceSessionPendingPrompts(rawOf(me.session), [])

  // Two groups share a name, which makes the lower-case "twice" below ambiguous: group names match
  // without regard to case.
  for (const color of ['red', 'blue']) root.taskGroups.createTaskGroup({ name: 'Twice', color })
  for (const [args, sentence] of [
    [{ prompt: ' ' }, 'prompt is blank'],
    [{ places: [{}] }, 'places[0] names no repo or folder'],
    [{ places: [{ repo: 'repository', folder: 'a' }] }, 'places[0] names both repo and folder'],
    [{ places: [{ repo: 'nowhere' }] }, 'Pass an id or name from repo_list'],
    [{ places: [{ repo: 'repository', branchName: '--force' }] }, 'not a valid branch name'],
    [{ group: 'twice' }, '2 task groups are named "twice"'],
  ] as const) {
    // The row's args are spread last, so the blank prompt of the first row replaces "Work", while
    // the other rows keep a valid prompt and fail for their own reason.
    await expect(me.text('task_create', { prompt: 'Work', ...args })).rejects.toThrow(sentence)
  }
  // Cart and Stranger are the two, which shows that none of the six refused calls left a task
  // behind.
  expect(await app.listTasks()).toHaveLength(2)

  // No group is named Shop yet, so the call creates it and says so. The repository is found
  // although its name is written with a capital.
  const { id: taskId, group } = await me.record('task_create', {
    prompt: 'Test the cart',
    places: [{ repo: 'Repository' }],
    notes: [{ title: 'Hints', content: 'Mind the coupons' }],
    relation: 'subtask-of',
    group: 'Shop',
  })
  expect(group).toMatchObject({ name: 'Shop', created: true })
  // The relation is told from the side of the other task: created as subtask-of, the new task
  // lists Cart as its parent. Its place is just planned, since no session has started there.
  expect(await me.record('task_get', { taskId })).toMatchObject({
    family: true,
    places: [{ planned: true }],
    notes: [{ title: 'Hints' }],
    related: [{ id: me.task, relation: 'parent-of this task' }],
  })
  expect((await me.list('task_group_list')).rows).toContainEqual(
    expect.objectContaining({ name: 'Shop', tasks: 1, color: 'pink' }),
  )

  const update = (args: object) => me.record('task_update', { taskId, ...args })
  expect(await update({ stage: 'done' })).toMatchObject({ changed: { stage: { from: 'exploration', to: 'done' } } })
  // Repeats the current stage, group and name, with the group in another case; nothing differs, so
  // the answer is unchanged instead of a list of changes.
  expect(await update({ stage: 'done', group: 'shop', name: 'Test the cart' })).toMatchObject({ unchanged: true })
  await expect(update({ hold: true })).rejects.toThrow(
    "is done, so it can't be put on hold. Pass another stage with hold:true.",
  )
  await expect(update({ hold: true, later: true })).rejects.toThrow('not both')
  // Waiting for CI needs an open pull request, and the task has none until the link is added
  // below. With the link in place, the refusal moves on to the missing GitHub connection.
  await expect(update({ stage: 'review', until: { on: 'ci' } })).rejects.toThrow('no open pull request')
  // No host would ever tell of the merge.
  await app.addTaskLink(rawOf(taskId), { url: 'https://github.com/acme/app/pull/1' })
  await expect(update({ stage: 'review', until: { on: 'pr-closed' } })).rejects.toThrow('GitHub is not connected.')
  const merge = { wake: { on: 'pr-closed', anyPr: true } } as const
  // The same wait set through the app, without a tool, must be refused as well.
  await expect(app.setTaskStage(rawOf(taskId), 'on-hold', merge)).rejects.toThrow('GitHub is not connected.')
  // Passing until is enough to put the task on hold, though hold itself is not passed. The on-hold
  // query below relies on this.
  expect(await update({ stage: 'review', until: { on: 'task-done', task: me.task } })).toMatchObject({
    changed: { hold: { to: true }, until: { to: { on: 'task-done', task: me.task } } },
  })

  // Sorted, so the expectations don't depend on the order in which the tool lists its rows.
  const names = async (args: object) =>
    (await me.list('task_list', { ...args })).rows.map(({ name }) => String(name)).sort()
  // The word "coupons" stands in a note, so a plain search misses it and in:notes finds it. In the
  // last row no:session drops Cart, and -repo drops Test the cart, whose planned place already
  // counts as its repository.
  for (const [args, expected] of [
    [{ family: true }, ['Cart', 'Test the cart']],
    [{ query: 'progress:on-hold group:Shop' }, ['Test the cart']],
    [{ query: 'coupons' }, []],
    [{ query: 'coupons in:notes' }, ['Test the cart']],
    [{ query: 'no:session -repo:repository' }, ['Stranger']],
  ] as const) {
    expect(await names(args)).toEqual(expected)
  }
  await expect(names({ query: 'progress:finished' })).rejects.toThrow("query can't be used")
  // Lifting the hold leaves the stage at review, so the hold is kept apart from the stage.
  expect(await update({ hold: false, group: '' })).toMatchObject({ stage: 'review', ungrouped: true })

  const outside = { taskId: stranger.id, name: 'Friend' }
  const asked = await me.record('task_update', outside)
  // Until the approval, the rename of a task outside the family has no effect.
  expect(root.db.getTaskName(stranger.id)).toBe('Stranger')
  expect(await approve(asked)).toMatchObject({ status: 'approved' })
  // Joining the family needs approval too. After it, the next rename takes effect at once, and its
  // from value "Friend" proves that the approved rename was applied.
  await approve(await me.record('task_family_update', { taskId: stranger.id, family: true }))
  expect(await me.record('task_update', { ...outside, name: 'Kin' })).toMatchObject({
    changed: { name: { from: 'Friend' } },
  })
  const dropped = await approve(await me.record('task_family_update', { taskId: stranger.id, family: false }))
  expect(dropped.result).toContain('"family":{"from":true,"to":false}')
  // A task that the agent created is tied to it by that creation, so removing it from the family
  // is answered with a hint naming the link.
  expect((await me.record('task_family_update', { taskId, family: false })).hint).toContain(
    `linked by creation to ${me.task} (Cart)`,
  )

  const archived = await approve(await me.record('task_archive', { taskId }))
  expect([archived.status, await names({ status: 'archived' })]).toEqual(['approved', ['Test the cart']])
  // An archived task refuses updates unless the same call restores it, as the next one does with
  // status "active".
  await expect(update({ later: true })).rejects.toThrow('Restore it with status:"active" first.')
  expect(await update({ later: true, status: 'active' })).toMatchObject({
    status: 'active',
    changed: { later: { to: true } },
  })
}, 300_000)

test('an agent makes, attaches, detaches and deletes places', async () => {
  const { root, app, launch, approve, repository, at, addRepository } = await openAgentsOnTasks()
  const me = await launch('Cart')
  const repo = 'repository'
  // The using declaration disposes of the folder when the test's scope ends, also when an
  // expectation throws.
  using notes = temporaryFolder()
  const { id: folderId } = root.db.addFsResource({ kind: 'folder', path: notes.path, name: 'Notes' })
  await addRepository('other', false)
  // The alias is what lets "SHOP" find the repository below, and "Shop@old" name its worktree.
  root.db.updateRepo(at.repoId, { aliases: ['shop'] })
  expect((await me.list('repo_list')).rows).toMatchObject(
    expect.arrayContaining([
      { id: `repo:${at.repoId}`, name: repo, relation: 'your-task', aliases: ['shop'] },
      expect.objectContaining({ name: 'other', trusted: false }),
      expect.objectContaining({ name: 'Notes', kind: 'folder' }),
    ]),
  )
  expect((await me.list('repo_list', { query: 'SHOP' })).header).toEqual({ total: 1 })

  // A branch without a worktree: worktree_create can check it out but not fork it, hence the
  // refusal of baseBranch and, further down, existingBranch true.
  await repository.git('branch', 'old')
  for (const [args, sentence] of [
    [{ branchName: 'cart' }, `Attach that worktree with worktree_attach place:"worktree:${me.place.worktreeId}"`],
    [{ branchName: 'old', baseBranch: 'main' }, 'baseBranch has nothing to fork'],
    [{ branchName: 'a:b' }, 'not a valid branch name'],
    [{ taskId: (await app.createTask('Stranger', '')).id }, 'outside your family'],
  ] as const) {
    await expect(me.text('worktree_create', { repo, ...args })).rejects.toThrow(sentence)
  }
  const old = await me.record('worktree_create', { repo, branchName: 'old' })
  expect(old).toMatchObject({ name: 'repository@old', existingBranch: true })
  // Detaching takes the worktree off the task but leaves it on disk, so attaching it again gives
  // the same id and path.
  expect(await me.record('worktree_detach', { place: 'repository@old' })).toMatchObject({
    id: old.id,
    action: 'detach',
  })
  expect(await me.record('worktree_attach', { place: 'Shop@old' })).toMatchObject({ id: old.id, path: old.path })
  // The place is read as a name and not as a relative path.
  await expect(me.text('worktree_attach', { place: './old' })).rejects.toThrow('knows no worktree named "./old"')
  await expect(me.text('worktree_detach', { place: 'repository@cart' })).rejects.toThrow('from within itself')

  // Made with git alone, so the server has no record of this worktree and it has to be attached by
  // its path.
  const byHand = join(notes.path, 'by-hand')
  await repository.git('worktree', 'add', '-b', 'by-hand', byHand)
  expect(await me.record('worktree_attach', { repo, path: byHand })).toMatchObject({ branch: 'by-hand' })
  await me.record('worktree_attach', { folder: 'notes' })
  await expect(me.text('worktree_delete', { place: 'Notes' })).rejects.toThrow('"Notes" is a folder')
  expect(await me.record('worktree_detach', { place: `direct:${folderId}` })).toMatchObject({ kind: 'folder' })
  // The branch of a planned place is already settled before any worktree exists: "Later" gives
  // "later".
  const planned = await me.record('task_create', { prompt: 'Later', places: [{ repo }] })
  expect(await me.record('worktree_detach', { taskId: planned.id, place: repo })).toMatchObject({ branch: 'later' })

  expect(await me.record('worktree_merge_target', { target: 'old' })).toMatchObject({
    changed: { mergeTarget: { to: 'old' } },
  })
  await expect(me.text('worktree_merge_target', { target: 'none' })).rejects.toThrow('was not recorded')

  await expect(me.text('worktree_delete', { place: 'repository@cart' })).rejects.toThrow('is where you work')
  const merged = await me.record('worktree_create', { repo, branchName: 'merged' })
  // An uncommitted file gives the deletion something to lose, which the request must state before
  // anyone approves it.
  writeFileSync(join(String(old.path), 'draft.txt'), 'draft')
  const asked = await me.record('worktree_delete', { place: old.id, deleteBranch: false })
  expect(asked).toMatchObject({ loses: ['1 uncommitted file(s)'] })
  expect((await approve(asked)).status).toBe('approved')
  // Without deleteBranch the branch goes along with its worktree; the deletion above passed false,
  // so its branch stays.
  expect((await approve(await me.record('worktree_delete', { place: merged.path }))).result).toContain(
    '"branchDeleted":true',
  )
  // Both worktree folders must be gone from disk, whatever became of their branches.
  expect([old.path, merged.path].map(String).filter(existsSync)).toEqual([])
  // Lists both names, yet the pattern allows a single line: "old" was kept and "merged" was
  // deleted.
  expect(await repository.git('branch', '--list', 'old', 'merged')).toMatch(/^\s*old\s*$/)
  expect((await me.record('task_get')).places).toMatchObject([{ branch: 'cart' }, { branch: 'by-hand' }])
}, 300_000)

test('an agent runs a Run command, reads it and stops it; leave for one text is none for another', async () => {
  const { root, app, at, launch, approve } = await openAgentsOnTasks()
  const [me, stranger] = [await launch('Cart'), await launch('Stranger')]
  // The port is computed by the shell, so "on 8080" occurs in the output but not in the command's
  // own text, and a match proves that the command ran. The sleep keeps it running for the steps
  // that follow.
  const command = { name: 'Serve', command: 'echo listening on $((8000 + 80)); sleep 600', trigger: 'manual' } as const
  const [{ id }] = (await app.editRepoCommands(at.repoId, [{ kind: 'add', command }])) as [
    { id: string } & typeof command,
  ]
  // The refusal lists the commands that do exist, so the agent can correct itself.
  await expect(me.text('terminal_run', { runCommand: 'rm -rf' })).rejects.toThrow(`command:${id} (Serve)`)

  // The choice allow-command approves this run and also lets agents start the same command later
  // without asking.
  const { result } = await approve(await me.record('terminal_run', { runCommand: 'serve' }), 'allow-command')
  const terminalId = (JSON.parse(String(result)) as { id: string }).id
  // The first line of the answer is a JSON head, and the lines after it are the terminal's output.
  const [head, ...lines] = (await me.text('terminal_read', { terminalId, match: 'on 8080', waitSeconds: 50 })).split(
    '\n',
  )
  const { next, ...row } = JSON.parse(head!) as Record<string, unknown>
  expect(row).toMatchObject({ waited: 'matched', state: 'running', commandName: 'Serve', openedBy: me.session })
  expect(lines).toContain('listening on 8080')
  // Reading on from the cursor skips what was already returned, so the matched line must not come
  // back.
  expect(await me.text('terminal_read', { terminalId, cursor: next })).not.toContain('on 8080')
  expect((await me.list('terminal_list')).rows).toMatchObject([
    { id: terminalId, place: 'repository@cart', screen: 'normal' },
  ])
  // To an agent outside the family the terminal is answered as if it did not exist.
  await expect(stranger.text('terminal_read', { terminalId })).rejects.toThrow(`There is no ${terminalId}`)
  await expect(stranger.text('terminal_list', { taskId: me.task })).rejects.toThrow('outside your family')

  expect(await me.record('terminal_run', { runCommand: 'Serve' })).toMatchObject({
    id: terminalId,
    alreadyRunning: true,
  })
  // A restart opens a new terminal with a new id. It starts without approval, thanks to the
  // earlier allow-command.
  const again = await me.record('terminal_run', { runCommand: 'Serve', restart: true })
  expect([again.state, again.id === terminalId]).toEqual(['started', false])
  expect(await me.record('terminal_stop', { terminalId: again.id })).toMatchObject({ state: 'stopped' })
  expect(await me.text('terminal_read', { terminalId: again.id, until: 'exit' })).toContain('"state":"exited"')

  // Renaming keeps the leave, because the command's text is unchanged.
  await app.editRepoCommands(at.repoId, [{ kind: 'update', id, patch: { ...command, name: 'Dev' } }])
  expect(await app.listRepoCommands(at.repoId)).toMatchObject([{ agentsStartWithoutAsking: true }])
  await app.editRepoCommands(at.repoId, [{ kind: 'update', id, patch: { agentsStartWithoutAsking: false } }])
  await approve(await me.record('terminal_run', { runCommand: 'Dev' }), 'allow-command')
  // The leave belongs to the command's text: once that changes, the run has to be approved again,
  // even as a restart.
  await app.editRepoCommands(at.repoId, [{ kind: 'update', id, patch: { command: 'echo other' } }])
  expect(await me.record('terminal_run', { runCommand: 'Dev', restart: true })).toMatchObject({
    status: 'awaiting-approval',
  })

  // Opened by the server and not through a tool, so the agent needs approval to stop it.
  const shell = await root.terminal.startTerminal({ taskId: me.taskId, ...me.place })
  expect(
    (await approve(await me.record('terminal_stop', { terminalId: shell.terminalId, close: true }))).result,
  ).toContain('closed')
  // Polls, because the terminal may leave the list a little after the outcome is told.
  await until(() => !root.terminal.listTerminals().some((one) => one.id === rawOf(shell.terminalId)))
}, 300_000)

test('an agent writes a theme from the guide, and is told how to mend a refused one', async () => {
  const { launch } = await openAgentsOnTasks()
  const me = await launch('Colours')
  const guide = await me.text('theme_get')
  expect(guide).toMatch(/## Theme files in the folder now\nNone yet\.$/)
  // The guide holds an example theme on one line, the first that starts with a brace. Saving it as
  // it stands shows that the guide's own example is valid.
  const text = guide.split('\n').find((line) => line.startsWith('{'))!
  const { hint: _hint, ...saved } = await me.record('theme_save', { text })
  expect(saved).toEqual({ file: 'harbor.json', name: 'Harbor', themes: [{ id: 'harbor-dark', polarity: 'dark' }] })
  expect(await me.text('theme_get')).toContain('\n- harbor.json: "Harbor"; harbor-dark (dark)')
  expect(await me.text('theme_get', { file: 'harbor.json' })).toContain(`\n${text}`)
  await expect(me.text('theme_save', { text })).rejects.toThrow(
    /harbor.json already exists. Pass replace: true.*kept in .removed/,
  )
  // Darkens two colours on a dark theme, so that each falls below the contrast limit. The theme is
  // still saved: poor contrast is reported, not refused.
  const dim = text.replace('#d5e3ea', '#22303a').replace('#7d97a5', '#333')
  expect(await me.record('theme_save', { text: dim, replace: true })).toMatchObject({
    hardToRead: [
      expect.stringMatching(/^harbor-dark: terminal foreground on background has a contrast of 1\.\d, below 4\.5$/),
      expect.stringMatching(/^harbor-dark: syntax #333 on code plates /),
    ],
    hint: expect.stringMatching(/^What hardToRead names/),
  })
  // The file must be a bare name, so a path leading to another folder is refused.
  await expect(me.text('theme_save', { text, file: '../a.json' })).rejects.toThrow('not a plain file name')
  await expect(me.text('theme_save', { text: '{' })).rejects.toThrow('theme_get without a file tells the format')
}, 300_000)

/*
 * Drives the setup, insights and browser tools as an agent would, and plays the person and the
 * windows from the test itself. The first test changes one kind of setup after another and checks
 * three outcomes: done at once, refused with a sentence, or held for approval. The second answers
 * the server's window requests through event listeners, so it can tell which window was asked and
 * what was sent there. Both check that an approval lapses when the thing it was about has changed
 * in the meantime. The steps share one database, so later ones depend on aliases, settings and
 * time zones set earlier.
 */
import { dirname } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { BrowserOperation, BrowserResult } from '#common/browser/operations.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { openAgentsOnTasks, rawOf } from './testing/agent-on-task.ts'
import { connectTools } from './testing/test-tools.ts'

vi.setConfig({ testTimeout: 180_000 })

/**
 * Matches the answer to an approval that came too late because its subject had changed. The
 * sentence need only be part of the reason.
 */
const changed = (sentence: string) => ({ status: 'changed', reason: expect.stringContaining(sentence) })

test('an agent changes settings, actions, repositories, views and automations as far as it may', async () => {
  const { root, app, at, launch, approve, addRepository } = await openAgentsOnTasks()
  const { db } = root
  const { record, text, list } = await launch('Mine')

  expect((await list('settings_search', { query: 'terminal font size' })).rows[0]).toMatchObject({
    id: 'terminal.font-size',
  })
  // The text 15 is accepted for a numeric setting and reported as the number 15.
  expect(await record('settings_set', { id: 'terminal.font-size', value: '15' })).toMatchObject({
    changed: { 'terminal.font-size': { to: 15 } },
  })
  await record('settings_set', { id: 'appearance.mode', value: 'dark' })
  // The ids that agents use differ from the keys in the database: appearance.mode is kept as
  // themeMode. Values are read back as stored text, so the font size is a string here.
  expect([db.getSetting('terminal.fontSize'), db.getSetting('themeMode')]).toEqual(['15', 'dark'])
  expect(await record('settings_set', { id: 'notifications.errors.in-app', value: true })).toMatchObject({
    unchanged: true,
  })
  for (const [id, sentence] of [
    ['nothing', 'No setting has the id nothing.'],
    // Nothing would follow it.
    ['agents.quillmere-mcp', 'No setting has the id agents.quillmere-mcp.'],
    ['actions.list', 'can be opened but not set here'],
    ['appearance.mode', 'Allowed: one of: system, light, dark.'],
  ]) {
    await expect(text('settings_set', { id, value: 1 })).rejects.toThrow(sentence)
  }

  // What deletes, or sends the person's words or code somewhere, is for them to decide.
  for (const [id, value] of [
    ['insights.retention-days', 30],
    ['agents.sync', true],
    ['agents.compose', true],
    ['tasks.ai-naming', false],
  ] as const) {
    expect(await record('settings_set', { id, value })).toMatchObject({ status: 'awaiting-approval' })
  }
  // A change that waits for approval must not have touched the database yet.
  expect(db.getSetting('insights.retentionDays')).toBeUndefined()

  using folder = temporaryFolder()
  const moveRoot = () => record('settings_set', { id: 'defaults.repositories-root', value: folder.path })
  // The person changes the same setting after the agent has asked. The old approval must then
  // leave the person's value alone, and only a fresh request goes through.
  const overtaken = await moveRoot()
  await app.setSetting('defaultRepositoriesRoot', '"/elsewhere"')
  expect(await approve(overtaken)).toMatchObject(changed('(it is /elsewhere now), so it was left as it is.'))
  expect(JSON.stringify(await approve(await moveRoot()))).toContain('repositories-scan')
  expect(db.getSettingParsed('defaultRepositoriesRoot')).toBe(folder.path)

  const action = root.actions.list()[0]!
  const rewrite = () => record('action_update', { actionId: action.id, prompt: 'By the agent' })
  // The same rule for actions: the request was made against the old content, so saving the action
  // in between makes it stale.
  const stale = await rewrite()
  await app.saveAction({ ...action, content: 'By the user' })
  expect(await approve(stale)).toMatchObject(changed('changed since the user was asked'))
  await approve(await rewrite())
  expect((await list('action_list', { detail: 'full' })).rows[0]).toMatchObject({ prompt: 'By the agent' })

  const second = (await addRepository('second')).at.repoId
  const command = { id: 'dev', name: 'Dev', command: 'npm start', trigger: 'manual' }
  // While one repository has the command dev, its id alone is enough. Once both have it, the
  // lookup fails instead of picking one.
  db.setRepoCommands(second, [command])
  expect(await record('repo_get', { commandId: 'command:dev' })).toMatchObject({ commands: [{ command: 'npm start' }] })
  db.setRepoCommands(at.repoId, [command])
  await expect(text('repo_get', { commandId: 'dev' })).rejects.toThrow('stored in more than one repository')
  // Aliases are trimmed, and those that differ only in case are merged, so web and WEB leave a
  // single web.
  expect(await record('repo_update', { repo: 'second', aliases: [' web ', 'WEB'] })).toMatchObject({
    changed: { aliases: { from: [], to: ['web'] } },
  })
  // These go to the first repository while the second owns web. Names and aliases share one space
  // and case does not tell them apart, so Web clashes just as web does.
  for (const [patch, sentence] of [
    [{ aliases: ['web', 'a:b'] }, "Aliases can't contain a colon: a:b."],
    [{ aliases: ['Web'] }, 'Alias Web is already used by second.'],
    [{ customName: 'web' }, 'web is already an alias of second.'],
    [{ trusted: true }, 'trusted is not accepted'],
    [{ syncPush: true }, 'Only the user'],
  ] as const) {
    await expect(text('repo_update', { repo: at.repoId, ...patch })).rejects.toThrow(sentence)
  }

  const { id: viewId } = await record('view_save', { name: 'Web', query: 'repo:web' })
  await expect(text('view_save', { viewId, query: 'progress:nonsense' })).rejects.toThrow("can't be used as it is")
  expect(await record('view_save', { viewId, query: 'login' })).toMatchObject({ changed: { query: { to: 'login' } } })
  // The updates passed only a query, so the name Web must still be there.
  expect((await list('view_list')).rows).toContainEqual({ id: viewId, name: 'Web', type: 'tasks', query: 'login' })

  // The person is 14 hours ahead of universal time.
  const timezone = 'Pacific/Kiritimati'
  await app.reportAttendance(true, timezone)
  expect(await record('automation_options')).toMatchObject({ sources: ['schedule'], timezone })
  const schedule = { frequency: 'weekly', time: '09:30', weekdays: ['FR', 'MO'], timezone: 'Europe/Paris' }
  const draft = { name: 'Audit', source: 'schedule', schedule, prompt: 'Audit it', folder: at.repoPath }
  await expect(text('automation_create', { ...draft, folder: `${dirname(at.repoPath)}/none` })).rejects.toThrow(
    'not a folder',
  )
  // A branch name that begins with a dash could be taken by git for an option.
  await expect(text('automation_create', { ...draft, baseBranch: '--force' })).rejects.toThrow('branch')
  const created = await record('automation_create', draft)
  // The rule lists weekdays in the order of the week, whatever order was given: FR, MO becomes
  // MO,FR, and 09:30 becomes hour 9 and minute 30. A new automation is paused, so the test enables
  // it on the server itself.
  expect(created).toMatchObject({ status: 'paused', schedule: 'FREQ=WEEKLY;BYDAY=MO,FR;BYHOUR=9;BYMINUTE=30' })
  await root.aiTriggers.enable(rawOf(created.id))
  // The next run is given in the schedule's zone. In the person's zone, 09:30 in Paris would read
  // 21:30 or 22:30.
  expect((await list('automation_list')).rows).toMatchObject([{ nextRun: expect.stringMatching(/ 09:30$/) }])
  await record('automation_pause', { automationId: created.id })
  expect(await root.aiTriggers.list()).toMatchObject([{ enabled: false }])

  expect((await list('agent_list', { include: ['usage'] })).header.total).toBe(1)
  await root.insights.refresh()
  // The filter finds the task Mine although it is written in lower case.
  const turns = { metric: 'turns', hours: 2, groupBy: ['task'], filters: { task: 'mine' } }
  await expect
    .poll(async () => (await list('insights_metric_get', turns)).rows, { timeout: 60_000 })
    .toMatchObject([{ label: 'Mine', value: expect.any(Number) }])
  // Adding 14 hours makes the UTC date read as the person's date, and taking off 24 gives the day
  // before. At noon UTC on the 2nd it is 02:00 on the 3rd for the person, and the sum yields the
  // 2nd.
  const yesterday = new Date(Date.now() + (14 - 24) * 3_600_000).toISOString().slice(0, 10)
  const { header } = await list('insights_metric_get', { metric: 'cost' })
  expect(header).toMatchObject({ currency: 'unknown', to: yesterday })
  await expect(text('insights_metric_get', { metric: 'turns', groupBy: ['hat'] })).rejects.toThrow("by 'hat'")

  // Written straight to the database, since through the tool this setting would wait for approval.
  db.setSetting('agents.sync', 'true')
  expect(await record('sync_status')).toMatchObject({ state: 'idle', hasResolved: false })
  db.setSetting('agents.compose', 'true')
  await expect(text('compose_run')).rejects.toThrow(
    'Fill in "Model endpoint" and "Model" in the settings first. Commit with git yourself.',
  )
})

test("what an agent asks of a window reaches the right one, and no script runs on a page that the user didn't see", async () => {
  const { root, launch, approve } = await openAgentsOnTasks()
  const { record, text, sessionId, task } = await launch('Mine')
  const { browser, ui, settingApply } = root.pageRequests
  await expect(text('browser_open')).rejects.toThrow('No Orvane window with a browser pane is open')

  const tab = { tabId: 't', url: 'https://a.test/', current: true }
  // Collects each operation that reaches a window, so the checks below can also prove that a
  // refused call never got there.
  const asked: BrowserOperation[] = []
  root.events.on('browser-request', ({ requestId, callerId, operation }) => {
    asked.push(operation)
    const results: Partial<Record<BrowserOperation['kind'], BrowserResult>> = {
      list: { kind: 'tabs', tabs: [tab] },
      evaluate: { kind: 'value', tab, value: 42 },
      snapshot: { kind: 'snapshot', tab, snapshot: { tree: '', truncated: false, consoleErrors: [] } },
    }
    // A success without a result is not accepted and leaves the request open, so the real answer
    // on the next line still counts. The caller must be holder each time, the window that has the
    // session's tab, although focused had the focus later.
    expect([callerId, browser.answer(requestId, { ok: true }, callerId)]).toEqual(['holder', { accepted: false }])
    browser.answer(requestId, { ok: true, result: results[operation.kind] ?? { kind: 'tab', tab } }, callerId)
  })
  browser.report('holder', { focusedAt: 1, tabs: [{ tabId: 't', sessionId }] })
  browser.report('focused', { focusedAt: 2, tabs: [] })

  await expect(text('browser_open', { url: 'javascript:1' })).rejects.toThrow('Only http, https and about:blank')
  await expect(text('browser_act', { action: 'scroll', deltaY: 0 })).rejects.toThrow('scroll needs deltaY or deltaX')
  // An empty ref counts as none: the operation that arrives has no ref. It is also the only one so
  // far, so the two refused calls above sent nothing.
  expect(await record('browser_act', { action: 'type', text: 'hi', ref: '' })).toEqual({ status: 'typed', tab })
  expect(asked).toEqual([{ kind: 'act', action: { type: 'type', text: 'hi' }, timeoutMs: 5_000 }])
  expect((await text('browser_snapshot')).split('\n')).toHaveLength(2)

  const evaluate = () => record('browser_evaluate', { expression: '6 * 7' })
  const early = await evaluate()
  // The listener hands out this same object, so changing it here moves the tab for all later
  // answers. The approval was given for the old site and must not run the script on the new one.
  tab.url = 'https://bank.test/'
  expect(await approve(early)).toMatchObject(changed('The tab moved from https://a.test to https://bank.test'))
  expect(asked.filter(({ kind }) => kind === 'evaluate')).toEqual([])
  // Turning the answer into JSON writes the line break before 42 as a backslash and an n, which is
  // what this looks for.
  expect(JSON.stringify(await approve(await evaluate()))).toContain('\\n42')
  expect(asked.at(-1)).toMatchObject({ kind: 'evaluate', origin: 'https://bank.test' })

  const now = new Date().toISOString()
  root.db.saveSessionMetadata({
    id: 'chat',
    adapterId: 'a',
    label: 'Ask',
    createdAt: now,
    lastActiveAt: now,
    scope: 'panel',
  })
  // Ties the panel session to the window asker, so its requests go there and are answered by the
  // two listeners below.
  root.agent.setPanelLocation('chat', { page: 'dashboard' }, 'asker')
  root.events.on('ui-request', ({ requestId }) => ui.answer(requestId, 'refuse-typing', 'asker'))
  root.events.on('setting-apply-request', ({ requestId }) =>
    settingApply.answer(requestId, { applied: true, previous: '11' }, 'asker'),
  )
  const panel = await connectTools(root, 'chat')
  expect(await panel.record('ui_show', { id: task })).toMatchObject({ status: 'held-back' })
  expect(await panel.record('ui_command', { shortcut: 'open-settings' })).toMatchObject({ status: 'held-back' })
  for (const shortcut of ['task-row-archive', 'toggle-dictation']) {
    await expect(panel.text('ui_command', { shortcut })).rejects.toThrow('Only the user runs')
  }
  // The old value 11 comes from the window's answer, so the change was applied there and is
  // reported as saved on this device.
  expect(await panel.record('settings_set', { id: 'terminal.font-size', value: 15 })).toMatchObject({
    changed: { 'terminal.font-size': { from: 11, to: 15 } },
    savedOn: 'this device',
  })
  // A session that works on a task, unlike one in a panel, is not offered this tool at all.
  await expect(text('ui_show', { id: task })).rejects.toThrow('There is no tool ui_show for this session.')
})

/*
 * Runs the file requests of a page against a real folder and a stored session. It covers listing
 * and searching within the session's folder, the refusal to leave it, the search in a task's own
 * folder, and the refusal to reset a session.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { openGitPage } from '../git/testing/git-page.ts'

test("a page finds the files of a session and of a task's own folder, and nothing beside them", async () => {
  const { root, connect } = await openGitPage()
  const { agent, app } = connect('owner')
  // The session gets 'work' as its folder, so 'secret.txt' lies one level above it, where '..'
  // would lead.
  using place = temporaryFolder({ 'work/notes/hours.md': '', 'secret.txt': '' })
  const at = '2026-01-01T00:00:00.000Z'
  const worktreePath = join(place.path, 'work')
  root.db.saveSessionMetadata({ id: 's', adapterId: 'a', label: 's', worktreePath, createdAt: at, lastActiveAt: at })

  expect((await agent.listSessionDir('s', 'notes')).entries).toMatchObject([{ name: 'hours.md' }])
  expect(await agent.searchSessionFiles('s', 'HOURS')).toMatchObject([{ path: 'notes/hours.md' }])
  await expect(agent.listSessionDir('s', '..')).rejects.toThrow("outside the session's folder")
  await expect(agent.searchSessionFiles('gone', 'a')).rejects.toThrow('no longer exists')

  const task = await app.createTask('task', '', null, [])
  writeFiles(task.folderPath!, { 'sketch.txt': '' })
  expect(await agent.searchTaskFolderFiles(task.id, 'sketch')).toMatchObject([{ path: 'sketch.txt' }])
  // A missing task gives an empty result, unlike a missing session, which is an error.
  expect(await agent.searchTaskFolderFiles('gone', 'sketch')).toEqual([])

  // Nothing is lost where nothing can be set back.
  await expect(agent.resetSession('s')).rejects.toThrow('Start a new one instead')
  expect(root.db.getSessionMetadata('s')).toBeDefined()
})

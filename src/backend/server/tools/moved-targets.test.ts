/*
 * Shows that an approved action is not carried out once its target has changed since the question.
 * Each entry in `cases` prepares a fresh target and gives the tool call, the move that outdates
 * it, the expected reason and a check that nothing was done. The loop at the end runs them one
 * after another on the same backend: ask, move, approve, compare. Because tasks, sessions and
 * terminals stay behind from earlier cases, checks look at their own target, or depend on the
 * order of the entries.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { WorkspaceToolName } from '#backend/tools/server/tool-names.ts'
import { writeFiles, type Files } from '#test/kit/folders.ts'
import { scriptedAdapterId as adapterId, until } from '../handlers/tasks/testing/task-page.ts'
import { openAgentsOnTasks } from './testing/agent-on-task.ts'

interface Case {
  /**
   * The tool to call as the asking agent, with its arguments.
   */
  call: [WorkspaceToolName, Record<string, unknown>]
  /**
   * Runs after the question and before the approval, and is awaited, so the change is in place
   * when the approval is checked.
   */
  move: () => unknown
  /**
   * A part of the expected sentence is enough.
   */
  reason: string
  /** Whether the action has not been carried out. */
  isUndone: () => boolean
}

test('nothing is done to a target that moved between the question and the approval', async () => {
  const { root, app, at, launch, prepare, approve, agent } = await openAgentsOnTasks()
  const { db, tasks, taskGroups, terminal } = root
  const me = await launch('Mine')
  // Shared by both helpers, so no two tasks get the same name.
  let count = 0
  // A task with its own worktree but no session, for cases where a running agent would only get in
  // the way.
  const idle = () => prepare(`Idle ${++count}`)
  // A task with a live session, for cases that address the session or need a second agent to act.
  const busy = () => launch(`Busy ${++count}`)
  // Returns a function, so the status is read after the approval and not while the case is being
  // prepared.
  const isOpen = (taskId: string) => () => db.getTaskSummary(taskId)?.status === 'active'
  // Searches every prompt the scripted agent has received, in whatever session, so the words
  // looked for must be unique to the case.
  const isHeard = (words: string) => JSON.stringify(agent.received('session/prompt')).includes(words)

  // Builds a case around a worktree of its own. `files` are written before the question, so they
  // belong to the loss the user is shown; renaming `shown.txt` then keeps the count at one file
  // but makes it a different loss.
  async function deleting(move: (path: string) => unknown, reason: string, files: Files = {}): Promise<Case> {
    const { worktreeId: place, worktreePath } = (await idle()).place
    writeFiles(worktreePath, files)
    return {
      call: ['worktree_delete', { place }],
      move: () => move(worktreePath),
      reason,
      isUndone: () => existsSync(worktreePath),
    }
  }
  // Takes the arguments first and the folder later, which fits `move`. The identity is passed
  // along so that commits work on a machine without one, and a failing command throws, so a move
  // cannot silently do nothing.
  const git =
    (...args: string[]) =>
    (cwd: string) =>
      execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.c', ...args], { cwd })

  // Functions rather than ready cases, so a target is prepared only when its turn comes.
  const cases: Record<string, () => Promise<Case>> = {
    async 'task-update, the task'() {
      const { taskId } = await idle()
      return {
        call: ['task_update', { taskId, name: 'Renamed' }],
        move: () => tasks.archiveTask(taskId),
        reason: 'The task was archived since you asked.',
        isUndone: () => db.getTaskName(taskId) !== 'Renamed',
      }
    },
    async 'task-update, the group'() {
      const [{ taskId }, group] = [await idle(), taskGroups.createTaskGroup({ name: 'Old' })]
      return {
        call: ['task_update', { taskId, group: 'Old', name: 'Renamed' }],
        move: () => taskGroups.deleteTaskGroup(group.id),
        reason: 'The task group "Old" was deleted or archived since you asked.',
        // The name must stay as well: when the group is gone, the update is dropped as a whole
        // rather than applied in part.
        isUndone: () => db.getTaskName(taskId) !== 'Renamed',
      }
    },
    async 'task-update, the stage'() {
      const { taskId } = await idle()
      return {
        call: ['task_update', { taskId, hold: true }],
        move: () => app.setTaskStage(taskId, 'done'),
        reason: 'is done',
        isUndone: isOpen(taskId),
      }
    },
    async 'task-archive, the loss'() {
      const { taskId, place } = await idle()
      return {
        call: ['task_archive', { taskId, cleanup: true }],
        // An untracked file that appears after the question would be deleted without the user
        // having heard of it.
        move: () => writeFileSync(join(place.worktreePath, 'new.txt'), 'work'),
        reason: "The task's worktrees, or the work they would lose, changed since you asked.",
        isUndone: isOpen(taskId),
      }
    },
    async 'task-archive, other work in place of the same count'() {
      const { taskId, place } = await idle()
      const draft = join(place.worktreePath, 'draft.txt')
      writeFileSync(draft, 'shown')
      return {
        call: ['task_archive', { taskId, cleanup: true }],
        // One uncommitted file before and one after, with other content. Comparing counts alone
        // would let this through and lose work that was not shown.
        move: () => writeFileSync(draft, 'not shown'),
        reason: "The task's worktrees, or the work they would lose, changed since you asked.",
        isUndone: isOpen(taskId),
      }
    },
    async 'task-archive, the sessions'() {
      const { taskId, place } = await idle()
      return {
        call: ['task_archive', { taskId }],
        // Archiving would now also affect a session that the question did not mention.
        move: () => root.agent.startSession({ adapterId, taskId, ...place }),
        reason: '1 more session(s) started on the task since you asked.',
        isUndone: isOpen(taskId),
      }
    },
    async 'task-family'() {
      const other = await busy()
      return {
        call: ['task_family_update', { taskId: other.task, family: true }],
        // The other agent creates a task from its own session, so joining the families would take
        // in more than the user was told.
        move: () => other.record('task_create', { prompt: 'One more' }),
        reason: 'changed since you asked',
        isUndone: () => db.familyAdoptions.forTask(other.taskId).length === 0,
      }
    },
    async 'session-start-mode'() {
      const { taskId } = await idle()
      return {
        call: ['session_start', { taskId, prompt: 'say Started' }],
        move: () => app.setTaskStage(taskId, 'later'),
        reason: 'The task was set aside since you asked.',
        // The idle task began without sessions, so an empty list means that none was started.
        isUndone: () => db.getSessionsForTask(taskId).length === 0,
      }
    },
    async 'session-send-prompt'() {
      const { taskId, session: to } = await busy()
      return {
        call: ['session_send', { to, as: 'prompt', message: 'say Too late' }],
        move: () => tasks.archiveTask(taskId),
        reason: 'is archived',
        // The message is unique to this case, so finding it in any prompt would mean that it was
        // delivered.
        isUndone: () => !isHeard('Too late'),
      }
    },
    async 'session-send-inbox'() {
      const { sessionId: to } = await busy()
      return {
        call: ['session_send', { to, message: 'Too late' }],
        // The session's record remains after closing, so the inbox can still be read to show that
        // no message was left there.
        move: () => root.agent.closeSession(to),
        reason: 'The session is archived.',
        isUndone: () => db.listInboxItems(to).length === 0,
      }
    },
    async 'session-rename'() {
      const { sessionId } = await busy()
      return {
        call: ['session_update', { sessionId, name: 'By agent' }],
        move: () => root.agent.renameSession(sessionId, 'By hand'),
        reason: 'The session was renamed to "By hand" since you asked.',
        // The user's own name for the session has to win over the one the agent asked for.
        isUndone: () => db.getSessionMetadata(sessionId)?.customLabel === 'By hand',
      }
    },
    async 'session-archive'() {
      const { sessionId } = await busy()
      return {
        call: ['session_archive', { sessionId }],
        move: () => root.agent.deleteSession(sessionId),
        reason: 'The session no longer exists.',
        // The move itself removes the session, so this only checks that the approval did not bring
        // its record back.
        isUndone: () => !db.getSessionMetadata(sessionId),
      }
    },
    async 'terminal-command'() {
      const command = { id: 'serve', name: 'Serve', command: 'echo one', trigger: 'manual' }
      // The command keeps its id and name while its text changes from `echo one` to `echo two`, so
      // the text itself has to be compared.
      db.setRepoCommands(at.repoId, [command])
      return {
        call: ['terminal_run', { runCommand: 'Serve' }],
        move: () => db.setRepoCommands(at.repoId, [{ ...command, command: 'echo two' }]),
        reason: 'The Run command was changed since the user was asked about it.',
        // This approval also lets agents run the command without asking, so that permission must
        // not be stored either. Expecting no terminals at all works only because this case comes
        // before `terminal-stop`, which opens one.
        isUndone: () =>
          terminal.listTerminals().length === 0 && !db.listRepoCommands(at.repoId)[0]!.agentsStartWithoutAsking,
      }
    },
    async 'terminal-stop'() {
      const { terminalId } = await terminal.startTerminal({ taskId: me.taskId, ...me.place })
      const listed = () => terminal.listTerminals().find(({ id }) => id === terminalId)!
      // Waits for the shell to settle at its prompt, so that the question records the prompt as
      // being in front.
      await me.text('terminal_read', { terminalId, until: 'quiet' })
      return {
        call: ['terminal_stop', { terminalId }],
        async move() {
          terminal.sendInput(terminalId, 'sleep 600\r')
          // Input is handled asynchronously. Approving before `sleep` is in front would find the
          // terminal unchanged and stop it.
          await until(() => listed().foreground === 'sleep')
        },
        reason: 'The program in front of the terminal changed from the shell prompt to sleep.',
        isUndone: () => !listed().exited,
      }
    },
    'worktree-delete, the head': () => deleting(git('commit', '--allow-empty', '-m', 'More'), 'another commit'),
    'worktree-delete, the branch': () => deleting(git('switch', '-qc', 'elsewhere'), 'another branch'),
    'worktree-delete, the loss': () =>
      deleting((path) => writeFileSync(join(path, 'new.txt'), 'work'), 'would lose changed'),
    'worktree-delete, other work in place of the same count': () =>
      deleting((path) => renameSync(join(path, 'shown.txt'), join(path, 'other.txt')), 'would lose changed', {
        'shown.txt': 'work',
      }),
  }

  for (const [name, prepareCase] of Object.entries(cases)) {
    const { call, move, reason, isUndone } = await prepareCase()
    // Asking comes before the move; the other way round, the question would already describe the
    // new state and the approval would hold.
    const asked = await me.record(...call)
    await move()
    // The Run command is approved with the wider choice that also lifts future questions, which
    // its own check looks at.
    const outcome = await approve(asked, name === 'terminal-command' ? 'allow-command' : undefined)
    // A soft expectation labelled with the case name lets the remaining cases run, so one run
    // reports every failing one.
    expect
      .soft({ ...outcome, isUndone: isUndone() }, name)
      .toMatchObject({ status: 'changed', reason: expect.stringContaining(reason), isUndone: true })
  }
}, 400_000)

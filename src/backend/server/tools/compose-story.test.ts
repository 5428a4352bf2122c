/*
 * Follows one agent through the compose tools, from a missing model to plans, applied commits and
 * undo, in a real worktree. The model is a local endpoint whose answers are computed from the
 * hunks in each prompt, with a few mishaps put in front. Steps share one repository and depend on
 * their order: each undo brings back the uncommitted changes that the next compose starts from.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { writeFiles } from '#test/kit/folders.ts'
import { startModelEndpoint, type ModelAnswer, type ModelCall } from '#test/kit/model-endpoint.ts'
import { openAgentsOnTasks } from './testing/agent-on-task.ts'

vi.setConfig({ testTimeout: 600_000 })

interface ShownHunk {
  index: number
  fileName: string
}

/**
 * Wraps the JSON in chatter and a code fence, so the reader of the answer has to find it inside.
 */
const output = (value: object) => `Here it is:\n<output>\n\`\`\`json\n${JSON.stringify(value)}\n\`\`\`\n</output>`
/**
 * Reads the JSON between two tags of a prompt. A prompt without the block throws, which shows that
 * its format has changed.
 */
const between = (text: string, name: string) =>
  JSON.parse(new RegExp(`<${name}>\n([^]*?)\n</${name}>`).exec(text)![1]!) as ShownHunk[]

/** A model's answer that makes one commit for each file, the last file first, and a stack of two for a new branch. */
function composeAnswer({ messages }: ModelCall): string {
  const users = messages.filter(({ role }) => role === 'user').map(({ content }) => content!)
  // An answer that is sent back repeats the step.
  const asked = users.findLast((text) => /^(?:Analyse|Organise|Now|A grouping)/.test(text))!
  // Asked about a forgotten hunk, it names the commit of the hunk's file. That works because the
  // commit ids below are file names. It places one hunk per answer.
  if (asked.includes('<unassigned_hunks>')) {
    const [hunk] = between(asked, 'unassigned_hunks')
    return output({ assignments: [{ hunkIndex: hunk!.index, commitId: hunk!.fileName }] })
  }
  // The hunks stand in the first user message. Later steps of the conversation refer back to it.
  const hunks = between(users[0]!, 'hunks')
  // A set keeps the order of first appearance, so a file with two hunks is listed once, in its
  // first place.
  const files = [...new Set(hunks.map(({ fileName }) => fileName))]
  if (asked.startsWith('Analyse')) {
    const hunkAnnotations = hunks.map(({ index }) => ({ hunkIndex: index, concernId: 'c1', purpose: 'Work' }))
    const concerns = [{ id: 'c1', name: 'Work', description: '', hunkIndices: [] }]
    return output({ title: 'Work', summary: '', concerns, hunkAnnotations })
  }
  if (asked.startsWith('Now organise') || asked.startsWith('Organise')) {
    const commits = files.map((id) => ({
      id,
      message: `Change ${id}`,
      explanation: 'It changes.',
      // The model forgets one hunk of a file that it changes twice.
      hunks: hunks.flatMap(({ index, fileName }) => (fileName === id ? [index] : [])).slice(0, 1),
    }))
    return output({ branches: [{ id: 'default', name: '', title: 'Tidy work', description: '', commits }] })
  }
  if (asked.startsWith('Now order'))
    return output({ branches: [{ branchId: 'default', orderedCommitIds: files.toReversed() }] })
  // The remaining step splits the commits into a stack. With the files .env, long and new,
  // 'ground' gets new, and the upper part gets long and .env.
  const [first, ...others] = files.toReversed()
  const part = { title: 'Part', description: '' }
  return output({
    partitions: [
      { ...part, branchName: 'ground', commitIds: [first] },
      { ...part, branchName: 'whatever', commitIds: others },
    ],
  })
}

test('an agent has its changes composed onto its branch and into a stack, and takes both back', async () => {
  const { root, app, launch, approve } = await openAgentsOnTasks()
  const { record, text, place } = await launch('Shop')
  const path = place!.worktreePath!
  const git = async (...args: string[]) => execFileSync('git', args, { cwd: path, encoding: 'utf8' }).trimEnd()
  // Mishaps are used up before computed answers. The first request gets prose, so the first
  // compose also shows that such an answer is asked for again.
  const mishaps: ModelAnswer[] = ['I would rather talk about it.']
  await using model = await startModelEndpoint((call) => mishaps.pop() ?? composeAnswer(call))
  root.db.setSetting('agents.compose', 'true')
  await expect(text('compose_run')).rejects.toThrow('No language model is set up.')
  await app.setSetting('agents.modelEndpoint', JSON.stringify(model.address))
  await app.setSetting('agents.modelId', JSON.stringify('small'))
  // A model is set up now, but the worktree has no changes yet.
  await expect(text('compose_run', { planOnly: true })).rejects.toThrow('There is nothing to compose')

  const lines = Array.from({ length: 40 }, (_, line) => `${line}\n`)
  writeFiles(path, { long: lines.join(''), settings: 'shared' })
  await git('add', '--all')
  await git('commit', '--quiet', '-m', 'Ground')
  const before = await git('rev-parse', 'HEAD')
  lines[1] = 'changed\n'
  lines[35] = 'changed\n'
  writeFiles(path, { long: lines.join(''), new: 'new\n', '.env': 'TOKEN=hidden\n' })
  // Runs a tool that waits for approval, approves it and parses its result. A reason would mean
  // that it failed, so that is checked first.
  const outcomeOf = async (name: Parameters<typeof record>[0], args = {}) => {
    const { result, reason } = await approve(await record(name, args))
    expect(reason).toBeUndefined()
    return JSON.parse(result as string) as { undoId: string; commits: { subject: string }[] }
  }

  const onHead = await outcomeOf('compose_run', { instructions: 'One for each file' })
  expect(onHead).toMatchObject({ status: 'applied' })
  // Newest first: the commits were made in the order new, long, .env, the reverse of the file
  // list.
  expect(await git('log', '--format=%s', `${before}..`)).toBe('Change .env\nChange long\nChange new')
  expect(await git('status', '--porcelain')).toBe('')
  const said = JSON.stringify(model.calls)
  // The .env file is committed, but its content never reaches the model. The instructions and the
  // text about the task do.
  expect([said.includes('hidden'), said.includes('One for each file'), said.includes('Shop is at work')]).toEqual([
    false,
    true,
    true,
  ])
  expect(await outcomeOf('compose_undo', { undoId: onHead.undoId })).toMatchObject({ status: 'undone', warnings: [] })
  // Undo moves HEAD back and also restores the changes as uncommitted, with the new files
  // untracked again.
  expect([await git('rev-parse', 'HEAD'), await git('status', '--porcelain')]).toEqual([
    before,
    ' M long\n?? .env\n?? new',
  ])

  const branch = await git('branch', '--show-current')
  const stacked = await outcomeOf('compose_run', { target: 'tidy' })
  // The top of the stack takes the name of the target, not the 'whatever' that the model proposed.
  expect(stacked).toMatchObject({ branches: [{ branchName: 'ground' }, { branchName: 'tidy' }] })
  expect(await git('log', '--format=%s %D', `${before}..tidy`)).toBe(
    'Change .env tidy\nChange long \nChange new ground',
  )
  // Composing onto new branches leaves the current branch and its uncommitted changes as they
  // were.
  expect([await git('branch', '--show-current'), await git('status', '--porcelain')]).toEqual([
    branch,
    ' M long\n?? .env\n?? new',
  ])
  await outcomeOf('compose_undo', { undoId: stacked.undoId })
  // Both branches are gone, and so are the refs that were kept for undoing.
  expect(await git('for-each-ref', 'refs/heads/tidy', 'refs/heads/ground', 'refs/undo')).toBe('')

  // The next request fails as too long for the model. The plan still succeeds, and the last
  // request no longer holds the changed lines.
  mishaps.push({ status: 400, body: { error: { message: "This model's maximum context length is 4096 tokens." } } })
  const planned = await record('compose_run', { planOnly: true, depth: 'quick' })
  expect(planned).toMatchObject({ branches: [{ commits: [{ files: ['.env'] }, { files: ['long'] }, {}] }] })
  expect(JSON.stringify(model.calls.at(-1))).not.toContain('changed')
  const { applyPayload } = planned
  // A plan belongs to the files it was made from. Changing one of them afterwards makes applying
  // it fail.
  writeFiles(path, { new: 'newer\n' })
  expect(JSON.stringify(await approve(await record('compose_apply', { applyPayload })))).toContain(
    'Working directory untracked files has changed since the AI analysis',
  )
  // With the old content back, the same payload is accepted again.
  writeFiles(path, { new: 'new\n' })
  // Applies one commit of the plan by its id. The changes of the others stay uncommitted in the
  // working directory.
  const { undoId } = await outcomeOf('compose_apply', { applyPayload, commits: ['new'] })
  expect([await git('log', '--format=%s', `${before}..`), await git('status', '--porcelain')]).toEqual([
    'Change new',
    ' M long\n?? .env',
  ])
  expect([existsSync(join(path, 'new')), readFileSync(join(path, 'long'), 'utf8')]).toEqual([true, lines.join('')])

  // No status shows it, and no stash holds it.
  await git('update-index', '--assume-unchanged', 'settings')
  // Git now hides this edit of a tracked file, so undo has to keep it without being told of it by
  // status.
  writeFiles(path, { settings: 'mine' })
  await outcomeOf('compose_undo', { undoId })
  // HEAD is back where it was, and the hidden edit has not been overwritten with 'shared'.
  expect([await git('rev-parse', 'HEAD'), readFileSync(join(path, 'settings'), 'utf8')]).toEqual([before, 'mine'])
})

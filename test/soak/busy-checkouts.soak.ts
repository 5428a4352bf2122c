/*
 * Lets shell loops write and commit in up to ten worktrees while a separate program works on the
 * same worktrees and is killed at the end of each round. The loops run on through all kills and
 * are steered by files in a temporary folder: `stop` ends them, `rest-` and `still-` files hold
 * back one worktree. Each loop keeps a ledger of the lines it has written. When all is quiet,
 * `findFaults` checks the ledgers against what Git and the worktrees still hold.
 */
import { deepStrictEqual } from 'node:assert'
import { spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { startProgram } from '#test/kit/processes.ts'
import { createRepository, type TestRepository } from '#test/kit/repositories.ts'
import type { Soak } from './soak.ts'

const person = fileURLToPath(new URL('./busy-person.ts', import.meta.url))
const mostWorktrees = 10
const personFiles = 30
/** How many actions a round may have, however busy the machine is. */
const [fewestActions, mostActions] = [2, 6]

/** Appends a line, stages all and commits, without a pause; a git that is told to wait is asked again. */
const agent = (name: string) => `
  i=0
  while [ ! -e "$STOP" ]; do
    [ ! -e "$STILL" ] || { sleep 0.01; continue; }
    [ ! -e "$REST" ] || { git add --all && git commit --quiet --message "${name} rests"; sleep 0.05; continue; }
    i=$((i + 1))
    line="${name} wrote $i"
    mkdir -p own && echo "$line" >> "own/$((i % 7)).${name}" && echo "$line" >> "$LEDGER"
    git add --all && git commit --quiet --message "${name} $i" || sleep 0.0$((i % 10))
  done 2>/dev/null`

/** Has a file open while it writes, as an editor has. */
const editor = (name: string) => `
  i=0
  while [ ! -e "$STOP" ]; do
    [ ! -e "$STILL" ] || { sleep 0.01; continue; }
    [ ! -e "$REST" ] || { sleep 0.01; continue; }
    i=$((i + 1))
    line="${name} noted $i"
    echo "$line" >> notes.txt && echo "$line" >> "$LEDGER"
    sleep 0.1
  done 2>/dev/null`

/**
 * A ledger gets a line only after the file got it, so it never promises what wasn't written.
 * Agents spread their lines over seven files: the ninth line of agent0 goes to `own/2.agent0`.
 */
export default {
  what: `${mostWorktrees} agents and editors at work, while updates, undos, discards, compositions and clean-ups run and are killed`,
  /** Each ends with a kill. */
  rounds: 100,
  testedRounds: 1,
  async run(rounds, held) {
    // The editors add to the end of `notes.txt` and the colleague to its beginning. The forty
    // lines between keep the two changes apart when they are merged.
    using repository = await createRepository({
      'notes.txt': 'Notes\n'.repeat(40),
      ...Object.fromEntries(Array.from({ length: personFiles }, (_, file) => [`person/${file}.txt`, 'As it was\n'])),
    })
    using folder = temporaryFolder()
    const at = (name: string) => join(folder.path, name)
    // One worktree more than there are rounds, up to the limit: 1 round gives 2 worktrees, 100
    // rounds give 10.
    const names = Array.from({ length: Math.min(rounds + 1, mostWorktrees) }, (_, worktree) => `agent${worktree}`)
    const places: string[] = []
    for (const name of names) places.push(await repository.addWorktree(name))
    // Starts one loop and returns a promise that resolves when it exits, whatever its exit code.
    // The pause files go by the worktree's folder name, so its agent and its editor stop together,
    // while the ledger goes by the writer. `findFaults` later picks out commits by the author's
    // address.
    const work = (cwd: string, script: string, name: string) => {
      const env = {
        ...process.env,
        STOP: at('stop'),
        LEDGER: at(`${name}.ledger`),
        REST: at(`rest-${basename(cwd)}`),
        STILL: at(`still-${basename(cwd)}`),
      }
      const author = { GIT_AUTHOR_NAME: name, GIT_AUTHOR_EMAIL: `${name}@example.com` }
      const child = spawn('sh', ['-c', script], { cwd, env: { ...env, ...author }, stdio: 'ignore' })
      return new Promise((resolve) => child.once('exit', resolve))
    }
    const working = places.flatMap((place, index) => [
      work(place, agent(names[index]!), names[index]!),
      work(place, editor(`editor${index}`), `editor${index}`),
    ])
    // The loops end only when they see the stop file. It has to be written even if a round fails,
    // or they would run on.
    try {
      for (let round = 0; round < rounds; round++) {
        await using program = await startProgram({
          command: process.execPath,
          args: [person, folder.path, repository.path, String(personFiles), ...places],
          env: { HOME: at('home') },
        })
        await program.waitForOutput(/ready/, 120_000)
        // Counts finished lines such as `merge done` or `undo refused` in all that the program has
        // printed this round.
        const actions = () => program.output.match(/^\w+ (?:done|refused)/gm)?.length ?? 0
        // A number from 2 up to 6, mostly not whole: at 3.4 the round goes on until the fourth
        // action.
        const wanted = fewestActions + Math.random() * (mostActions - fewestActions)
        // Some are refused, since somebody was quicker.
        const isUpdated = () => /^(?:rebase|merge|undo) done/m.test(program.output)
        // Goes on until there are enough actions and at least one update or undo was done. Each
        // turn adds a commit, so that there is something new to update to.
        for (let commit = 0; actions() < wanted || !isUpdated(); commit++) {
          const files = Array.from({ length: 20 }, (_, file) => [`colleague/${file}.txt`, `${round} ${commit}\n`])
          const notes = `News ${round} ${commit}\n${readFileSync(join(repository.path, 'notes.txt'), 'utf8')}`
          await repository.commit({ ...Object.fromEntries(files), 'notes.txt': notes }, 'Colleague')
          await sleep(200)
        }
        // A random delay lets the kill fall at a different point of the work each time.
        await sleep(Math.random() * 500)
        await program.kill()
        held()
      }
    } finally {
      writeFiles(folder.path, { stop: '' })
      // Both loops of every worktree must have ended before anything is compared, or a line could
      // be in a ledger and not yet in a commit.
      await Promise.all(working)
    }

    // The next start finishes what the last kill has cut off.
    await using last = await startProgram({
      command: process.execPath,
      args: [person, folder.path, repository.path, '0', ...places],
      env: { HOME: at('home') },
    })
    // Waits until the program is ready, as the check would otherwise see work that was cut off
    // halfway.
    await last.waitForOutput(/ready/, 120_000)
    await last.kill()
    deepStrictEqual(await findFaults(repository, places, names, at), [])
  },
} satisfies Soak

/**
 * Gathers every line that can still be found, in commits, changes or untracked files, then reports
 * ledger lines that are not among them. Left locks, removed lines and deleted files are faults as
 * well.
 */
async function findFaults(repository: TestRepository, places: string[], names: string[], at: (name: string) => string) {
  const faults: string[] = []
  const known = new Set<string>()
  // Keeps lines with the prefix and takes it off: `+agent0 wrote 5` in a diff becomes `agent0
  // wrote 5`, as it stands in the ledger.
  const addLines = (text: string, prefix = '') => {
    for (const line of text.split('\n')) if (line.startsWith(prefix)) known.add(line.slice(prefix.length))
  }
  // The reflog counts too, so work that an undo has taken off its branch is not lost as long as
  // Git can still reach it. Merges are compared with their first parent, which also brings in
  // lines that only the merge itself has.
  addLines(await repository.git('log', '--all', '--reflog', '--format=', '-p', '-U0', '-m', '--first-parent'), '+')
  for (const place of places) {
    addLines(await repository.git('-C', place, 'diff', 'HEAD'), '+')
    const untracked = await repository.git('-C', place, 'ls-files', '--others')
    for (const path of untracked.split('\n').filter(Boolean)) addLines(readFileSync(join(place, path), 'utf8'))
    // A worktree has its index outside its own folder, so Git is asked for the path. With
    // everything stopped, a lock that is still there would block the next commit.
    const lock = (await repository.git('-C', place, 'rev-parse', '--git-path', 'index.lock')).trim()
    if (existsSync(lock)) faults.push(`${lock} was left`)
  }
  for (const ledger of [...names, ...names.map((_, index) => `editor${index}`)])
    for (const line of readFileSync(at(`${ledger}.ledger`), 'utf8').split('\n'))
      if (line && !known.has(line)) faults.push(`lost: ${line}`)
  // Agents only add lines. Whoever takes some away has reverted another's work.
  for (const name of names) {
    // Each file gives its added lines, removed lines and path. `1 0 own/3.agent0` is fine, `1 2
    // notes.txt` is a fault. The person's files are left out here and checked on their own below.
    const log = ['log', '--all', '--reflog', '--no-merges', `--author=${name}@`, '--numstat', '--format=commit %H %s']
    let commit = ''
    for (const line of (await repository.git(...log, '--', '.', ':!person')).split('\n')) {
      if (line.startsWith('commit ')) commit = line
      else if (/^\d+\t[1-9]/.test(line)) faults.push(`${commit} took away ${line}`)
    }
    // An agent stages everything it finds, so a person's file that is missing at that moment would
    // be committed as deleted under the agent's name.
    const deleted = await repository.git(
      'log',
      '--all',
      '--no-merges',
      `--author=${name}@`,
      '--diff-filter=D',
      '--format=%h %s',
      '--',
      'person',
    )
    if (deleted)
      faults.push(
        `deleted the person's files: ${deleted.split('\n').length} commits, such as ${deleted.split('\n')[0]}`,
      )
  }
  // Forty are enough to see what went wrong; a bad run could list thousands.
  return faults.slice(0, 40)
}

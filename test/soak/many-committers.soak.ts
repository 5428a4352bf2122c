/*
 * Has up to 20 agents commit to worktrees of one repository at the same time, while a browser page
 * shows the changes of the first. When all have ended, it checks that none reported an error and
 * that the server's numbers for each worktree agree with git's own count. The requests use the
 * token of the signed-in page, so the sign-in has to come first.
 */
import { deepStrictEqual } from 'node:assert'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { startBrowser } from '#test/kit/browser.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { pageClient } from '#test/kit/requests.ts'
import { promptOf, scriptedAgent } from '#test/kit/scripted-agent.ts'
import { startServer } from '#test/kit/server.ts'
import type { Soak } from './soak.ts'

const mostAgents = 20

export default {
  what: `${mostAgents} agents that write and commit in worktrees of one repository, while a person looks on`,
  /** Seconds, in each of which an agent may commit once. */
  rounds: 300,
  async run(rounds) {
    // A short run also has fewer agents: 5 rounds give 5 agents, 300 give 20.
    const agents = Math.min(rounds, mostAgents)
    using repository = await createRepository({ 'README.md': '# Shop\n' })
    using scripted = scriptedAgent()
    await using server = await startServer()
    await using browser = await startBrowser()
    const dashboard = await browser.signIn(server)
    const token = await dashboard.evaluate(() => localStorage.getItem('orvane.sessionToken'))
    const { agent, app, git } = pageClient(server.origin, token!)
    const { command, args } = scripted
    const known = [{ id: 'a', name: 'Scripted', command, args, env: {}, kind: 'acp' }]
    await app.setSetting(customAgentsKey, JSON.stringify(known))
    const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
    await app.updateRepo(repoId, { trusted: true })

    // The loop stops after its number of rounds or when its seconds are over, whichever comes
    // first, so a slow machine makes fewer commits and still ends well. A write or a git command
    // that fails ends the script with an error.
    const work = `
      end=$(($(date +%s) + ${rounds}))
      for round in $(seq ${rounds}); do
        [ $(date +%s) -lt $end ] || exit 0
        echo "$round" >> work.txt && echo "$round" > "file-$round.txt" && git add --all &&
          git commit --quiet --message "Commit $round" || exit 1
        sleep 1
      done`
    // The launches run at once, but the results keep the order of the numbers, so the entry at 3
    // belongs to the branch committer-3.
    const launched = await Promise.all(
      Array.from({ length: agents }, (_, at) =>
        app.launchTask({
          taskName: `Committer ${at}`,
          prompt: promptOf({ do: 'run', command: work }),
          adapterId: 'custom:a',
          repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: `committer-${at}` }],
        }),
      ),
    )
    // The new page shares the storage of the first one and so is signed in already.
    const changes = await dashboard.context().newPage()
    await changes.goto(`${server.origin}/#/task-detail/${launched[0]!.task.id}`)
    await changes.locator('[data-rail-row]').getByRole('button', { name: 'committer-0', exact: true }).click()

    let sessions: SessionRecord[] = []
    // The number is compared as well, because the check of the states alone would pass on an empty
    // list.
    const haveEnded = async () => {
      sessions = await agent.listSessions()
      // The one that is on screen has been read.
      return sessions.length === agents && sessions.every(({ state }) => ['unread', 'idle', 'errored'].includes(state))
    }
    // An errored agent counts as ended too, so the wait stops and its message shows up in the next
    // check. For 300 rounds the limit is 60 plus 1500 seconds, or 26 minutes.
    await waitUntil(haveEnded, {
      what: () => `the agents to end their work; they are ${sessions.map(({ state }) => state).join(', ')}`,
      timeoutMs: 60_000 + rounds * 5_000,
    })
    const failures = sessions.flatMap(({ lastError }) => lastError?.message ?? [])
    deepStrictEqual(failures, [])

    // Git counts the commits that each branch has beyond main. A branch with 280 of them must be
    // reported as 280 ahead with 0 uncommitted files, as every commit took in all files.
    const commits = launched.map((_, at) => repository.git('rev-list', '--count', `main..committer-${at}`))
    // What pages are told comes from what was seen of the commits, and not from a new look at everything.
    const told = await Promise.all(launched.map(({ worktrees }) => git.worktreeSignals(worktrees[0]!.worktreePath)))
    deepStrictEqual(
      told.map(({ aheadOfBase, uncommittedFiles }) => [aheadOfBase, uncommittedFiles]),
      (await Promise.all(commits)).map((count) => [Number(count), 0]),
    )
  },
} satisfies Soak

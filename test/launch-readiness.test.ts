/*
 * Checks that an automation waits in the queue while the environment or the program of its agent
 * is missing, goes on by itself once that is there, and fails when its account is gone. One server
 * serves all the cases in turn, and files in its home folder act as switches: `mounted` lets the
 * shell finish, and renaming the program takes it away. A second agent is set up as the wrong
 * choice and must never have been started.
 */
import { chmodSync, existsSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClientAt } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test.skipIf(process.platform === 'win32')(
  'an automation runs with the agent and account that it names, or waits for them and says so',
  async () => {
    using repository = await createRepository({ 'README.md': '# Shop\n' })
    using chosen = scriptedAgent()
    using other = scriptedAgent()
    // Single quotes keep a path with spaces in one piece when the shell reads the script.
    const start = [chosen.command, ...chosen.args].map((part) => `'${part}'`).join(' ')
    // `acp` writes down the variable that the profile alone sets, then `exec` puts the agent in
    // the shell's place, so it has the input and output to itself. `status` answers the question
    // about the login.
    const program = `#!/bin/sh
case "$1" in
  acp) echo "$PROXY" > "$HOME/proxy"; exec ${start} ;;
  status) echo 'Logged in' ;;
esac
`
    // The person's shell alone knows the way to the program, and reaches a network drive first.
    const profile = 'until [ -e "$HOME/mounted" ]; do sleep 0.1; done\nexport PATH="$HOME/tools:$PATH" PROXY=company\n'
    // Which of the two profiles is read depends on the login shell: bash prefers `.bash_profile`,
    // a plain `sh` reads `.profile`.
    const homeFiles = { '.bash_profile': profile, '.profile': profile, 'tools/cursor-agent': program }
    await using server = await startServer({ homeFiles, env: { ORVANE_AGENTS: 'cursor' } })
    const path = join(server.home, 'tools/cursor-agent')
    chmodSync(path, 0o755)
    const { agent, aiTriggers, app } = await pageClientAt(server.signInAddress)
    const { id: repoId } = await app.addRepo({ path: repository.path, name: 'shop' })
    await app.updateRepo(repoId, { trusted: true })
    const spare = { id: 'other', name: 'Other', command: other.command, args: other.args, env: {}, kind: 'acp' }
    await app.setSetting(customAgentsKey, JSON.stringify([spare]))
    // The file exists already, but the way to it comes from a profile that still loops, so the
    // agent counts as sought and not as installed.
    expect(await agent.listAdapters()).toMatchObject([{ id: 'cursor', installed: false, isSought: true }, {}])

    // Gives back a reader instead of a result: each call fetches the newest run, so the caller can
    // poll it. Until there is a run the reader gives undefined, which matches nothing, and the
    // poll goes on.
    const run = async (name: string, accountId: string | null) => {
      const rule = { scheduleRRule: 'FREQ=DAILY;BYHOUR=3;BYMINUTE=0', scheduleStartDate: '2020-01-01' }
      const agentConfig = { adapterId: 'cursor', accountId }
      const what = { name, prompt: 'Tidy the cart', rootFolder: repository.path, agentConfig }
      const { id } = await aiTriggers.createTrigger({ ...what, ...rule, scheduleTimezone: 'UTC', provider: 'schedule' })
      await aiTriggers.runTriggerNow(id)
      return async () => (await aiTriggers.listTriggerRuns(id, null, 1)).runs[0]
    }
    const slow = await run('While the shell starts', null)
    await expect.poll(slow).toMatchObject({ status: 'queued', waitsFor: [{ fact: 'environment' }] })
    const stopped = await run('Stopped meanwhile', null)
    await expect.poll(stopped).toMatchObject({ waitsFor: [{ fact: 'environment' }] })
    // This has to come before `mounted` is written, while the run is still waiting and cannot have
    // started.
    await aiTriggers.stopRun((await stopped())!.runId)
    expect(await stopped()).toMatchObject({ status: 'dismissed' })
    writeFileSync(join(server.home, 'mounted'), '')
    await expect.poll(slow).toMatchObject({ status: 'done' })
    await expect.poll(() => existsSync(join(server.home, 'proxy'))).toBe(true)

    // The environment is known by now, so the run waits for the `program` instead.
    renameSync(path, `${path}.old`)
    const upgraded = await run('During an upgrade', null)
    await expect.poll(upgraded).toMatchObject({ status: 'queued', waitsFor: [{ fact: 'program' }] })
    renameSync(`${path}.old`, path)
    await expect.poll(upgraded).toMatchObject({ status: 'done' })

    // Creating and deleting an account yields an id that was once valid. The restart then leaves
    // the server with what it has stored.
    const { id: accountId } = await agent.createClaudeAccount('cursor', 'Work', 'isolated')
    await agent.deleteClaudeAccount(accountId, [])
    await server.restart()
    const gone = await run('Under an account that was removed', accountId)
    await expect.poll(gone).toMatchObject({ status: 'failed', failureReason: expect.stringContaining('account') })
    const session = { adapterId: 'cursor', accountId, worktreePath: repository.path, repoId }
    await expect(agent.startSession(session)).rejects.toThrow('The account that was chosen no longer exists')
    // An empty log shows that no run fell back on the spare agent.
    expect(other.log()).toEqual([])
  },
  300_000,
)

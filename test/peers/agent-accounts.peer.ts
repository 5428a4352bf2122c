/*
 * Runs Claude Code inside Orvane against a scripted model, through four stages that build on each
 * other: two accounts with their own keys, the removal of one, a usage limit that holds a prompt,
 * and an npm install. The stages share one repository, model, server and scratch home, so their
 * order matters: the transcript counts and the limit depend on what came before. The model's
 * replies come from `limitedUntil`, which reads the mutable `plan` at each request, and `run`
 * changes `plan.resetAt` midway to switch the limit on. Requests that the model recorded serve as
 * evidence of which key and prompt went out.
 */
import assert from 'node:assert/strict'
import { execSync } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { installPinned } from './agents/install.ts'
import { messagesDialect, startModel, type Dialect } from './agents/model.ts'
import { startOrvaneWith } from './agents/orvane.ts'
import type { Peer } from './run.ts'

const id = 'claude-code'
const noSuchModel = 'Asks for a model that is not there'
const timeoutMs = 120_000

export default {
  what: 'accounts of Claude Code side by side, a prompt held across a restart, and an install that is cancelled',
  async run() {
    const program = installPinned({ packageName: '@anthropic-ai/claude-code', version: '2.1.358', command: 'claude' })
    // The `using` declarations are disposed in reverse order: the server first, then the model,
    // then the repository that both worked with.
    using repository = await createRepository()
    // With 0, `Date.now() >= plan.resetAt` holds from the start, so prompts are answered normally
    // until a later step sets a real time.
    const plan = { resetAt: 0 }
    await using model = await startModel('', { '/v1/messages': limitedUntil(plan) })
    const env = {
      ANTHROPIC_BASE_URL: model.address,
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      NODE_EXTRA_CA_CERTS: process.env.NODE_EXTRA_CA_CERTS ?? '',
    }
    await using orvane = await startOrvaneWith({ id, program, env })
    const { agent, app } = orvane.client
    const { home, dataDir } = orvane.server
    await app.addTrustedFolder(repository.path)
    const start = async (accountId: string | null, initialPrompt: string) =>
      (await agent.startSession({ adapterId: id, worktreePath: repository.path, accountId, initialPrompt })).sessionId
    // A request without messages falls back to an empty string, because
    // `JSON.stringify(undefined)` gives undefined and `includes` would throw on it.
    const requestsWith = (words: string) =>
      model.requests.filter(({ body }) => JSON.stringify(body.messages ?? '').includes(words))
    const recordOf = async (sessionId: string) => (await agent.listSessions()).find((one) => one.id === sessionId)

    const [ann, bob] = [
      await agent.createClaudeAccount(id, 'Ann', 'isolated'),
      await agent.createClaudeAccount(id, 'Bob'),
    ]
    // Both accounts get the same address and differ only in their token, so the authorization
    // header alone tells whose request the model received.
    const signIn = (accountId: string, ANTHROPIC_AUTH_TOKEN: string) =>
      agent.authenticateAdapter(
        id,
        'claude-gateway',
        { ANTHROPIC_BASE_URL: model.address, ANTHROPIC_AUTH_TOKEN },
        accountId,
      )
    assert.equal(await agent.isAdapterAuthenticated(id, ann.id), false)
    await assert.rejects(start(ann.id, 'Too early'), { code: 'auth_failed' })
    await Promise.all([signIn(ann.id, 'key-of-ann'), signIn(bob.id, 'key-of-bob')])
    const [first, second] = await Promise.all([start(ann.id, 'Asked by Ann'), start(bob.id, 'Asked by Bob')])
    await Promise.all([first, second].map((sessionId) => orvane.waitForUpdate(sessionId, 'turn_complete')))
    for (const name of ['Ann', 'Bob']) {
      // The set folds repeated requests into one key. Comparing it with a list of one shows both
      // that the prompt arrived and that no other key carried it.
      const keys = new Set(requestsWith(`Asked by ${name}`).map(({ headers }) => headers.authorization))
      assert.deepEqual([...keys], [`Bearer key-of-${name.toLowerCase()}`])
    }
    console.log('  an account that is signed out is refused, and the model sees the key of each account')

    await agent.sendPrompt(second, noSuchModel)
    const { modelRoute } = await waitUntil(async () => (await recordOf(second))?.lastError, {
      what: 'the failure',
      timeoutMs,
    })
    assert.partialDeepStrictEqual(modelRoute, { kind: 'gateway', source: 'account' })
    console.log('  a refused model names the gateway')

    const transcripts = () =>
      readdirSync(join(home, '.claude/projects'), { recursive: true, encoding: 'utf8' }).filter((name) =>
        name.endsWith('.jsonl'),
      )
    // Two sessions have run, yet the home folder holds one transcript: Ann's isolated account
    // keeps its history elsewhere.
    assert.equal(transcripts().length, 1)
    await agent.stopSession(first, { force: true })
    assert.deepEqual((await agent.getClaudeAccountRemovalImpact(ann.id)).deletedSessionIds, [first])
    await agent.setClaudeAccountHistoryMode(ann.id, 'shared')
    await agent.setClaudeAccountHistoryMode(ann.id, 'isolated')
    await agent.deleteClaudeAccount(ann.id, [])
    // The second transcript is Ann's. Sharing put it in the home folder, and neither the return to
    // isolated nor the deletion took it away, though the account's own folder is gone.
    assert(transcripts().length === 2 && !existsSync(join(dataDir, 'agent-accounts', id, ann.id)))
    assert.equal((await recordOf(first))?.accountId, null)
    console.log('  a history that was shared outlives its account')

    const login = {
      accessToken: 'made-up',
      expiresAt: Date.now() + 86_400_000,
      scopes: ['user:inference', 'user:profile'],
      subscriptionType: 'max',
    }
    writeFiles(home, { '.claude/.credentials.json': JSON.stringify({ claudeAiOauth: login }) })
    assert(await agent.revalidateAdapterLogin(id))
    // Set before the session starts, so that its first request already meets the limit. The 45
    // seconds must cover that request, the held prompt and the restart, and stay below the 120
    // seconds that the later wait allows.
    plan.resetAt = Date.now() + 45_000
    const third = await start(null, 'Meets the limit')
    const isFull = async () => (await agent.getUsageSnapshot(id)).snapshot?.windows[0]?.usedPct === 100
    await waitUntil(isFull, { what: 'the limit', timeoutMs })
    await agent.sendPrompt(third, 'Waits for the reset')
    await orvane.server.restart()
    // Checking the clock as well proves that the count of zero was taken before the reset, and not
    // after a slow restart.
    assert(Date.now() < plan.resetAt && requestsWith('Waits for the reset').length === 0)
    await waitUntil(() => requestsWith('Waits for the reset').length, { what: 'the held prompt', timeoutMs })
    assert(Date.now() >= plan.resetAt)
    console.log('  a prompt held at 100 percent goes at the reset, across a restart')

    // The person's own `npm`, with its registry, installs into the scratch home.
    const prefix = join(home, '.npm-global')
    // Read before the scratch `.npmrc` is written. The output of `npm config get` ends in a
    // newline, so each entry is already a full line and they join without a separator.
    const kept = ['registry', 'cafile'].map(
      (key) => `${key}=${execSync(`npm config get ${key}`, { encoding: 'utf8' })}`,
    )
    writeFiles(home, { '.npmrc': `prefix=${prefix}\n${kept.join('')}` })
    await app.setSetting(agentSettingKey(id, 'binaryPath'), JSON.stringify(join(prefix, 'bin/claude')))
    // Not awaited here, since the install must still be running when it is cancelled. The cache
    // folder shows that npm has begun its work.
    const cancelled = agent.installAdapter(id, 'npm')
    await waitUntil(() => existsSync(join(home, '.npm/_cacache')), { what: 'the download', timeoutMs })
    await agent.cancelAdapterMutation(id)
    assert.deepEqual(await cancelled, { exitCode: 1, stopped: 'cancelled' })
    assert.deepEqual(await agent.installAdapter(id, 'npm'), { exitCode: 0 })
    const isKnown = async () =>
      (await agent.listAdapterUpdates()).some((one) => one.installedVersion && one.latestVersion)
    await waitUntil(isKnown, { what: 'both versions', timeoutMs })
    console.log('  an install is cancelled midway, and the next one works')
  },
} satisfies Peer

/** Refuses as the service does when the plan's five hours are used up. */
const limitedUntil =
  (plan: { resetAt: number }): Dialect =>
  (turn, response) => {
    // Tested before the limit, so this prompt gets a 404 whatever `plan` says.
    if (JSON.stringify(turn.body.messages).includes(noSuchModel)) {
      const error = { type: 'not_found_error', message: `model: ${String(turn.body.model)}` }
      return void response
        .writeHead(404, { 'content-type': 'application/json' })
        .write(JSON.stringify({ type: 'error', error }))
    }
    if (Date.now() >= plan.resetAt) return messagesDialect(turn, response)
    // Rounded up to whole seconds: 10,400 ms becomes 11. Rounding down would announce 10, and a
    // prompt sent then would come 400 ms early and be refused again.
    const reset = Math.ceil(plan.resetAt / 1000)
    const limits = {
      status: 'rejected',
      'representative-claim': 'five_hour',
      reset,
      '5h-utilization': 1,
      '5h-reset': reset,
    }
    // These must be set before `writeHead`, after which Node refuses further headers. The
    // utilization of 1 is a fraction, which the test awaits as 100 percent.
    for (const [name, value] of Object.entries(limits)) response.setHeader(`anthropic-ratelimit-unified-${name}`, value)
    response.writeHead(429, { 'content-type': 'application/json', 'x-should-retry': 'false' })
    response.write(JSON.stringify({ type: 'error', error: { type: 'rate_limit_error', message: 'Limit reached' } }))
  }

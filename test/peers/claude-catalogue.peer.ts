/*
 * Checks what Orvane can tell about Claude Code before a session exists: modes, models with their
 * options, a folder's commands and default efforts. Only then does it start one chat, to apply a
 * preset and read the program's version. The record of capabilities taken first is compared again
 * at the very end, so it must be read before the preset changes a mode.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { modelIdsOf } from '#common/agents/selection/config-options.ts'
import { defaultModelKey } from '#common/agents/capabilities.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { installPinned } from './agents/install.ts'
import { messagesDialect, startModel } from './agents/model.ts'
import { startOrvaneWith } from './agents/orvane.ts'
import type { Peer } from './run.ts'

const id = 'claude-code'
/**
 * Used both to install the program and to check the version that the session reports, so the two
 * cannot drift apart.
 */
const version = '2.1.358'

export default {
  what: "Claude Code's models, commands and default efforts before any session, and a preset",
  async run() {
    const program = installPinned({ packageName: '@anthropic-ai/claude-code', version, command: 'claude' })
    using repository = await createRepository()
    mkdirSync(join(repository.path, '.claude/commands'), { recursive: true })
    // The command takes its name from the file: `tidy-up.md` is expected below as `tidy-up`.
    writeFileSync(join(repository.path, '.claude/commands/tidy-up.md'), 'Tidy up.\n')
    await using model = await startModel(join(repository.path, 'hello.txt'), { '/v1/messages': messagesDialect })
    // The base URL leads the program's requests to the scripted model.
    const env = {
      ANTHROPIC_BASE_URL: model.address,
      ANTHROPIC_AUTH_TOKEN: 'made-up',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    }
    await using orvane = await startOrvaneWith({ id, program, env })
    const { agent, app } = orvane.client

    const record = (await agent.getAdapterCapabilities(id))!
    const models = modelIdsOf(record.configOptionsByModel[defaultModelKey]!)
    // At least two models are required, because `every` would also hold for an empty list. Each
    // model named in the default list must have an entry of its own.
    assert(models.length > 1 && models.every((modelId) => record.configOptionsByModel[modelId]))
    assert(record.availableModes.some((mode) => mode.id === 'plan'))
    console.log('  tells its modes, and the options of each model')

    // Before the folder is trusted the answer is an empty, unresolved list and not an error,
    // though the command file already lies there.
    assert.deepEqual(await agent.getRepoCommands(id, repository.path), { commands: [], resolved: false })
    await app.addTrustedFolder(repository.path)
    assert.partialDeepStrictEqual(await agent.getRepoCommands(id, repository.path), { commands: [{ name: 'tidy-up' }] })
    console.log("  tells a folder's commands, once the folder is trusted")

    await agent.refreshDefaultEffort(id, null, null)
    // A missing record of efforts becomes an empty one, so the assertion fails instead of a type
    // error being thrown.
    const { effortByModel = {} } = (await agent.getAgentDefaults(id, null, null))!
    assert(Object.values(effortByModel).some(Boolean))
    // Looked at after the refresh and before any session, so a settings file here could only come
    // from asking for the defaults.
    assert(!existsSync(join(orvane.server.home, '.claude/settings.json')), 'a probe saved a model as the default')
    console.log('  tells its default efforts')

    const { sessionId } = await agent.startSession({
      adapterId: id,
      worktreePath: repository.path,
      initialPrompt: 'Hi',
    })
    await orvane.waitForUpdate(sessionId, 'turn_complete')
    // The preset names a mode and a model, but only its id and the mode are asserted afterwards.
    await agent.applySessionPreset(sessionId, { id: 'careful', applied: { modeId: 'plan', modelId: 'retired' } })
    assert.partialDeepStrictEqual(await agent.listSessions(), [
      { cliVersion: version, currentModeId: 'plan', preset: { id: 'careful' } },
    ])
    // The mode of one session must not leak into what the adapter reports for all: the session is
    // in `plan`, the record still has the mode it began with.
    assert.equal((await agent.getAdapterCapabilities(id))?.currentModeId, record.currentModeId)
    console.log("  takes a preset, and shows the program's version")
  },
} satisfies Peer

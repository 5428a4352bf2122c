/*
 * Starts a task from the first page with one agent after another, as a new user would, and waits
 * for the answer to appear. Each agent gets its own repository, scripted model and server, while
 * the browser is shared by them all. The agent's folder is handed to the server for its search
 * path, so finding the program is part of what is tried. An agent that fails throws, which ends
 * the run before the agents after it.
 */
import assert from 'node:assert/strict'
import { dirname, join } from 'node:path'
import { startBrowser, type TestBrowser } from '#test/kit/browser.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { startTask } from '#test/kit/start-screen.ts'
import { installPinned } from './agents/install.ts'
import { closingSentence, startModel } from './agents/model.ts'
import { startServerFor } from './agents/orvane.ts'
import { auggie, claudeCode, codex, copilot, grok, openCode, pi, type AgentProgram } from './agents/programs.ts'
import type { Peer } from './run.ts'

/**
 * The keys are the names by which the page offers the agents, since the option is looked up by
 * them.
 */
const agentsByName = {
  'Claude Code': claudeCode,
  Codex: codex,
  Copilot: copilot,
  OpenCode: openCode,
  Pi: pi,
  Grok: grok,
  Auggie: auggie,
}

async function startFromFirstPage(browser: TestBrowser, name: string, agent: AgentProgram): Promise<void> {
  using repository = await createRepository()
  await using model = await startModel(join(repository.path, 'hello.txt'), agent.dialects)
  // Only the login shell knows where the program lies.
  await using server = await startServerFor({ id: agent.id, ...agent.setUp(model.address) }, [
    dirname(installPinned(agent)),
  ])
  await using page = await browser.signIn(server)
  page.setDefaultTimeout(90_000)
  try {
    await page.getByRole('button', { name: /^Agent: / }).click()
    // The name has to stand at the end of the option's label, so other text may come before it.
    await page
      .getByRole('option', { name: new RegExp(`${name}$`) })
      .first()
      .click()
    await startTask(page, { folder: repository.path, prompt: 'First question' })
    // Auggie asks whether it may index the folder.
    if (agent === auggie) await page.getByRole('button', { name: 'Always deny' }).click()
    // In a paragraph, because the sentence may also become the session's title.
    await page.getByRole('paragraph').getByText(closingSentence).waitFor()
  } catch (err) {
    // The page is read here because `await using` closes it as soon as this function is left, and
    // the caller could no longer see what it showed.
    throw new Error(`${name} did not answer. The page says:\n${await page.locator('body').innerText()}`, { cause: err })
  }
  // The sentence on the page shows that an answer came, and this shows that the typed prompt is
  // what reached the model.
  assert(model.requests.some(({ body }) => JSON.stringify(body).includes('First question')))
}

export default {
  what: 'each agent is found on the search path, chosen on the first page and answers, with nothing set in Orvane',
  async run() {
    await using browser = await startBrowser()
    for (const [name, agent] of Object.entries(agentsByName)) {
      await startFromFirstPage(browser, name, agent)
      console.log(`  ${name} answers`)
    }
  },
} satisfies Peer

/*
 * Takes a plan through a person's hands: it is opened, commented on, edited and sent back while
 * the agent waits for permission to begin. The agent is scripted and poses as Cursor's
 * command-line program, found on the search path. What counts in the end is what the agent
 * received: the comment with its passage, the edited text and the refusal of its request.
 */
import { chmodSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { waitUntil } from './kit/processes.ts'
import { createRepository } from './kit/repositories.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { startTask } from './kit/start-screen.ts'

/**
 * "two things" occurs just once, so replacing it later changes the second step and nothing else.
 */
const plan = `# Count the cart

The total ignores how often a thing is in the cart.

1. Multiply the price by the count.
2. Add a test for two things of a kind.
`

// The posing program is a script for `sh`, which Windows can't run by its first line.
test.skipIf(process.platform === 'win32')(
  'a plan is edited, commented on and sent back to the agent that waits for a word on it',
  async () => {
    using repository = await createRepository({ 'README.md': '# Shop\n' })
    using agent = scriptedAgent({
      prompts: {
        'Plan it': [
          {
            do: 'tool',
            call: { toolCallId: 'plan', title: 'Ready to code?', kind: 'switch_mode', rawInput: { plan } },
            permission: {
              options: [
                { optionId: 'go', name: 'Yes, begin', kind: 'allow_once' },
                { optionId: 'stay', name: 'No, keep planning', kind: 'reject_once' },
              ],
            },
          },
        ],
      },
    })
    // The single quotes keep a path with spaces in one piece. A path that itself holds a single
    // quote would break the script.
    const start = [agent.command, ...agent.args].map((part) => `'${part}'`).join(' ')
    // Called with `acp`, the script gives way to the scripted agent through `exec`, which thus
    // talks over the same input and output. Any other call gets the words of a program that is
    // logged in.
    using programs = temporaryFolder({
      'bin/cursor-agent': `#!/bin/sh\n[ "$1" = acp ] && exec ${start}\necho 'Logged in'\n`,
    })
    // Without the right to execute, the shell script couldn't be started as a program.
    chmodSync(join(programs.path, 'bin', 'cursor-agent'), 0o755)
    // Put first, so that it wins over a Cursor program that is really installed on this machine.
    const PATH = join(programs.path, 'bin') + delimiter + process.env.PATH
    await using server = await startServer({ env: { PATH, ORVANE_AGENTS: 'cursor' } })
    await using browser = await startBrowser()
    const page = await browser.signIn(server)

    await startTask(page, { folder: repository.path, prompt: 'Plan it' })
    await page.getByRole('button', { name: 'Open plan' }).click()
    const pane = page.getByRole('complementary', { name: 'Plan' })
    // Three clicks select the whole paragraph, and the comment that follows belongs to this
    // selection.
    await pane.getByText('The total ignores').click({ clickCount: 3 })
    await pane.getByLabel('Your comment').fill('Say which total.')
    await pane.getByRole('button', { name: 'Comment', exact: true }).click()
    await pane.getByRole('button', { name: 'Edit plan' }).click()
    await pane.getByLabel('Plan as Markdown').fill(plan.replace('two things', 'three things'))

    // Neither a closed pane nor another page loses what the person has written.
    await page.reload()
    // `pane` is a locator, which looks for its element anew at each use, so it still serves after
    // the reload.
    await page.getByRole('button', { name: 'Open plan' }).click()
    await pane.getByText('three things').waitFor()
    await pane.getByRole('button', { name: 'Request changes' }).click()
    await pane.waitFor({ state: 'detached' })

    // Turned into JSON, so a line break shows up as a backslash and an "n". That's why the
    // expected texts below have `\\n`.
    const prompts = () => agent.received('session/prompt').map(({ params }) => JSON.stringify(params.prompt))
    // The first prompt is "Plan it", so the changes are the second, at index 1.
    await waitUntil(() => prompts()[1], { what: 'the changes to arrive' })
    const sent = prompts()[1]!
    expect(sent).toContain('1. On this passage:\\n\\n> The total ignores how often a thing is in the cart.')
    expect(sent).toContain('Say which total.\\n\\nUpdate the plan accordingly and present it again')
    expect(sent).toContain('2. Add a test for three things of a kind.')
    // The request that the agent was waiting on must be answered too, with the option that refuses
    // it.
    expect(agent.log().some(({ text }) => text.includes('"optionId":"stay"'))).toBe(true)
  },
  300_000,
)

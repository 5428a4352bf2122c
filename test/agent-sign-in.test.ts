/*
 * Signs agents in from the page in several ways: by a request to the agent itself, in a terminal,
 * by codes and by a key. Shell scripts stand in for the agents' own programs and write their
 * process id to a file, so that the tests can see whether a sign-in that was given up really ended
 * its process. What the scripts store in the server's home or the account's folder decides whether
 * they count as signed in.
 */
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { referenceServer } from './kit/mcp-servers.ts'
import { isProcessAlive, waitUntil } from './kit/processes.ts'
import { createRepository } from './kit/repositories.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent, startTask } from './kit/start-screen.ts'

test('an agent is signed in from the page, the session goes on, and a sign-in that is given up leaves no process', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  using closed = scriptedAgent({ needsSignIn: true })
  // This agent never answers the request to authenticate, so its sign-in stays open until the
  // person gives up. The other one lets the sign-in succeed.
  using waiting = scriptedAgent({ needsSignIn: true, answers: { authenticate: 'never' } })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  const dialog = page.getByRole('dialog')

  await addAgent(page, { name: 'Waiting', ...waiting })
  await startTask(page, { folder: repository.path, prompt: 'Hello' })
  // The record of the request includes the id of the process that received it, which must be gone
  // after Escape.
  const { pid } = await waitUntil(() => waiting.received('authenticate')[0], { what: 'the sign-in to begin' })
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  await waitUntil(async () => !(await isProcessAlive(pid)), { what: 'the end of the sign-in program' })

  await page.goto(server.origin)
  await addAgent(page, { name: 'Closed', ...closed })
  await startTask(page, { folder: repository.path, prompt: 'Hello again' })
  await page.getByText('You are signed in to Closed').waitFor()
  await page.getByText('You said: Hello again').waitFor()
  // Checked after the reply has arrived, when a dialog that was still needed would have held the
  // session up.
  expect(await dialog.count()).toBe(0)
}, 300_000)

// Skipped on Windows, because the agent's program is a shell script found through PATH and needs
// an executable bit.
test.skipIf(process.platform === 'win32')(
  "an agent's own sign-in program runs in a terminal of the page, which closes once it has worked",
  async () => {
    using repository = await createRepository({ 'README.md': '# Shop\n' })
    using agent = scriptedAgent()
    // Each part is put in quotes, so that a path with spaces stays one word in the script below.
    const start = [agent.command, ...agent.args].map((part) => `'${part}'`).join(' ')
    // One script plays all roles: `acp` hands over to the scripted agent, `login` asks for a name
    // and accepts Ada alone, and `status` reports a login once the file for it has content.
    using programs = temporaryFolder({
      'bin/cursor-agent': `#!/bin/sh
case "$1" in
  acp) exec ${start} ;;
  login)
    echo $$ > "$HOME/running"
    printf 'Type your name: '; read name
    [ "$name" = Ada ] || { echo 'No such user'; exit 1; }
    echo "$name" > "$HOME/login" ;;
  status) [ -s "$HOME/login" ] && echo 'Logged in' || echo 'Not logged in' ;;
esac
`,
    })
    chmodSync(join(programs.path, 'bin', 'cursor-agent'), 0o755)
    // Its folder comes first, so that this script is found before a program of the same name on
    // the machine.
    const PATH = join(programs.path, 'bin') + delimiter + process.env.PATH
    await using server = await startServer({ env: { PATH, ORVANE_AGENTS: 'cursor' } })
    await using browser = await startBrowser()
    const page = await browser.signIn(server)

    await startTask(page, { folder: repository.path, prompt: 'Hello' })
    const dialog = page.getByRole('dialog')
    const signIn = dialog.getByRole('button', { name: 'Sign in with Cursor' })
    const program = dialog.getByRole('region', { name: 'Sign-in program' })
    // The click gives the terminal the focus, and the line break at the end sends the answer.
    async function answer(name: string) {
      await program.click()
      await page.keyboard.type(`${name}\n`)
    }
    await signIn.click()
    const running = join(server.home, 'running')
    // Waits for content, not just for the file: the shell creates it before echo writes to it, and
    // an empty file would give the process id 0.
    await waitUntil(() => existsSync(running) && readFileSync(running, 'utf8'), { what: 'the sign-in program' })
    const pid = Number(readFileSync(running, 'utf8'))
    // Going back has to end the program, although it is still waiting for a name.
    await dialog.getByRole('button', { name: 'Back' }).click()
    await waitUntil(async () => !(await isProcessAlive(pid)), { what: 'the end of the sign-in program' })

    // What it said stays in sight.
    await signIn.click()
    // Any name but Ada makes the script print a message and exit with 1.
    await answer('Nobody')
    await dialog.getByRole('alert').waitFor()
    await program.waitFor()
    await page.screenshot({ path: '.cache/screenshots/sign-in-terminal-failed.png' })
    await dialog.getByRole('button', { name: 'Retry' }).click()
    await answer('Ada')
    await page.getByText('You are signed in to Cursor').waitFor()
    await dialog.waitFor({ state: 'detached' })
    await page.getByRole('main').getByText('You said: Hello').waitFor()
    // The line break comes from the script's echo. The content shows that the typed name went
    // through the terminal unchanged.
    expect(readFileSync(join(server.home, 'login'), 'utf8')).toBe('Ada\n')
  },
  300_000,
)

/** Programs of agents. Each takes its login in its own way, and says by its process id in a file that it runs. */
const loginPrograms = {
  'bin/codex': `#!/bin/sh
[ "$1" = login ] || exit 1
echo $$ > "$HOME/running"
echo 'Open https://login.test/device and enter ABCD-12345 there'
until [ -f "$HOME/approved" ]; do sleep 0.1; done
echo '{"OPENAI_API_KEY":"k"}' > "$CODEX_HOME/auth.json"
`,
  'bin/claude': `#!/bin/sh
login="$CLAUDE_CONFIG_DIR/login"
case "$1 $2" in
  'auth status') [ -f "$login" ] && echo '{"loggedIn":true}' || echo '{"loggedIn":false}' ;;
  'auth login')
    echo $$ > "$HOME/running"
    echo 'Open https://login.test/code?x=1 in your browser'
    read code
    if [ "$code" = good ]; then touch "$login"; else echo 'Invalid code'; sleep 600; fi ;;
  *) exit 1 ;;
esac
`,
}

// The two scripts wait in different ways. The one for Codex polls for a file that stands for the
// approval in the browser, and the one for Claude reads a code from its input, of which 'good'
// alone is accepted.
test.skipIf(process.platform === 'win32')(
  'new accounts are signed in by a code from the browser, by a key, and by a code for it, and get MCP servers',
  async () => {
    using repository = await createRepository({ 'README.md': '# Shop\n' })
    using programs = temporaryFolder(loginPrograms)
    // The keys are paths within the folder, so they serve for setting the executable bit as well.
    for (const name of Object.keys(loginPrograms)) chmodSync(join(programs.path, name), 0o755)
    const PATH = join(programs.path, 'bin') + delimiter + process.env.PATH
    await using server = await startServer({ env: { PATH, ORVANE_AGENTS: 'claude-code,codex' } })
    await using browser = await startBrowser()
    const page = await browser.signIn(server)
    const dialog = page.getByRole('dialog')
    async function addAccount(agent: string) {
      // The button's name goes on with the chosen agent, which changes during the test, so only
      // its beginning is matched.
      await page.getByRole('button', { name: /^Agent: / }).click()
      await page.getByRole('option', { name: `Add an account to ${agent}` }).click()
      await dialog.getByText(`Sign in to ${agent}`).waitFor()
    }
    const signedIn = async (agent: string) => {
      // Claude Code is signed in twice, so its message may be on the page more than once, and a
      // locator that matches several elements would fail without last().
      await page.getByText(`You are signed in to ${agent}`).last().waitFor()
      await dialog.waitFor({ state: 'detached' })
    }

    /** Closing the dialog ends the program that waits in it. */
    async function giveUp() {
      // Each start overwrites this file, so it names the latest program. Both scripts write it
      // before they print anything, so it is filled once the dialog shows the code or asks for
      // one.
      const pid = Number(readFileSync(join(server.home, 'running'), 'utf8'))
      await page.keyboard.press('Escape')
      await waitUntil(async () => !(await isProcessAlive(pid)), { what: 'the end of the sign-in program' })
    }

    await addAccount('Claude Code')
    await dialog.getByRole('button', { name: 'Claude subscription' }).click()
    await dialog.getByLabel('Code from the page').waitFor()
    await giveUp()
    await addAccount('Claude Code')
    await dialog.getByRole('button', { name: 'Claude subscription' }).click()
    // After a wrong code the script sleeps on instead of exiting, so the page has to learn of the
    // failure from what the program prints.
    await dialog.getByLabel('Code from the page').fill('bad')
    await page.keyboard.press('Enter')
    await dialog.getByText('This code is not valid').waitFor()
    await dialog.getByRole('button', { name: 'Retry' }).click()
    await dialog.getByLabel('Code from the page').fill('good')
    await page.keyboard.press('Enter')
    await signedIn('Claude Code')

    await addAccount('Claude Code')
    await dialog.getByRole('button', { name: 'Anthropic API key' }).click()
    await dialog.getByLabel('API key').fill('k')
    await page.keyboard.press('Enter')
    await signedIn('Claude Code')

    await page.getByRole('button', { name: /^Agent: / }).click()
    // Must be exact, since 'Add an account to Codex' contains the name as well.
    await page.getByRole('option', { name: 'Codex', exact: true }).click()
    await addAccount('Codex')
    // The code is picked out of the line that the program prints.
    await dialog.getByText('ABCD-12345').waitFor()
    await giveUp()
    await addAccount('Codex')
    await dialog.getByText('ABCD-12345').waitFor()
    // Ends the script's polling. It then writes its auth.json and exits, which completes the
    // sign-in.
    writeFileSync(join(server.home, 'approved'), '')
    await signedIn('Codex')

    await page.getByRole('button', { name: 'Repository', exact: true }).click()
    await page.getByRole('combobox', { name: /^Name, path or address/ }).fill(repository.path)
    await page.getByRole('option', { name: `Open ${repository.path}` }).click()
    await page.getByRole('button', { name: /^Agent settings: / }).click()
    await page.getByRole('button', { name: 'Manage MCP servers' }).click()
    await page.getByRole('button', { name: 'Add server' }).click()
    const form = page.getByRole('dialog', { name: 'Add server' })
    await form.getByLabel('Name').fill('reference')
    await form.getByLabel('Command').fill(referenceServer.command)
    // One argument to a line.
    await form.getByLabel('Arguments').fill(referenceServer.args.join('\n'))
    await form.getByRole('button', { name: 'Add' }).click()
    await page.getByRole('button', { name: /^reference/ }).click()
    // The switch belongs to a single tool of the server, so the tool has to be listed before it
    // can be turned off here.
    const echo = page.getByRole('switch', { name: 'echo', exact: true })
    await echo.click()
    await expect.poll(() => echo.getAttribute('aria-checked')).toBe('false')
    await page.screenshot({ path: '.cache/screenshots/mcp-in-composer.png' })
    // Turns off the whole server. It is still counted afterwards, as the one in '0 of 1 on'.
    await page.getByRole('switch', { name: 'reference', exact: true }).click()
    await page.keyboard.press('Escape')
    await page.getByRole('button', { name: 'MCP servers: 0 of 1 on' }).waitFor()
  },
  300_000,
)

/*
 * Drives the branch status area in a browser and checks it against real git repositories. Each
 * test makes a repository of its own, in some cases with a remote and a colleague's clone, opens
 * the area through openArea and presses what a person would press. Waiting for a text comes first,
 * and then git itself is asked where the branches stand. The pages and their back end are opened
 * once and shared by the tests, so settings made in one outlast it.
 */
import { chmodSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { writeFiles } from './kit/folders.ts'
import { startModelEndpoint } from './kit/model-endpoint.ts'
import { cloneRepository, createRepository, type TestRepository } from './kit/repositories.ts'
import { openTerminalPages, type TerminalPages } from './kit/terminal-pages.ts'

let pages: TerminalPages
beforeAll(async () => {
  pages = await openTerminalPages('sync-page')
}, 240_000)
afterAll(() => pages[Symbol.asyncDispose]())

/**
 * Adds the repository, marks it as trusted and only then opens a page on it. Disposing the result
 * closes what was opened for this test and leaves the shared pages to the next one. The default
 * timeout covers the page's own clicks and waits, but not expect.poll, which gets its limit at
 * each call.
 */
async function openArea(repository: TestRepository, name: string) {
  const { id } = await pages.requests.app.addRepo({ path: repository.path })
  await pages.requests.app.updateRepo(id, { trusted: true })
  const shown = await pages.open([], { repository: repository.path, width: 480, height: 800 })
  const { page } = shown
  page.setDefaultTimeout(120_000)
  return {
    page,
    area: page.getByRole('region', { name: 'Branch status' }),
    // Names must match in full, since Update would otherwise also find Prepare update and Undo
    // update.
    press: (label: string) => page.getByRole('button', { name: label, exact: true }).click(),
    picture: (step: string) => page.screenshot({ path: `.cache/screenshots/branch-sync-${name}-${step}.png` }),
    [Symbol.asyncDispose]: () => shown[Symbol.asyncDispose](),
  }
}

test('an update is pushed and taken back, and never over what somebody else pushed', async () => {
  using repository = await createRepository({ base: '1\n' })
  await repository.git('switch', '--quiet', '--create', 'topic')
  await repository.commit({ 'topic.txt': 'topic\n' }, 'Topic')
  const remote = await repository.addRemote()
  using colleague = await cloneRepository(remote)
  await colleague.commit({ base: '2\n' }, 'Main moves on')
  await colleague.git('push', '--quiet')
  // From here on the colleague commits to topic, the same branch the person updates, and no longer
  // to main.
  await colleague.git('switch', '--quiet', 'topic')
  // This asks the remote repository itself. The tracking branch in the person's clone could be out
  // of date.
  const onRemote = () => repository.git('-C', remote, 'rev-parse', 'topic')
  const head = () => repository.git('rev-parse', 'HEAD')
  await using shown = await openArea(repository, 'push')
  const { area, page, picture, press } = shown

  // The page's own fetch finds what a colleague pushed.
  await area.getByText('1 commit behind').waitFor()
  await picture('behind')
  const before = await head()
  await press('Update')
  // The keyboard alone has to lead through the dialog: this Enter prepares the update and the next
  // one applies it, without a click in between.
  await page.keyboard.press('Enter')
  await page.getByText('Applying it changes 1 file').waitFor()
  await picture('prepared')
  // Preparing works out the result without moving the branch. HEAD changes only when it is
  // applied.
  expect(await head()).toBe(before)
  await page.keyboard.press('Enter')
  await page.getByText('topic has everything from origin/main').waitFor()
  await picture('applied')
  const updated = await head()
  expect([updated === before, readFileSync(join(repository.path, 'base'), 'utf8')]).toEqual([false, '2\n'])

  // The colleague's commit reaches the remote topic after the update was applied, so the push
  // would overwrite it. The push must be refused, with the remote still at theirs and the local
  // branch still at updated.
  const theirs = await colleague.commit({ theirs: '' })
  await colleague.git('push', '--quiet')
  await press('Push')
  await page.getByText('the remote tip has moved').waitFor()
  await picture('refused')
  expect([await onRemote(), await head()]).toEqual([theirs, updated])

  await press('Undo update')
  await page.getByRole('button', { name: 'Apply', exact: true }).waitFor()
  // Undoing puts the branch back on the exact commit it had before, while the prepared update
  // stays on offer.
  expect(await head()).toBe(before)
  await press('Close')
  // A fast-forward works only because of the undo: theirs was built on before, not on the updated
  // commit.
  await repository.git('pull', '--quiet', '--ff-only')
  await area.getByText('1 commit behind').waitFor()

  await press('Update')
  await page.getByText('After a rebase, a push replaces its commits there').waitFor()
  await picture('published')
  await page.getByRole('checkbox', { name: 'Push once it is applied' }).check()
  await press('Prepare update')
  await press('Apply and push')
  await page.getByText('It is pushed.').waitFor()
  expect([await onRemote()]).toEqual([await head()])
  await page.getByRole('button', { name: 'More actions' }).click()
  await picture('pushed')
  await page.getByRole('menuitem', { name: 'Undo update and push' }).click()
  // The push that takes the update back runs on after the click, so the remote is polled. Both
  // sides must end at theirs, where they stood before the update was applied and pushed.
  await expect.poll(onRemote, { timeout: 120_000 }).toBe(theirs)
  expect(await head()).toBe(theirs)

  await press('Apply and push')
  await page.getByText('It is pushed.').waitFor()
  const pushed = await head()
  await colleague.git('pull', '--quiet', '--rebase')
  // Now there is a commit on top of the pushed update. Taking the push back would drop it, so the
  // undo has to stop and leave both the remote and the local branch as they are.
  const later = await colleague.commit({ later: '' })
  await colleague.git('push', '--quiet')
  await page.getByRole('button', { name: 'More actions' }).click()
  await page.getByRole('menuitem', { name: 'Undo update and push' }).click()
  await page.getByText('The remote branch changed meanwhile.').waitFor()
  expect([await onRemote(), await head()]).toEqual([later, pushed])

  // What comes after the update is pushed beside its open view.
  await repository.git('pull', '--quiet', '--ff-only')
  // The local branch first catches up with later, so this commit is a plain fast-forward for the
  // remote and needs no replacing push.
  const more = await repository.commit({ more: '' })
  await area.getByRole('button', { name: 'Push ↑' }).click()
  await expect.poll(onRemote, { timeout: 120_000 }).toBe(more)
}, 900_000)

test('a branch is not called up to date while its own remote can’t be reached', async () => {
  using repository = await createRepository({ base: '1\n' })
  await repository.git('switch', '--quiet', '--create', 'topic')
  await repository.commit({ 'topic.txt': 'topic\n' }, 'Topic')
  const remote = await repository.addRemote()
  // With its folder renamed, the remote can't be fetched, though the tracking branches from before
  // are still there and would make topic look level.
  renameSync(remote, `${remote}-away`)
  // One that nobody keeps any more says nothing of the branches on the other.
  await repository.git('remote', 'add', 'fork', `${remote}-gone`)
  await using shown = await openArea(repository, 'unreachable')
  const { area, page, picture } = shown
  await area.getByText('Unable to fetch').first().waitFor()
  await picture('offline')
  // The count means something only after the failed fetch is shown. Checked earlier, it would be 0
  // just because nothing had loaded.
  expect(await area.getByText('Up to date').count()).toBe(0)
  // The remote is back, but fork still leads nowhere. Its failure has to appear in the list of
  // remotes and must no longer mark the branch itself.
  renameSync(`${remote}-away`, remote)
  await repository.commit({ 'more.txt': 'more\n' }, 'More')
  await area.getByRole('button', { name: /^Push ↑/ }).click()
  await area.getByText('Up to date').first().waitFor()
  await area.getByRole('button', { name: /^Asks / }).click()
  await page.getByRole('listitem').filter({ hasText: 'Unable to fetch' }).waitFor()
  expect(await area.getByText('Unable to fetch').count()).toBe(0)
}, 300_000)

test('without a remote, finished work is not called up to date before git has merged it', async () => {
  using repository = await createRepository({ base: '1\n' })
  await repository.git('switch', '--quiet', '--create', 'topic')
  await repository.commit({ 'topic.txt': 'topic\n' }, 'Topic')
  await using shown = await openArea(repository, 'local')
  await shown.area.getByText('Not merged yet. Do that with git merge.').waitFor()
  expect(await shown.area.getByText('Up to date').count()).toBe(0)
  await shown.picture('unmerged')
  // Moves main onto the tip of topic without leaving topic, which gives the same result as a
  // fast-forward merge.
  await repository.git('branch', '--force', 'main', 'topic')
  await shown.area.getByText('Nothing to sync').waitFor()
}, 300_000)

test('the notice of a refused push leaves the way to the next try free', async () => {
  using repository = await createRepository({ base: '1\n' })
  await repository.git('switch', '--quiet', '--create', 'topic')
  const remote = await repository.addRemote()
  // The commit is made after the remote was added, so there is something left to push.
  const pushed = await repository.commit({ 'topic.txt': 'topic\n' }, 'Topic')
  const hook = join(remote, 'hooks/pre-receive')
  // A pre-receive hook that exits with 1 rejects the whole push, and git passes what it writes to
  // stderr on to the one who pushes. That is how the sentence gets into the notice.
  writeFiles(remote, { 'hooks/pre-receive': '#!/bin/sh\necho Closed for today >&2\nexit 1\n' })
  // Git skips a hook that isn't executable, and the push would go through.
  chmodSync(hook, 0o755)
  await using shown = await openArea(repository, 'refused')
  const { area, page, picture } = shown
  await page.setViewportSize({ width: 900, height: 800 })
  // As in a window, below its top bar.
  await page.addStyleTag({ content: 'main { margin-top: 80px }' })
  const push = area.getByRole('button', { name: 'Push ↑' })
  await push.click()
  await page.getByText('Closed for today').first().waitFor()
  await picture('notice')
  rmSync(hook)
  // Playwright clicks only where the button itself would receive the click. A notice lying over it
  // would make this run into its 10 seconds, so the click is the actual check.
  await push.click({ timeout: 10_000 })
  await expect.poll(() => repository.git('-C', remote, 'rev-parse', 'topic'), { timeout: 60_000 }).toBe(pushed)
}, 300_000)

test('a branch without any work learns unasked what is new on its target, and a fetch that fails is told', async () => {
  using repository = await createRepository({ base: '1\n' })
  const remote = await repository.addRemote()
  using colleague = await cloneRepository(remote)
  await repository.git('switch', '--quiet', '--create', 'topic')
  await colleague.commit({ base: '2\n' }, 'Main moves on')
  // Nothing in this test fetches for the person's repository, so the area can only show the commit
  // behind if it fetched by itself.
  await colleague.git('push', '--quiet')
  await using shown = await openArea(repository, 'fetch')
  await shown.area.getByText('1 commit behind').waitFor()

  rmSync(remote, { recursive: true })
  await shown.area.getByRole('button', { name: 'Asks origin what is new' }).click()
  await shown.page.getByText('Unable to fetch').waitFor()
  // The failed fetch must not cost what an earlier one brought: origin/main still holds the
  // colleague's commit, and topic still lacks it.
  expect(await repository.git('log', '--format=%s', '..origin/main')).toBe('Main moves on')
}, 300_000)

test('an applied update is undone from the menu, and another one follows it', async () => {
  using repository = await createRepository({ base: '1\n' })
  using colleague = await cloneRepository(await repository.addRemote())
  await repository.git('switch', '--quiet', '--create', 'topic')
  const before = await repository.git('rev-parse', 'HEAD')
  // The colleague stays on main, so each call puts one commit there. The fetch brings it into the
  // person's repository at once, without waiting for the page to do so.
  async function moveMain(base: string) {
    await colleague.commit({ base }, 'Main moves on')
    await colleague.git('push', '--quiet')
    await repository.git('fetch', '--quiet')
  }
  await moveMain('2\n')
  await using shown = await openArea(repository, 'later')
  const { page, picture, press } = shown

  await press('Update')
  await press('Prepare update')
  await press('Apply')
  await page.getByText('topic has everything from origin/main').waitFor()
  await press('Close')
  // The view of the update is closed by now, so the undo has to be found again from the menu.
  await press('Push and pull options')
  await picture('menu')
  await page.getByRole('menuitem', { name: 'Undo update…' }).click()
  await press('Undo update')
  await page.getByRole('button', { name: 'Apply', exact: true }).waitFor()
  expect(await repository.git('rev-parse', 'HEAD')).toBe(before)

  await press('Apply')
  await page.getByText('topic has everything from origin/main').waitFor()
  // Main moves on while the view of the applied update is open. Topic already has the commit with
  // 2, so it lacks just the one with 3.
  await moveMain('3\n')
  await page.getByText('origin/main has 1 commit that topic lacks').waitFor()
  await picture('behind-again')
  await press('Prepare update')
  await press('Apply')
  await page.getByText('topic has everything from origin/main').waitFor()
  expect(readFileSync(join(repository.path, 'base'), 'utf8')).toBe('3\n')

  // The moves above reached only origin/main. The local main is a different choice here, and topic
  // already contains it.
  await press('Update from another branch')
  await page.getByRole('option', { name: /^main/ }).click()
  await page.getByText('topic is up to date with main').waitFor()
  await picture('another')
}, 900_000)

test('conflicts are named before and after a try, and git leads on from there', async () => {
  using repository = await createRepository({ price: '1\n', stock: '1\n', sale: '1\n' })
  await repository.addRemote()
  await repository.git('switch', '--quiet', '--create', 'topic')
  // Both sides change price, and sale is changed here but deleted on main, which makes two
  // conflicts. Main alone changes stock, so that file merges without a question and must not be
  // counted.
  await repository.commit({ price: '2\n', sale: '2\n' }, '#3 Topic')
  await repository.git('switch', '--quiet', 'main')
  await repository.git('rm', '--quiet', 'sale')
  await repository.commit({ price: '3\n', stock: '3\n' }, 'Main')
  await repository.git('push', '--quiet')
  await repository.git('switch', '--quiet', 'topic')
  await using shown = await openArea(repository, 'conflict')
  const { area, page, picture, press } = shown

  await area.getByText('2 conflicting files').waitFor()
  await picture('behind')
  await press('Review conflicts')
  // The number counts the marked regions in a file. A file changed on one side and deleted on the
  // other has no such regions, so the button for sale carries only its name.
  await page.getByRole('button', { name: 'price 1 conflict' }).click()
  await page.getByText('>>>>>>> origin/main').waitFor()
  await page.getByRole('button', { name: 'sale', exact: true }).waitFor()
  await picture('region')
  // It would stop at what is named already.
  expect(await page.getByRole('button', { name: 'Prepare update' }).count()).toBe(0)
  await press('Rebase with Git')
  await area.getByText('Rebase paused, 2 conflicts').waitFor()
  await picture('paused')
  writeFiles(repository.path, { price: '5\n' })
  // For a deletion against a change, git leaves the changed file in the working tree. Adding sale
  // therefore keeps it, and adding price takes the 5 written above.
  await repository.git('add', 'price', 'sale')
  // The exact match keeps the earlier text with its 2 conflicts from passing, so this waits until
  // both are settled.
  await area.getByText('Rebase paused', { exact: true }).waitFor()
  await press('Continue rebase')
  await area.getByText('Not published').waitFor()
  expect(await area.getByRole('button', { name: 'Prepare update' }).count()).toBe(0)
  await picture('unpublished')
  // Git can take a line that starts with # for a comment when it cleans up a commit message. The
  // subject has to come through the continued rebase whole.
  expect(await repository.git('log', '--format=%s', 'origin/main..')).toBe('#3 Topic')

  await press('Publish')
  await area.getByText('origin/topic').waitFor()
  await press('Push and pull options')
  await picture('menu')
  await page.getByRole('menuitem', { name: 'Merge target' }).press('ArrowRight')
  await page.getByRole('combobox', { name: 'Find a branch' }).waitFor()
  await picture('target')
}, 900_000)

test('a model decides the conflicts of three commits, and the person checks and applies what it made', async () => {
  const cart = (...lines: string[]) =>
    ['export function total(items: Item[]) {', ...lines, '  return sum', '}', ''].join('\n')
  const [tax, discount] = ['  sum *= 1 + taxRate', '  sum -= discountOf(items)']
  // Holds back the model's resolutions until the test releases them, so the update is still
  // running when the page is reloaded.
  const answers = Promise.withResolvers<void>()
  await using model = await startModelEndpoint(async ({ messages }, at) => {
    // The first request is refused, so the first try ends with the endpoint's own message. Later
    // requests are told apart by what their system message says.
    if (at === 0) return { status: 403, body: { error: { message: 'This model is not in your plan' } } }
    const system = messages[0]!.content ?? ''
    if (system.includes('You summarize'))
      return 'The total now has both the tax and the discount. Look at old.ts, whose changes were dropped with it.'
    if (system.includes('one thing only'))
      return '{"path": "src/money.ts", "confidence": 0.8, "description": "It says what is in it."}'
    await answers.promise
    return JSON.stringify({
      description: 'Takes the discount off before the tax.',
      confidence: 0.92,
      resolutions: [
        { markerIndex: 0, strategy: 'merged', content: `${discount}\n${tax}`, reason: 'Tax is due on what is paid.' },
      ],
    })
  })
  // These settings are stored in the back end that the tests share and remain after this one, so a
  // test placed below it would start with a model configured.
  await pages.requests.app.setSetting('agents.modelEndpoint', JSON.stringify(model.address))
  await pages.requests.app.setSetting('agents.modelId', JSON.stringify('small'))
  using repository = await createRepository({
    'src/cart.ts': cart('  let sum = add(items)'),
    'src/old.ts': 'export const old = 1\n',
    'src/util.ts': 'export const euro = 100\n',
  })
  await repository.git('switch', '--quiet', '--create', 'topic')
  // Each of the three commits on topic meets a different conflict on main: another line at the
  // same spot in cart.ts, a deleted old.ts, and a util.ts that main renames to currency.ts instead
  // of money.ts.
  await repository.commit({ 'src/cart.ts': cart('  let sum = add(items)', discount) }, 'Take discounts off')
  await repository.commit({ 'src/old.ts': 'export const old = 2\n' }, 'Raise the old price')
  await repository.git('mv', 'src/util.ts', 'src/money.ts')
  // The rename is already staged by git mv, so the commit has no files of its own to write.
  await repository.commit({}, 'Call it money')
  await repository.git('switch', '--quiet', 'main')
  await repository.git('mv', 'src/util.ts', 'src/currency.ts')
  await repository.git('rm', '--quiet', 'src/old.ts')
  await repository.commit({ 'src/cart.ts': cart('  let sum = add(items)', tax) }, 'Add the tax')
  await repository.addRemote()
  await repository.git('switch', '--quiet', 'topic')
  await using shown = await openArea(repository, 'model')
  const { page, picture, press } = shown

  await press('Review conflicts')
  await page.getByRole('checkbox', { name: 'Let the model resolve conflicts' }).waitFor()
  await picture('offer')
  await press('Prepare update')
  await page.getByText('This model is not in your plan').waitFor()
  await picture('refused')
  await press('Prepare again')
  await page.getByText('The update stopped at “Take discounts off”').waitFor()
  await picture('resolving')
  // Whoever comes later can follow it too, and stop it.
  await page.reload()
  await press('Review conflicts')
  await page.getByRole('button', { name: 'Stop', exact: true }).waitFor()
  await picture('followed')
  // Everything before this happens while the model still owes its answer. From here the remaining
  // commits can be resolved.
  answers.resolve()
  await page.getByText('3 conflicting files were resolved').waitFor({ timeout: 400_000 })
  await picture('prepared')
  await page.getByRole('button', { name: 'src/cart.ts', exact: true }).click()
  await page.getByText('Tax is due on what is paid.').waitFor()
  await page.getByRole('button', { name: 'src/old.ts', exact: true }).click()
  await picture('reviewed')
  await press('Compare both sides')
  await picture('compared')
  await press('Apply')
  await page.getByText('topic has everything from').waitFor()
  // The applied file has the discount before the tax, in the order the model's content gave, and
  // both lines stand between the sum and the return.
  expect(readFileSync(join(repository.path, 'src/cart.ts'), 'utf8')).toBe(cart('  let sum = add(items)', discount, tax))
  // Of the two new names only money.ts is left, and old.ts stays deleted although topic had
  // changed it.
  expect(await repository.git('ls-files')).toBe('src/cart.ts\nsrc/money.ts')
}, 900_000)

/*
 * Drives whole menus in a browser: a test describes its sections as data, opens them in a test
 * window and then uses the pointer and the keyboard as a person would. Small helpers build the
 * entries, find items by their role and name, and read the open menu back as a list. Entries that
 * depend on git, agents, commands or editors take their data from the fake client, so its answers
 * decide what the menu shows.
 */
import { AppWindow } from 'lucide-react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { StatusAnswer } from '#common/git/status.ts'
import type { RepoCommand } from '#common/repositories/commands.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import type { FakeRequests } from '#ui/foundation/client/testing/fake-client.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import copyShortcut from './copying/copy-shortcut.host.tsx'
import { SectionedContextMenu, SectionedDropdownMenu } from './drawing/sectioned-menus.tsx'
import type { MenuEntry, MenuSection } from './menu-section.ts'

/**
 * The id serves as the label too, so a test finds an entry by the name it gave. `more` comes last
 * and can replace any default.
 */
const action = (id: string, more: Partial<Extract<MenuEntry, { type: 'action' }>> = {}): MenuEntry => ({
  id,
  type: 'action',
  label: id,
  onSelect() {},
  ...more,
})
const section = (id: string, ...items: MenuEntry[]): MenuSection => ({ id, items })
/**
 * Gives a locator and not an element, so it may be made before the item is drawn, and looks again
 * at each use.
 */
const item = (name: string | RegExp) => page.getByRole('menuitem', { name })

/** The entries of the open menu in their order, with a dash for each separator that is seen. */
const listed = () =>
  [...document.querySelectorAll('[role="menu"] > :is([role="menuitem"], [role="separator"])')]
    .filter((element) => element.getBoundingClientRect().height > 0)
    .map((element) => (element.role === 'separator' ? '-' : element.textContent))

/**
 * Returns once the menu has been clicked open, so deferred entries may still be waiting for their
 * data. A test's own `client.agent` is spread after the empty lists and therefore wins over them.
 */
async function openMenu(sections: readonly MenuSection[], client: FakeRequests = {}) {
  await openTestWindow({
    pages: { dashboard: () => <SectionedDropdownMenu sections={sections} trigger={<Button>Menu</Button>} /> },
    client: { ...client, agent: { listAdapters: async () => [], listClaudeAccounts: async () => [], ...client.agent } },
  })
  await page.getByRole('button', { name: 'Menu' }).click()
}

/**
 * Names no `operation` by default, so entries of the type `worktree-operation` have nothing to
 * offer until a test adds one.
 */
const statusOf = (more: Partial<StatusAnswer>) =>
  ({ branch: 'login', detached: false, conflicted: [], ...more }) as StatusAnswer
const operation = (calls: Partial<Extract<MenuEntry, { type: 'worktree-operation' }>> = {}): MenuEntry => ({
  id: 'operation',
  type: 'worktree-operation',
  path: '/shop',
  onContinue() {},
  onAbort() {},
  ...calls,
})

test('separators stand only between sections that show something', async () => {
  const status = vi.fn<() => Promise<StatusAnswer>>().mockResolvedValue(statusOf({}))
  await openMenu(
    [
      section('first', operation()),
      section('a', action('A')),
      section('none'),
      section('late', operation()),
      section('b', action('B')),
    ],
    { git: { status, declareInterest: async () => {} } },
  )
  // Without this wait, the list could be read before the deferred entries had even asked for git's
  // state.
  await expect.poll(() => status.mock.calls.length).toBeGreaterThan(0)
  // Without the empty section, `first`, `a`, `late` and `b` have the indexes 0 to 3. `a` and `b`
  // get a separator from `renderMenuSections`, while `late` leaves its own to its entry, which
  // shows nothing. The separator above `A` has nothing before it and mustn't be seen, which is why
  // `listed` goes by height.
  expect(listed()).toEqual(['A', '-', 'B'])
})

test('a rebase with conflicts can only be given up, and then the focus is where the menu was opened', async () => {
  const conflicted = [{ path: 'a.ts', kind: 'both-modified' as const }]
  const onAbort = vi.fn<(restoreFocus: () => void) => void>()
  const onContinue = vi.fn<() => void>()
  await openTestWindow({
    pages: {
      // The right click lands on the `span`, which can't take the focus, so `focusReturn` has to
      // climb to the `li`. The input gives the focus another place to go.
      dashboard: () => (
        <>
          <SectionedContextMenu
            sections={[section('a', action('Open')), section('b', operation({ onAbort, onContinue }))]}
            focusReturn={(openedOn) => openedOn.closest('li')}
          >
            {(isOpen) => (
              <li tabIndex={0} data-open={isOpen}>
                <span>Worktree</span>
              </li>
            )}
          </SectionedContextMenu>
          <input aria-label="Elsewhere" />
        </>
      ),
    },
    client: {
      git: { status: async () => statusOf({ operation: 'rebase', conflicted }), declareInterest: async () => {} },
    },
  })
  await page.getByText('Worktree').click({ button: 'right' })
  // Also waits for git's answer, since the entry isn't there before it.
  await expect.element(item('Continue rebase')).toHaveAccessibleDescription('Resolve every conflict before continuing')
  // The deferred section has something to show this time, so its first entry brings the separator
  // along.
  expect(listed()).toEqual(['Open', '-', 'Continue rebase', 'Abort rebase'])
  // `force` skips the wait for an enabled item, so the click is really made and the entry itself
  // has to ignore it.
  await item('Continue rebase').click({ force: true })
  expect(onContinue).not.toHaveBeenCalled()

  await item('Abort rebase').click()
  // Takes the focus away first, so that its return can be owed to the callback alone and not to
  // the closing menu.
  await page.getByLabelText('Elsewhere').click()
  // The argument of the first `onAbort` call is the function that gives the focus back. It must
  // still work after the menu has gone.
  onAbort.mock.calls[0]![0]()
  expect(document.activeElement).toBe(page.getByRole('listitem').element())

  // The second way back: closing with Escape runs `onCloseAutoFocus`, which asks `focusReturn` for
  // the element.
  await page.getByText('Worktree').click({ button: 'right' })
  await userEvent.keyboard('{Escape}')
  // `data-open` mirrors the flag that the menu passes to `children`, so it shows that the owner's
  // drawing hears of the closing too.
  await expect.element(page.getByRole('listitem')).toHaveAttribute('data-open', 'false')
  await expect.element(page.getByRole('listitem')).toHaveFocus()
})

test('the copy shortcut copies what the menu of the focused row names, unless something in the row is selected', async () => {
  const copied: string[] = []
  // Keeps a mark for every copy event that reaches the window. One whose data nobody has set
  // counts as an empty string.
  addEventListener('copy', (event) => copied.push(event.clipboardData?.getData('text/plain') ?? ''), { once: false })
  const nested: MenuEntry = {
    id: 'more',
    type: 'submenu',
    label: 'More',
    content: {
      kind: 'items',
      sections: [
        section('copy', { id: 'path', type: 'copy', label: 'Copy path', shortcut: 'copy', text: () => '/shop' }),
      ],
    },
  }
  await openTestWindow({
    hosts: [copyShortcut],
    pages: {
      // `Odd` has the shortcut but no `copyText`, so it must be passed over for the entry inside
      // the submenu.
      dashboard: () => (
        <SectionedContextMenu sections={[section('a', action('Odd', { shortcut: 'copy' }), nested)]}>
          {() => (
            <div tabIndex={0} role="row">
              Shop <input aria-label="Name" defaultValue="typed" />
            </div>
          )}
        </SectionedContextMenu>
      ),
    },
  })
  const row = page.getByRole('row').element() as HTMLElement
  // The menu stays closed throughout: the focus on its element is enough for the shortcut to work.
  row.focus()
  await userEvent.keyboard('{Control>}c{/Control}')
  await expect.poll(() => copied).toEqual(['/shop'])

  // A selection in the page, and then one in the field, must each keep the menu's entry from
  // answering the shortcut.
  getSelection()!.selectAllChildren(row)
  await userEvent.keyboard('{Control>}c{/Control}')
  const field = page.getByLabelText('Name').element() as HTMLInputElement
  field.select()
  await userEvent.keyboard('{Control>}c{/Control}')
  // Waiting for three marks proves that the later events did arrive, and that neither carried
  // `/shop`.
  await expect.poll(() => copied).toEqual(['/shop', '', ''])
})

test('an agent is offered once for each of its accounts, as the person has ordered them', async () => {
  const agent = (id: string, more: Partial<AgentListEntry> = {}) =>
    ({ id, name: id, enabled: true, installed: true, ...more }) as AgentListEntry
  // `baseAdapterId` ties these accounts to `One`, so `Two` stays a single entry without an
  // account's name.
  const account = (id: string, more: Partial<ListedAgentAccount> = {}) =>
    ({ id, baseAdapterId: 'One', isCli: false, label: id, login: null, ...more }) as ListedAgentAccount
  const onPick = vi.fn<(pick: object) => void>()
  await openTestWindow({
    pages: {
      dashboard: () => (
        <SectionedDropdownMenu
          sections={[
            section('a', { id: 'new', type: 'submenu', label: 'New session', content: { kind: 'agent', onPick } }),
          ]}
          trigger={<Button>Menu</Button>}
        />
      ),
    },
    client: {
      agent: {
        listAdapters: async () => [agent('One'), agent('Two'), agent('Absent', { installed: false })],
        listClaudeAccounts: async () => [account('cli', { isCli: true, login: 'ada' }), account('Work')],
      },
      app: {
        // Names `Work` first, so it has to come before the CLI's account, although the client
        // lists that one first.
        getSettings: async () => [{ key: 'agentSettings.One.limitFallbackAccounts', value: '["Work",null]' }],
      },
    },
  })
  await page.getByRole('button', { name: 'Menu' }).click()
  await item('New session').click()
  await expect.element(item('Two')).toBeVisible()
  // The parent's `New session` is listed as well, because its menu stays open beside the submenu.
  // The CLI's account goes by its login `ada` and not by its label `cli`, and `Absent` is missing
  // because it isn't installed.
  expect(
    page
      .getByRole('menuitem')
      .elements()
      .map(({ textContent }) => textContent),
  ).toEqual(['New session', 'One · Work', 'One · ada', 'Two'])
  await item('One · Work').click()
  // The pick has to name the account too, since two entries share the adapter `One`.
  expect(onPick).toHaveBeenCalledWith({ adapterId: 'One', accountId: 'Work' })
})

test('a command runs in its worktree, and is made the default by the key beside it', async () => {
  // The name doubles as the id, so the values expected below can be read off the labels.
  const commands = ['Test', 'Serve'].map((name) => ({ id: name, name, command: '', trigger: 'manual' }) as RepoCommand)
  const setSetting = vi.fn<(key: string, value: string) => Promise<void>>().mockResolvedValue(undefined)
  const onRun = vi.fn<(request: object) => void>()
  const content = { kind: 'run-command', repoId: 'shop', worktreePath: '/shop', onRun } as const
  await openMenu([section('a', { id: 'run', type: 'submenu', label: 'Run', content })], {
    app: { listRepoCommands: async () => commands, setSetting },
  })
  await item('Run').click()
  await expect.element(item('Serve')).toBeVisible()
  await item('Serve').hover()
  // The right arrow leads from an item to the buttons beside it.
  await userEvent.keyboard('{ArrowRight}')
  // Every command has such a button, and `Test` comes first, so the index 1 means the one of
  // `Serve`.
  await expect.element(page.getByRole('button', { name: 'Make default' }).nth(1)).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  // The value is stored as JSON, hence the quotes within the string, under a key that ends in the
  // repository's id.
  await expect.poll(() => setSetting.mock.calls).toEqual([['repos.defaultCommand.shop', '"Serve"']])
  // Enter on the button mustn't choose the item beside it as well. The menu also stays open, as
  // the next click on `Test` needs.
  expect(onRun).not.toHaveBeenCalled()
  await item('Test').click()
  expect(onRun).toHaveBeenCalledWith({ repoId: 'shop', commandId: 'Test', worktreePath: '/shop' })

  // Choosing `Test` has closed the menu, so it is opened anew.
  await page.getByRole('button', { name: 'Menu' }).click()
  await item('Run').click()
  await item('Serve').hover()
  // One step further than before: past the button for the default, to the one for editing.
  await userEvent.keyboard('{ArrowRight}{ArrowRight}')
  await expect.element(page.getByRole('button', { name: 'Edit Serve' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  // Editing closes the parent menu along with the submenu, so no item is left at all.
  await expect.poll(() => page.getByRole('menuitem').elements()).toEqual([])
  // Still the one call from `Test`, so editing a command doesn't run it.
  expect(onRun).toHaveBeenCalledOnce()
})

test('commands that could not be read are not called none', async () => {
  const content = { kind: 'run-command', repoId: 'shop', worktreePath: '/shop', onRun() {} } as const
  await openMenu([section('a', { id: 'run', type: 'submenu', label: 'Run', content })], {
    app: { listRepoCommands: () => Promise.reject(new Error('The disk sleeps')) },
  })
  await item('Run').click()
  // The error's own message stands as an item, so a failed read can't be taken for a repository
  // without commands.
  await expect.element(item('The disk sleeps')).toBeVisible()
})

test('an editor is made the default one where a folder is opened in it', async () => {
  const setSetting = vi.fn<(key: string, value: string) => Promise<void>>(async () => {})
  const content = { kind: 'open-in' as const, path: '/shop' }
  const openIn: MenuEntry = { id: 'open-in', type: 'submenu', label: 'Open in', icon: AppWindow, content }
  await openTestWindow({
    pages: {
      dashboard: () => <SectionedDropdownMenu sections={[section('a', openIn)]} trigger={<Button>Menu</Button>} />,
    },
    native: { bindingKind: 'local' },
    client: { app: { setSetting, getInstalledEditors: async () => [{ id: 'zed', name: 'Zed' }] } as never },
  })
  await page.getByRole('button', { name: 'Menu' }).click()
  await item('Open in').click()
  await item('Zed').hover()
  await page.getByRole('button', { name: 'Always open files in Zed' }).click()
  // Stores the editor's id `zed`, not its name `Zed`, again as JSON.
  await expect.poll(() => setSetting.mock.calls).toEqual([['editor.default', '"zed"']])
})

test('a refresh runs once, keeps its menu open meanwhile, and tells why it failed', async () => {
  // Stays pending until the test settles it, so both clicks surely fall within the first run.
  const running = Promise.withResolvers<void>()
  const onRefresh = vi.fn<() => Promise<void>>().mockReturnValue(running.promise)
  await openMenu([section('a', { id: 'refresh', type: 'refresh-link', onRefresh })])
  await item('Refresh').click()
  // This click finds its item only because the menu is still open, and it mustn't start a second
  // run.
  await item('Refresh').click()
  expect(onRefresh).toHaveBeenCalledOnce()
  running.reject(new Error('The host is away'))
  // `RefreshLinkMenuItem` catches the rejection, so the run ends like a successful one and the
  // menu closes. The reason is then shown by a toast, which doesn't depend on the menu.
  await expect.element(item('Refresh')).not.toBeInTheDocument()
  await expect.element(page.getByText('The host is away')).toBeVisible()
})

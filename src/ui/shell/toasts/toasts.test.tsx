/*
 * Runs the toast host in a browser with a fake client and a query cache filled by hand, then
 * presses what it shows. `showHost` builds that setting, after which `toast` calls stand in for
 * the failures and notices of the app. The checks cover, among other things, how causes are
 * rewritten, what dismissing does, how toasts with the same id replace each other, and where
 * toasts lie.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { toast as store } from 'sonner'
import type { ReactNode } from 'react'
import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { maybeMovedCode, type RepoRecord, type RepoToAdd } from '#common/repositories/catalog.ts'
import { CodedError } from '#common/server/coded-error.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Dialog, DialogContent, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import '../theme/base.css'
import { toast } from '#ui/components/toasts/toast.tsx'
import { ToastHost } from './toast-host.tsx'
import { ToastItemList } from '#ui/components/toasts/toast-item-list.tsx'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { VoiceSuggestionToast } from './voice-suggestion-toast.tsx'

beforeAll(() => page.viewport(1000, 700))
// The store belongs to the module and outlives a rendered host, so a toast left over would count
// in the next test.
afterEach(() => void store.dismiss())

const button = (name: string) => page.getByRole('button', { name, exact: true })

interface Place {
  id: string
  name: string
}

const dialog = (
  <Dialog defaultOpen>
    <DialogContent aria-describedby={undefined}>
      <DialogTitle>Rename</DialogTitle>
    </DialogContent>
  </Dialog>
)

interface HostOptions {
  repos?: Place[]
  trust?: () => Promise<void>
  addRepo?: (repo: RepoToAdd) => Promise<RepoRecord>
  children?: ReactNode
}

/**
 * The list goes into the cache before rendering, since the names in a trust refusal are only
 * looked up there. The default child is an open dialog, which lets a test see that pressing a
 * toast doesn't close it.
 */
async function showHost({ repos = [], trust = async () => {}, addRepo, children = dialog }: HostOptions = {}) {
  const queryClient = new QueryClient()
  queryClient.setQueryData(queryKeys.repos(), repos)
  const trustLocations = vi.fn<(locations: unknown) => Promise<void>>(trust)
  const client = fakeClient({ app: { trustLocations, addRepo } })
  await render(
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={client}>
        <ToastHost />
        {children}
      </BackendClientProvider>
    </QueryClientProvider>,
  )
  return { trustLocations }
}

/**
 * Wraps the coded error once, so `findRefusal` has to go one cause down to meet the code.
 */
const refusal = (...locations: { kind: string; id: string }[]) =>
  new Error('Start failed', { cause: new CodedError('REPO_UNTRUSTED', 'No', { data: { locations } }) })

test('a failure of git shows what git said, unless the message says it already', async () => {
  await showHost()
  const failure = (message: string, stderr: string) => new CodedError('COMMAND_FAILED', message, { data: { stderr } })
  const refused = failure('Push rejected', 'remote: error: Protected branch\nerror: failed to push some refs')
  // Without its leading `fatal: ` this output is already in the message, so it isn't quoted. In
  // the one above, the `remote:` line is new, and one new line is enough to quote the whole
  // output.
  const repeated = failure('Invalid name: x y', 'fatal: Invalid name: x y\n')
  for (const cause of [refused, repeated]) toast.error({ title: 'Failed', cause })
  await expect.element(page.getByText('remote: error: Protected branch')).toBeVisible()
  await expect.element(page.getByText('Invalid name: x y')).toBeVisible()
  expect(page.getByText('fatal: Invalid name').query()).toBeNull()
})

test('a repository that may be a missing one is added as what the person says it is', async () => {
  const addRepo = vi.fn<(repo: RepoToAdd) => Promise<RepoRecord>>(async () => ({}) as RepoRecord)
  await showHost({ addRepo })
  const data = { path: '/backup/shop', repoId: 'r', name: 'shop', formerPath: '/drive/shop' }
  const cause = new Error('Not added', { cause: new CodedError(maybeMovedCode, 'Which?', { data }) })
  // Both answers send the same path: the copy with `movedFrom` null, the moved one with the old id
  // `r`.
  for (const answer of ['It’s a copy', 'It was moved']) {
    toast.error({ title: 'Unable to add it', cause })
    await expect.element(page.getByText('Is this shop, or a copy of it?')).toBeVisible()
    await button(answer).click()
    // The next round shows the same buttons, so the old toast has to be gone first.
    await expect.element(button(answer)).not.toBeInTheDocument()
  }
  expect(addRepo.mock.calls).toEqual([
    [{ path: '/backup/shop', movedFrom: null }],
    [{ path: '/backup/shop', movedFrom: 'r' }],
  ])
})

test('a refusal for want of trust says whose, and offers to trust and try again', async () => {
  const places = [
    { id: 'a', name: 'site' },
    { id: 'b', name: 'api' },
  ]
  // Both ids are found in this list, giving the names `site` and `api`, which the English list
  // format joins with "and".
  const { trustLocations } = await showHost({ repos: places })
  const run = vi.fn<() => void>()
  const locations = places.map(({ id }) => ({ kind: 'repo', id }))
  toast.error({ title: 'Unable to start', message: 'It failed', cause: refusal(...locations), retry: { run } })
  await expect.element(page.getByText('Unable to start')).toBeVisible()
  await expect.element(page.getByText(/trust site and api\./)).toBeVisible()
  // The refusal text takes the place of the message, since there was one; the title stays.
  expect(page.getByText('It failed').query()).toBeNull()

  await userEvent.click(button('Trust and try again'))
  await expect.element(page.getByText('Unable to start')).not.toBeInTheDocument()
  expect(trustLocations).toHaveBeenCalledWith(locations)
  expect(run).toHaveBeenCalledOnce()
  // The dialog below is still open: the press was the toast's alone.
  await expect.element(page.getByRole('dialog')).toBeVisible()
})

test('a failure to trust is said, and the toast stays', async () => {
  await showHost({ trust: () => Promise.reject(new Error('Disk is full')) })
  // No folder list is cached, so `x` has no name and the toast speaks of "this place". Without a
  // retry the button says just "Trust", and as the only location is a folder, the failure speaks
  // of the folder.
  toast.error({ title: 'Unable to start', cause: refusal({ kind: 'folder', id: 'x' }) })
  await userEvent.click(button('Trust'))
  await expect.element(page.getByText('Unable to trust the folder')).toBeVisible()
  await expect.element(page.getByText(/trust this place/)).toBeVisible()
})

test('three toasts can be dismissed at once; the same id takes the place of the one before', async () => {
  await showHost()
  toast.info({ id: 'one', title: 'First' })
  // Replaces the first, so with the third there are two toasts, one short of the three that bring
  // the button.
  toast.info({ id: 'one', title: 'Second' })
  const onUserDismiss = vi.fn<() => void>()
  toast.success({ title: 'Third', onUserDismiss })
  await expect.element(page.getByText('Third')).toBeVisible()
  expect(page.getByText('First').query()).toBeNull()
  expect(button('Dismiss all 3 notifications').query()).toBeNull()

  const fourth = toast.warning({ title: 'Fourth', onUserDismiss })
  await expect.element(button('Dismiss all 3 notifications')).toBeVisible()
  // Dismissed by code, which doesn't count as the person's doing; the button's dismissal below
  // does.
  toast.dismiss(fourth)
  await expect.element(page.getByText('Fourth')).not.toBeInTheDocument()
  expect(onUserDismiss).not.toHaveBeenCalled()

  toast.warning({ title: 'Fifth' })
  await userEvent.click(button('Dismiss all 3 notifications'))
  await expect.element(page.getByText('Third')).not.toBeInTheDocument()
  // The fourth shares this callback, so one call means that only the third's dismissal was told.
  expect(onUserDismiss).toHaveBeenCalledOnce()
})

test('work that stands only in a toast outlives the button that dismisses all, and keeps the page', async () => {
  await showHost()
  // Four toasts stand, but this one can't be dismissed in bulk, so the button counts three.
  toast.error({ title: 'Not saved', holdsWork: true })
  for (const title of ['First', 'Second', 'Third']) toast.info({ title })
  await userEvent.click(button('Dismiss all 3 notifications'))
  await expect.element(page.getByText('Third')).not.toBeInTheDocument()
  await expect.element(page.getByText('Not saved')).toBeVisible()
  expect(isPageNeeded()).toBe(true)
  // With the others gone, only one button has this name. Pressing it gives up the work, and the
  // page is no longer needed.
  await userEvent.click(button('Dismiss'))
  await expect.poll(isPageNeeded).toBe(false)
})

test('what is told while the toast before it is on its way out is still told', async () => {
  await showHost()
  // The handler returns at once and the new failure comes 100 ms later, under the same id, while
  // the old toast is leaving.
  const retry = () => void setTimeout(() => toast.error({ id: 'one', title: 'Failed again' }), 100)
  toast.error({ id: 'one', title: 'Failed', actions: [{ label: 'Retry', onClick: retry }] })
  await userEvent.click(button('Retry'))
  await expect.element(page.getByText('Failed again')).toBeVisible()
  await expect.element(page.getByText('Failed', { exact: true })).not.toBeInTheDocument()
  // Asked again once the old toast is gone, since its removal could take its successor along.
  await expect.element(page.getByText('Failed again')).toBeVisible()
  toast.dismiss('one')
  await expect.element(page.getByText('Failed again')).not.toBeInTheDocument()
})

test('a retry that fails before its toast goes leaves the new failure on the screen', async () => {
  await showHost()
  // Here the new toast comes before the handler settles, so closing the pressed toast afterwards
  // must not hit the one that now has its id.
  const retry = async () => void toast.error({ id: 'one', title: 'Failed again' })
  toast.error({ id: 'one', title: 'Failed', actions: [{ label: 'Retry', onClick: retry }] })
  await userEvent.click(button('Retry'))
  await expect.element(page.getByText('Failed again')).toBeVisible()
  await expect.element(button('Retry')).not.toBeInTheDocument()
  expect(toast.get('one')).toBeDefined()
})

test('a menu that is opened under a toast can be used', async () => {
  const choose = vi.fn<() => void>()
  // Placed at the top right, so that the menu opens where the toasts lie.
  const menu = (
    <DropdownMenu>
      <DropdownMenuTrigger style={{ position: 'fixed', top: 0, right: 150 }}>Actions</DropdownMenuTrigger>
      <DropdownMenuContent>
        {['Rename', 'Copy', 'Delete'].map((name) => (
          <DropdownMenuItem key={name} onSelect={choose}>
            {name}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
  await showHost({ children: menu })
  toast.warning({ title: 'Needs your permission', message: 'npm run deploy' })
  await expect.element(page.getByText('npm run deploy')).toBeVisible()
  await userEvent.click(button('Actions'))
  await userEvent.click(page.getByRole('menuitem', { name: 'Delete' }), { timeout: 5_000 })
  expect(choose).toHaveBeenCalledOnce()
})

test("on a phone's width a toast leaves the top bar free", async () => {
  await page.viewport(420, 700)
  await showHost()
  toast.info({ title: 'First' })
  // Polled, because the toast slides in from above.
  await expect.poll(() => page.getByText('First').element().getBoundingClientRect().top).toBeGreaterThan(48)
  // With no cut-out, `belowCutOut(48)` comes to exactly 48 pixels.
  expect(document.querySelector('[data-sonner-toaster]')!.getBoundingClientRect().top).toBe(48)
  // The width is set once for the file, so later tests need it back.
  await page.viewport(1000, 700)
})

test('a long branch widens no toast, whose words would leave it', async () => {
  await showHost()
  const branch = 'let-people-pay-with-gift-cards-at-the-checkout-of-the-shop'
  toast.warning({ title: 'Gift cards: Needs your permission', context: { repo: 'design-system', branch } })
  const dismiss = button('Dismiss')
  await expect.element(dismiss).toBeVisible()
  const { right } = page.getByText('Needs your permission').element().getBoundingClientRect()
  expect(right).toBeLessThanOrEqual(dismiss.element().getBoundingClientRect().left)
})

test('a list of items says how many it leaves out', async () => {
  // Seven items with room for five leave a sixth row for the other two.
  const items = Array.from({ length: 7 }, (_, index) => ({ primary: `file-${index}` }))
  await render(<ToastItemList items={items} maxItems={5} />)
  const texts = page
    .getByRole('listitem')
    .elements()
    .map((item) => item.textContent)
  expect(texts).toEqual(['file-0', 'file-1', 'file-2', 'file-3', 'file-4', 'and 2 more'])
})

test('two announcements of new words leave one toast', async () => {
  await showHost()
  // Filled when the component's effect subscribes, so the calls below reach its real listener.
  // Both use the id `voice-suggestions`, so the second replaces the first.
  let announce = () => {}
  await render(
    <VoiceSuggestionToast
      openReview={() => {}}
      subscribe={(listener) => {
        announce = listener
        return () => {}
      }}
    />,
  )
  announce()
  announce()
  await expect.element(page.getByText('New words for dictation')).toBeVisible()
  expect(page.getByText('New words for dictation').elements()).toHaveLength(1)
})
